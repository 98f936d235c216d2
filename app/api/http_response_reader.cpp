#include "api/http_response_reader.h"

#include "base/regex.h"
#include "base/text.h"

namespace vossik {

namespace {

constexpr qsizetype largestHead = 64 * 1024;
constexpr qsizetype longestLine = 8 * 1024;
constexpr int mostTrailerLines = 64;

} // namespace

bool HttpResponseReader::read(ReceivedBytes& received) {
    while (m_next != Next::nothing)
        if (!readNext(received))
            return false;
    return true;
}

// False when more bytes must come first.
bool HttpResponseReader::readNext(ReceivedBytes& received) {
    std::optional<QByteArray> bytes;
    switch (m_next) {
    case Next::head:
        if ((bytes = received.readUntil("\r\n\r\n", largestHead))) {
            readHead(bytes->chopped(4));
            m_next = chooseBody();
        }
        break;
    case Next::chunkSize:
        if ((bytes = received.readUntil("\r\n", longestLine)))
            m_next = readChunkSize(bytes->chopped(2));
        break;
    case Next::chunk:
        if ((bytes = received.readExactly(m_expected))) {
            m_response.body += *bytes;
            m_next = Next::chunkEnd;
        }
        break;
    case Next::chunkEnd:
        if ((bytes = received.readExactly(2))) {
            if (*bytes != "\r\n")
                throw FormatError(QStringLiteral("Chunked encoding: missing CRLF after chunk data"));
            m_next = Next::chunkSize;
        }
        break;
    case Next::trailer:
        if ((bytes = received.readUntil("\r\n", longestLine)) &&
            (bytes->size() == 2 || ++m_trailerLines == mostTrailerLines))
            m_next = Next::nothing;
        break;
    case Next::exactBody:
        if ((bytes = received.readExactly(m_expected))) {
            m_response.body = *bytes;
            m_next = Next::nothing;
        }
        break;
    case Next::bodyToEnd:
        if (received.size() > m_largestBody)
            refuseSize(QStringLiteral("Body exceeded %1 bytes (close-delimited)").arg(m_largestBody));
        if ((bytes = received.readToEnd())) {
            m_response.body = *bytes;
            m_next = Next::nothing;
        }
        break;
    case Next::nothing:
        return true;
    }
    return bytes.has_value();
}

void HttpResponseReader::readHead(QByteArray head) {
    if (head.isEmpty())
        throw FormatError(QStringLiteral("HTTP response missing status line"));
    // A line that begins with a space goes on with the header before it.
    head.replace("\r\n ", " ").replace("\r\n\t", " ");
    const QStringList lines = QString::fromLatin1(head).split(QStringLiteral("\r\n"));
    static const QRegularExpression statusLine = regex(u"HTTP/([0-9]+\\.?[0-9]*)\\s+([0-9]+)");
    const QRegularExpressionMatch match = statusLine.match(lines.first());
    bool isNumber = false;
    m_response.status = match.captured(2).toInt(&isNumber);
    if (!isNumber)
        throw FormatError(QStringLiteral("Invalid HTTP status line: ") + lines.first());

    for (const QString& line : lines.sliced(1)) {
        const qsizetype colon = line.indexOf(u':');
        if (colon <= 0)
            continue;
        const QString name = trimmed(line.first(colon)).toLower();
        const QString value = trimmed(line.sliced(colon + 1));
        // With two lengths nobody knows where the next answer begins.
        if (name == u"content-length" && m_response.header(name).value_or(value) != value)
            throw FormatError(
                QStringLiteral("Invalid Content-Length: %1, %2").arg(*m_response.header(name), value));
        m_response.headers[name] = value;
    }

    const QString connection = m_response.header(QStringLiteral("connection")).value_or(QString()).toLower();
    bool isClosed = false;
    for (const QString& option : connection.split(u','))
        isClosed = isClosed || trimmed(option) == u"close";
    m_isKeptAlive =
        !isClosed && (!match.captured(1).startsWith(u"1.0") || connection.contains(u"keep-alive"));
}

HttpResponseReader::Next HttpResponseReader::chooseBody() {
    if (m_response.status >= 100 && m_response.status <= 199) {
        m_response = {}; // the real answer follows
        return Next::head;
    }
    if (m_response.status == 204 || m_response.status == 304)
        return Next::nothing;

    const std::optional<QString> length = m_response.header(QStringLiteral("content-length"));
    const bool isChunked = m_response.header(QStringLiteral("transfer-encoding"))
                               .value_or(QString())
                               .contains(u"chunked", Qt::CaseInsensitive);
    if (isChunked && length)
        throw FormatError(QStringLiteral(
            "HTTP response has both Transfer-Encoding: chunked AND Content-Length — RFC 7230 §3.3.3 rule 3 "
            "(possible smuggling); refusing to parse"));
    if (isChunked)
        return Next::chunkSize;
    if (!length) {
        m_isKeptAlive = false;
        return Next::bodyToEnd;
    }

    const std::optional<std::int64_t> count = parseInteger(*length);
    if (!count || *count < 0)
        throw FormatError(QStringLiteral("Invalid Content-Length: ") + *length);
    if (*count > m_largestBody)
        refuseSize(QStringLiteral("Content-Length %1 exceeds cap %2").arg(*count).arg(m_largestBody));
    m_expected = *count;
    return Next::exactBody;
}

HttpResponseReader::Next HttpResponseReader::readChunkSize(QByteArray line) {
    if (const qsizetype extension = line.indexOf(';'); extension >= 0)
        line.truncate(extension);
    line = line.trimmed();
    if (line.isEmpty())
        throw FormatError(QStringLiteral("Chunked encoding: empty size line"));
    // Signs and prefixes, which the conversion would take, may mean another size to a proxy on the way.
    const bool hasOnlyDigits =
        std::ranges::all_of(line, [](unsigned char character) { return std::isxdigit(character); });
    bool isNumber = false;
    const qint64 size = line.toLongLong(&isNumber, 16);
    if (!hasOnlyDigits || !isNumber)
        throw FormatError(
            QStringLiteral("Chunked encoding: bad chunk size \"%1\"").arg(QString::fromLatin1(line)));
    if (size == 0)
        return Next::trailer;
    if (size > m_largestBody - m_response.body.size())
        refuseSize(QStringLiteral("Chunked body would exceed cap %1 (have %2, +%3 requested)")
                       .arg(m_largestBody)
                       .arg(m_response.body.size())
                       .arg(size));
    m_expected = size;
    return Next::chunk;
}

void HttpResponseReader::refuseSize(const QString& message) const {
    throw HttpAnswerTooLarge(m_response.status, message);
}

} // namespace vossik

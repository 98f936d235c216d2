#include "base/text.h"

#include <QChar>
#include <QStringDecoder>
#include <charconv>
#include <cmath>

namespace vossik {

namespace {

bool isBlank(QChar c) {
    return c.isSpace() || c == QChar::ByteOrderMark;
}

std::optional<QByteArray> decodeBase64With(QByteArrayView text, QByteArray::Base64Options options) {
    const auto result =
        QByteArray::fromBase64Encoding(text.toByteArray(), options | QByteArray::AbortOnBase64DecodingErrors);
    if (result.decodingStatus != QByteArray::Base64DecodingStatus::Ok)
        return std::nullopt;
    return result.decoded;
}

} // namespace

QStringView trimmedView(QStringView text) {
    while (!text.isEmpty() && isBlank(text.front()))
        text = text.mid(1);
    while (!text.isEmpty() && isBlank(text.back()))
        text.chop(1);
    return text;
}

QString trimmed(QStringView text) {
    return trimmedView(text).toString();
}

std::optional<QString> unlessEmpty(std::optional<QString> text) {
    if (text && text->isEmpty())
        text.reset();
    return text;
}

QString asciiLower(QStringView text) {
    QString lower = text.toString();
    for (QChar& c : lower) {
        if (c >= u'A' && c <= u'Z')
            c = QChar(c.unicode() + ('a' - 'A'));
    }
    return lower;
}

QString cutUnits(QStringView text, qsizetype units) {
    if (text.size() <= units)
        return text.toString();
    if (units > 0 && text[units - 1].isHighSurrogate() && text[units].isLowSurrogate())
        --units;
    return text.first(std::max<qsizetype>(units, 0)).toString();
}

QString cutCodePoints(QStringView text, qsizetype count) {
    qsizetype end = 0;
    for (; count > 0 && end < text.size(); --count) {
        const bool pair =
            text[end].isHighSurrogate() && end + 1 < text.size() && text[end + 1].isLowSurrogate();
        end += pair ? 2 : 1;
    }
    return text.first(end).toString();
}

qsizetype codePointCount(QStringView text) {
    qsizetype count = 0;
    for (qsizetype i = 0; i < text.size(); ++count) {
        const bool pair = text[i].isHighSurrogate() && i + 1 < text.size() && text[i + 1].isLowSurrogate();
        i += pair ? 2 : 1;
    }
    return count;
}

QString fixedDecimals(double value, int decimals) {
    if (!std::isfinite(value))
        return QString::number(value);
    // The shortest decimal text decides what a tie is: 1.005 is meant as 1.005, whatever its binary form.
    char buffer[400];
    const auto written =
        std::to_chars(buffer, buffer + sizeof buffer, std::fabs(value), std::chars_format::fixed);
    std::string digits(buffer, written.ptr);
    std::size_t point = digits.find('.');
    if (point == std::string::npos) {
        point = digits.size();
        digits += '.';
    }
    const std::size_t end = point + 1 + static_cast<std::size_t>(decimals);
    const bool roundUp = end < digits.size() && digits[end] >= '5';
    digits.resize(end, '0');
    if (roundUp) {
        std::size_t i = digits.size();
        while (i > 0) {
            char& digit = digits[--i];
            if (digit == '.')
                continue;
            if (digit != '9') {
                ++digit;
                break;
            }
            digit = '0';
            if (i == 0)
                digits.insert(digits.begin(), '1');
        }
    }
    if (decimals == 0)
        digits.pop_back();
    const bool isZero = digits.find_first_not_of("0.") == std::string::npos;
    return QString::fromStdString(value < 0 && !isZero ? "-" + digits : digits);
}

QString realText(double value) {
    if (std::isnan(value))
        return QStringLiteral("NaN");
    if (std::isinf(value))
        return value < 0 ? QStringLiteral("-Infinity") : QStringLiteral("Infinity");
    char buffer[64];
    const double size = std::fabs(value);
    const bool plain = size == 0 || (size >= 1e-6 && size < 1e21);
    const auto written = std::to_chars(buffer, buffer + sizeof buffer, value,
                                       plain ? std::chars_format::fixed : std::chars_format::scientific);
    QString text = QString::fromLatin1(buffer, written.ptr - buffer);
    if (plain && !text.contains(u'.'))
        text += QStringLiteral(".0");
    return text;
}

std::optional<std::int64_t> parseInteger(QStringView text) {
    const QByteArray digits = trimmedView(text).toUtf8();
    const char* begin = digits.constData();
    const char* end = begin + digits.size();
    if (begin != end && *begin == '+' && begin + 1 != end && begin[1] != '-')
        ++begin;
    std::int64_t value = 0;
    const auto read = std::from_chars(begin, end, value);
    if (read.ec != std::errc() || read.ptr != end)
        return std::nullopt;
    return value;
}

std::optional<double> parseReal(QStringView text) {
    const QByteArray digits = trimmedView(text).toUtf8();
    const char* begin = digits.constData();
    const char* end = begin + digits.size();
    if (begin != end && *begin == '+' && begin + 1 != end && begin[1] != '-')
        ++begin;
    double value = 0;
    const auto read = std::from_chars(begin, end, value);
    if (read.ec != std::errc() || read.ptr != end || !std::isfinite(value))
        return std::nullopt;
    return value;
}

QString wellFormed(const QString& text) {
    if (text.isValidUtf16())
        return text;
    QString result = text;
    for (qsizetype i = 0; i < result.size(); ++i) {
        const bool pair =
            result[i].isHighSurrogate() && i + 1 < result.size() && result[i + 1].isLowSurrogate();
        if (pair)
            ++i;
        else if (result[i].isSurrogate())
            result[i] = QChar::ReplacementCharacter;
    }
    return result;
}

std::optional<QString> decodeUtf8(QByteArrayView bytes) {
    QStringDecoder decoder(QStringDecoder::Utf8,
                           QStringDecoder::Flag::Stateless | QStringDecoder::Flag::ConvertInitialBom);
    QString text = decoder.decode(bytes);
    if (decoder.hasError())
        return std::nullopt;
    return text;
}

std::optional<QByteArray> decodeBase64(QByteArrayView text) {
    if (text.size() % 4 != 0)
        return std::nullopt;
    return decodeBase64With(text, QByteArray::Base64Encoding);
}

std::optional<QByteArray> decodeBase64Url(QByteArrayView text) {
    return decodeBase64With(text, QByteArray::Base64UrlEncoding);
}

std::optional<QByteArray> decodeAnyBase64(QStringView text) {
    QByteArray encoded = text.toUtf8().replace('-', '+').replace('_', '/');
    while (encoded.size() % 4 != 0)
        encoded += '=';
    return decodeBase64(encoded);
}

std::optional<QByteArray> decodeHex(QByteArrayView text) {
    if (text.size() % 2 != 0)
        return std::nullopt;
    for (const char c : text) {
        if (!std::isxdigit(static_cast<unsigned char>(c)))
            return std::nullopt;
    }
    return QByteArray::fromHex(text.toByteArray());
}

} // namespace vossik

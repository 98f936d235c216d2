#include "api/received_bytes.h"

namespace vossik {

std::optional<QByteArray> ReceivedBytes::readUntil(QByteArrayView delimiter, qsizetype most) {
    const qsizetype position = m_bytes.indexOf(delimiter, m_searched);
    if (position > most)
        throw FormatError(QStringLiteral("HTTP response framing: readUntil delimiter found at %1 bytes which "
                                         "exceeds the %2-byte prefix cap")
                              .arg(QString::number(position), QString::number(most)));
    if (position >= 0)
        return take(position + delimiter.size());
    if (m_bytes.size() > most)
        throw FormatError(
            QStringLiteral("HTTP response framing: readUntil exceeded %1 bytes before delimiter "
                           "(have %2); refusing to grow")
                .arg(QString::number(most), QString::number(m_bytes.size())));
    if (m_hasEnded)
        throw ClosedBeforeAnswer(QStringLiteral("HTTP response framing: socket closed before delimiter"));
    m_searched = std::max<qsizetype>(0, m_bytes.size() - delimiter.size() + 1);
    return std::nullopt;
}

std::optional<QByteArray> ReceivedBytes::readExactly(qsizetype count) {
    if (m_bytes.size() >= count)
        return take(count);
    if (!m_hasEnded)
        return std::nullopt;
    const QString message = QStringLiteral("HTTP response framing: socket closed after %1/%2 bytes")
                                .arg(QString::number(m_bytes.size()), QString::number(count));
    if (m_bytes.isEmpty())
        throw ClosedBeforeAnswer(message);
    throw FormatError(message);
}

std::optional<QByteArray> ReceivedBytes::readToEnd() {
    return m_hasEnded ? std::optional(take(m_bytes.size())) : std::nullopt;
}

QByteArray ReceivedBytes::take(qsizetype count) {
    m_searched = 0;
    if (count == m_bytes.size())
        return std::exchange(m_bytes, {});
    const QByteArray taken = m_bytes.first(count);
    m_bytes.remove(0, count);
    return taken;
}

} // namespace vossik

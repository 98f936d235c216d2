// What a server has sent and nobody has read yet, given out in the pieces that HTTP is made of.
#pragma once

#include "base/error.h"

#include <QByteArray>
#include <optional>

namespace vossik {

// The server closed the connection before it had said anything whole.
class ClosedBeforeAnswer : public FormatError {
public:
    using FormatError::FormatError;
};

// Each read gives none until enough has come, and fails with a FormatError when that can no longer be.
class ReceivedBytes {
public:
    void add(const QByteArray& bytes) { m_bytes += bytes; }
    // The server sends no more.
    void end() { m_hasEnded = true; }

    bool hasEnded() const { return m_hasEnded; }
    qsizetype size() const { return m_bytes.size(); }

    // Up to and with the delimiter, which must begin within the first `most` bytes.
    std::optional<QByteArray> readUntil(QByteArrayView delimiter, qsizetype most);
    std::optional<QByteArray> readExactly(qsizetype count);
    // All that comes until the server closes the connection.
    std::optional<QByteArray> readToEnd();

private:
    QByteArray take(qsizetype count);

    QByteArray m_bytes;
    qsizetype m_searched = 0; // no delimiter begins before it
    bool m_hasEnded = false;
};

} // namespace vossik

// What goes wrong with sockets, in the words and numbers that the rest of the client knows.
#pragma once

#include "base/error.h"

#include <QSslSocket>
#include <optional>

namespace vossik {

class SocketError : public Error {
public:
    SocketError(QString message, std::optional<int> systemError, bool isTransient);
    QString typeName() const override { return QStringLiteral("SocketException"); }

    const std::optional<int> systemError;
    // Such as a network that is just coming back: worth a second try at once.
    const bool isTransient;
};

SocketError connectTimeout();

// The failure of a socket that has told an error: a SocketError, or a TlsError for what concerns certificates
// and handshakes.
std::exception_ptr failureOf(const QSslSocket& socket, const QString& host);

} // namespace vossik

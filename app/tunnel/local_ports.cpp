#include "tunnel/local_ports.h"

#include "base/async/flow.h"

#include <QNetworkProxy>
#include <QTcpSocket>

namespace vossik {

namespace {

bool isFree(int port, const LogLine& log) {
    for (const char* address : {"127.0.0.1", "0.0.0.0"})
        if (const int error = tryToBind(address, port)) {
            log(QStringLiteral("[NativeCore] bind check failed for loopback:%1 — errno=%2 msg=%3")
                    .arg(port)
                    .arg(error)
                    .arg(qt_error_string(error)));
            return false;
        }
    // Any other error there only tells that this computer has no IPv6.
    if (isAddressInUse(tryToBind("::1", port))) {
        log(QStringLiteral("[NativeCore] bind check failed for ::1:%1 (in use)").arg(port));
        return false;
    }
    return true;
}

} // namespace

QList<int> occupiedPorts(const QList<int>& ports, const LogLine& log) {
    QList<int> occupied;
    for (const int port : ports)
        if (!isFree(port, log))
            occupied += port;
    return occupied;
}

Task<bool> takesConnections(Clock& clock, int port) {
    QTcpSocket socket;
    socket.setProxy(QNetworkProxy::NoProxy);
    const Completer<> end;
    QObject::connect(&socket, &QAbstractSocket::connected, [&end] { end.complete(); });
    QObject::connect(&socket, &QAbstractSocket::errorOccurred, [&end] { end.complete(); });
    socket.connectToHost(QStringLiteral("127.0.0.1"), quint16(port));
    co_await LimitedAwaiter(clock, end.task(), std::chrono::milliseconds(500));
    const bool isOpen = socket.state() == QAbstractSocket::ConnectedState;
    socket.abort();
    co_return isOpen;
}

} // namespace vossik

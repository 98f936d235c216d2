#include "base/local_listener.h"

#include "base/async/flow.h"

#include <QNetworkProxy>
#include <QTcpSocket>

namespace vossik {

Task<bool> takesConnections(Clock& clock, int port, QString host) {
    QTcpSocket socket;
    socket.setProxy(QNetworkProxy::NoProxy);
    const Completer<> end;
    QObject::connect(&socket, &QAbstractSocket::connected, [&end] { end.complete(); });
    QObject::connect(&socket, &QAbstractSocket::errorOccurred, [&end] { end.complete(); });
    socket.connectToHost(host, quint16(port));
    co_await LimitedAwaiter(clock, end.task(), std::chrono::milliseconds(500));
    const bool isOpen = socket.state() == QAbstractSocket::ConnectedState;
    socket.abort();
    co_return isOpen;
}

} // namespace vossik

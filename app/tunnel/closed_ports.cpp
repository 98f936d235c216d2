#include "tunnel/closed_ports.h"

#include "base/error.h"
#include "tunnel/local_ports.h"

#include <QTcpServer>
#include <QTcpSocket>

namespace vossik {

namespace {

class DeafServer final : public QTcpServer {
public:
    // Windows gives the port to nobody while a program keeps its end of a connection open.
    ~DeafServer() override {
        for (const QTcpSocket* const socket : findChildren<QTcpSocket*>())
            resetWhenClosed(socket->socketDescriptor());
    }

protected:
    // Not ended by a reset, after which some programs try again without a pause.
    void incomingConnection(qintptr descriptor) override {
        auto* const socket = new QTcpSocket(this);
        connect(socket, &QTcpSocket::disconnected, socket, &QObject::deleteLater);
        connect(socket, &QTcpSocket::readyRead, socket, [socket] { socket->readAll(); });
        socket->setSocketDescriptor(descriptor);
        endSending(descriptor);
    }
};

// Null when another program has the port.
std::unique_ptr<QTcpServer> listenDeafly(int port) {
    const std::optional<qintptr> socket = listenAlone(port);
    if (!socket)
        return nullptr;
    auto server = std::make_unique<DeafServer>();
    server->setSocketDescriptor(*socket);
    return server;
}

} // namespace

ClosedPorts::ClosedPorts() = default;
ClosedPorts::~ClosedPorts() = default;

bool ClosedPorts::close(int port) {
    if (contains(port))
        return true;
    std::unique_ptr<QTcpServer> server = listenDeafly(port);
    if (!server)
        return false;
    m_servers[port] = std::move(server);
    return true;
}

int ClosedPorts::closeAny() {
    std::unique_ptr<QTcpServer> server = listenDeafly(0);
    if (!server)
        throw SystemError(QStringLiteral("no port is free"));
    const int port = server->serverPort();
    m_servers[port] = std::move(server);
    return port;
}

void ClosedPorts::open(const QList<int>& ports) {
    for (const int port : ports)
        m_servers.erase(port);
}

void ClosedPorts::openAll() {
    m_servers.clear();
}

} // namespace vossik

// Ports of this computer that no other program gets: the client listens there itself, for this computer
// alone, and closes each connection at once.
#pragma once

#include <QList>

#include <map>
#include <memory>

class QTcpServer;

namespace vossik {

class ClosedPorts {
public:
    ClosedPorts();
    ~ClosedPorts();

    // False when another program has it.
    bool close(int port);
    // One that nobody has. Fails when the system gives none.
    int closeAny();
    bool contains(int port) const { return m_servers.contains(port); }
    // Somebody else may have them now.
    void open(const QList<int>& ports);
    void openAll();

private:
    std::map<int, std::unique_ptr<QTcpServer>> m_servers;
};

} // namespace vossik

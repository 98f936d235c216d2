// Finds the real addresses of nodes before a latency test: inside a tunnel, names may get addresses that lead
// nowhere.
#pragma once

#include "base/async/clock.h"
#include "base/log_line.h"
#include "base/random.h"
#include "proxy_config/server_node.h"

#include <QHostAddress>
#include <map>

namespace vossik {

class NodeAddresses {
public:
    using Resolve = std::function<Task<QStringList>(QString host)>;
    struct Server {
        QHostAddress address;
        quint16 port = 53;
    };
    // All of a group are asked at once, the next group when they know nothing.
    using ServerGroups = std::vector<std::vector<Server>>;

    // `resolve` is the client's own resolver; the servers are asked where it fails.
    NodeAddresses(Resolve resolve, Clock& clock, RandomSource& random, LogLine print,
                  ServerGroups servers = publicServers());

    // An IPv4 address for each host that has one. Takes ten seconds at most. Never fails.
    Task<std::map<QString, QString>> resolveCandidates(QList<ServerNode> nodes);

    static ServerGroups publicServers();

private:
    struct Search;

    Task<> resolveWaiting(std::shared_ptr<Search> search);
    Task<std::optional<QString>> resolveHost(QString host);
    Task<std::optional<QString>> directDnsLookup(QString host);
    Task<std::optional<QString>> queryResolver(Server server, QString host);
    void print(const QString& line) const { m_print(QStringLiteral("[LatencyTest] ") + line); }

    const Resolve m_resolve;
    Clock& m_clock;
    RandomSource& m_random;
    const LogLine m_print;
    const ServerGroups m_servers;
};

// The node's configuration with addresses in place of host names, as far as they are known.
Json substituteAddresses(Json configuration, const std::map<QString, QString>& addresses);

} // namespace vossik

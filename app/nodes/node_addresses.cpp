#include "nodes/node_addresses.h"

#include "api/dns_message.h"
#include "base/async/flow.h"
#include "base/fake_address.h"
#include "base/text.h"
#include "proxy_config/node_settings.h"

#include <QNetworkDatagram>
#include <QNetworkProxy>
#include <QUdpSocket>

namespace vossik {

namespace {

using namespace std::chrono_literals;

// Each question needs a socket of its own.
constexpr int mostAtOnce = 64;

bool isIpv4(const QString& text) {
    return QHostAddress(text).protocol() == QAbstractSocket::IPv4Protocol;
}

std::optional<QString> firstRealAddress(const QStringList& addresses) {
    const auto found = std::ranges::find_if(addresses, [](const QString& address) {
        return isIpv4(address) && !isFakeIpAddress(QHostAddress(address));
    });
    return found == addresses.end() ? std::nullopt : std::optional(*found);
}

// Completes with the first address, or with none when no task has one.
struct Race {
    Completer<std::optional<QString>> first;
    std::size_t running;

    static Task<> run(std::shared_ptr<Race> race, Task<std::optional<QString>> task) {
        if (const std::optional<QString> address = co_await task)
            race->first.complete(address);
        if (--race->running == 0)
            race->first.complete(std::nullopt);
    }
};

// What is dialled by its address still has to be asked for its name.
void keepName(Json& stream, const Json& name) {
    const auto fill = [&stream](const char* block, const char* member, const Json& value) {
        Json& present = stream[block][member];
        if (isBlankValue(&present))
            present = value;
    };
    const auto security = textOf(member(stream, "sc"));
    if (security == u"tls" || security == u"reality")
        fill(security == u"tls" ? "ts" : "rs", "sn", name);
    for (const char* transport : {"ws", "ht", "xhttpSettings"})
        if (stream.contains(transport))
            fill(transport, "host", transport == std::string_view("ht") ? Json::array({name}) : name);
}

} // namespace

NodeAddresses::NodeAddresses(Resolve resolve, Clock& clock, RandomSource& random, LogLine print,
                             ServerGroups servers)
    : m_resolve(std::move(resolve))
    , m_clock(clock)
    , m_random(random)
    , m_print(std::move(print))
    , m_servers(std::move(servers)) {}

NodeAddresses::ServerGroups NodeAddresses::publicServers() {
    const auto server = [](const char* address) {
        return Server{QHostAddress(QString::fromLatin1(address))};
    };
    return {{server("223.5.5.5"), server("119.29.29.29")}, {server("1.1.1.1"), server("8.8.8.8")}};
}

struct NodeAddresses::Search {
    QStringList waiting;
    std::map<QString, QString> found;
};

Task<std::map<QString, QString>> NodeAddresses::resolveCandidates(QList<ServerNode> nodes) {
    QSet<QString> hosts;
    for (const ServerNode& node : nodes)
        if (const QString host = trimmed(node.server()); !host.isEmpty())
            hosts.insert(host);
    if (hosts.isEmpty())
        co_return std::map<QString, QString>();

    const auto search = std::make_shared<Search>(Search{hosts.values(), {}});
    std::vector<Task<>> lanes;
    for (int i = 0; i < mostAtOnce && !search->waiting.isEmpty(); ++i)
        lanes.push_back(resolveWaiting(search));
    const std::chrono::nanoseconds end = m_clock.steady() + 10s;
    for (const Task<>& lane : lanes)
        co_await LimitedAwaiter(m_clock, lane,
                                std::chrono::ceil<std::chrono::milliseconds>(end - m_clock.steady()));
    search->waiting.clear();
    print(QStringLiteral("candidate IPs resolved: %1 hosts → IPs (from %2 candidates)")
              .arg(search->found.size())
              .arg(hosts.size()));
    co_return search->found;
}

Task<> NodeAddresses::resolveWaiting(std::shared_ptr<Search> search) {
    while (!search->waiting.isEmpty()) {
        const QString host = search->waiting.takeLast();
        if (const std::optional<QString> address = co_await resolveHost(host))
            search->found[host] = *address;
    }
}

Task<std::optional<QString>> NodeAddresses::resolveHost(QString host) {
    if (!QHostAddress(host).isNull())
        co_return host;
    const std::optional<QStringList> known = co_await waitAtMost(m_clock, m_resolve(host), 5s);
    if (const auto address = firstRealAddress(known.value_or(QStringList())))
        co_return address;
    if (const auto answer = co_await waitAtMost(m_clock, directDnsLookup(host), 4s); answer && *answer)
        co_return *answer;
    print(QStringLiteral("DNS resolve \"%1\" failed (NameResolver + direct fallback both empty) — probe for "
                         "this hostname falls back to kernel-side DNS (may still fail under split-horizon)")
              .arg(host));
    co_return std::nullopt;
}

Task<std::optional<QString>> NodeAddresses::directDnsLookup(QString host) {
    for (const std::vector<Server>& group : m_servers) {
        const auto race = std::make_shared<Race>(Race{.running = group.size()});
        for (const Server& server : group)
            Race::run(race, queryResolver(server, host)).detach();
        if (const std::optional<QString> address = co_await race->first.task())
            co_return address;
    }
    co_return std::nullopt;
}

Task<std::optional<QString>> NodeAddresses::queryResolver(Server server, QString host) {
    const auto id = static_cast<std::uint16_t>(m_random.below(0xFFFF));
    const std::optional<QByteArray> question = dnsQuestion(id, host, DnsType::ipv4);
    const Completer<QString> answered;
    QUdpSocket socket;
    socket.setProxy(QNetworkProxy::NoProxy);
    QObject::connect(&socket, &QUdpSocket::readyRead, &socket, [&] {
        while (socket.hasPendingDatagrams()) {
            const QNetworkDatagram datagram = socket.receiveDatagram();
            // Anybody can send here; only the server that was asked knows the answer.
            if (datagram.senderAddress() != server.address || datagram.senderPort() != server.port)
                continue;
            const auto addresses = readDnsAnswer(datagram.data(), id);
            if (const auto address = firstRealAddress(addresses.value_or(QStringList())))
                answered.complete(*address);
        }
    });
    if (!question || !socket.bind(QHostAddress(QHostAddress::AnyIPv4), 0) ||
        socket.writeDatagram(*question, server.address, server.port) < 0)
        co_return std::nullopt;
    co_return co_await waitAtMost(m_clock, answered.task(), 1800ms);
}

Json substituteAddresses(Json configuration, const std::map<QString, QString>& addresses) {
    const auto addressOf = [&addresses](const Json& object, const char* name) -> std::optional<QString> {
        const auto found = addresses.find(textOf(member(object, name)).value_or(QString()));
        return found == addresses.end() ? std::nullopt : std::optional(found->second);
    };
    const auto server = configuration.find("s");
    if (server == configuration.end() || !server->is_object())
        return configuration;
    Json replacedName;
    const auto replace = [&](Json& object, const char* name) {
        if (const auto address = addressOf(object, name); address && address != textOf(&object[name]))
            replacedName = std::exchange(object[name], *address);
    };
    for (const char* name : {"address", "a"})
        replace(*server, name);
    for (const char* servers : {"vn", "sv"})
        if (const auto list = server->find(servers); list != server->end() && list->is_array())
            for (Json& entry : *list)
                replace(entry, "a");
    if (const auto endpoint = server->find("endpoint"); endpoint != server->end())
        if (const auto address = addressOf(*endpoint, "domain");
            address && asText(member(*endpoint, "ip")).value_or(QString()).isEmpty())
            (*endpoint)["ip"] = *address;
    if (const auto stream = configuration.find("ss");
        stream != configuration.end() && !replacedName.is_null())
        keepName(*stream, replacedName);
    return configuration;
}

} // namespace vossik

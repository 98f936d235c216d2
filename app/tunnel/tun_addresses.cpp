#include "tunnel/tun_addresses.h"

#include "proxy_config/outbound_list.h"

#include <QUrl>

namespace vossik {

namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

// Of "https://api.example/v1", and of "api.example/v1", which is no URL
QString hostOf(const QString& url) {
    const QString host = QUrl(url).host();
    return host.isEmpty() ? url.section(u'/', 0, 0) : host;
}

QStringList ipv4Of(QStringList addresses) {
    addresses.removeIf([](const QString& address) { return !TunBypass::isIpv4(address); });
    return addresses;
}

} // namespace

TunAddresses::TunAddresses(Clock& clock, ServiceHosts& hosts, const TunBypass& bypass, LogLine log)
    : m_clock(clock)
    , m_hosts(hosts)
    , m_bypass(bypass)
    , m_log(std::move(log)) {}

Task<QStringList> TunAddresses::resolve(Resolve how, QString host, milliseconds limit) {
    if (TunBypass::isAddress(host))
        co_return QStringList{host};
    const Task<QStringList> resolving = (m_hosts.*how)(host);
    resolving.ignoreFailure(); // after the limit
    const std::optional<QStringList> addresses = co_await waitAtMost(m_clock, resolving, limit);
    if (!addresses)
        throw TimeoutError(QStringLiteral("no answer within %1 ms").arg(limit.count()));
    co_return *addresses;
}

Task<QStringList> TunAddresses::resolveForNode(QString host) {
    QStringList addresses;
    try {
        addresses = co_await resolve(&ServiceHosts::resolve, host, seconds(6));
        if (!addresses.isEmpty() && !TunBypass::isAddress(host))
            m_log(QStringLiteral("[NativeCore] Resolved TUN bypass host %1 -> %2 via NameResolverService")
                      .arg(host, shownList(addresses)));
    } catch (const std::exception&) {
        m_log(
            QStringLiteral("[NativeCore] Failed to resolve TUN bypass IPs for %1 via NameResolverService: %2")
                .arg(host, errorText(std::current_exception())));
    }
    co_return ipv4Of(m_bypass.normalise(addresses, QStringLiteral("proxy node")));
}

Task<QStringList> TunAddresses::ofNode(ServerNode node) {
    const QStringList known = m_resolvedNodes.value(node.server() + u'|' + QString::number(node.port()));
    if (!known.isEmpty())
        co_return m_bypass.normalise(known, QStringLiteral("pre-resolved desktop TUN node"));
    co_return co_await resolveForNode(node.server());
}

Task<ServerNode> TunAddresses::resolveNode(ServerNode node) {
    // One that was dialled before has its own name beside its address, and may have moved since. Without an
    // answer it stays where it was.
    const QString host = textOf(member(node.settings(), "originalServer")).value_or(node.server()).trimmed();
    if (host.isEmpty() || TunBypass::isAddress(host))
        co_return node;
    const QStringList addresses = co_await resolveForNode(host);
    if (addresses.isEmpty()) {
        m_log(QStringLiteral("[NativeCore] Desktop TUN node pre-resolve skipped: no IPs resolved for ") +
              host);
        co_return node;
    }
    m_log(QStringLiteral("[NativeCore] Desktop TUN pre-resolved node host %1 -> %2 (bypass_ips=%3)")
              .arg(host, addresses[0], shownList(addresses)));
    co_return withDialAddress(m_resolvedNodes, node, addresses[0], addresses);
}

QStringList TunAddresses::serviceHosts() const {
    QStringList hosts;
    const auto add = [&hosts](const QString& url) {
        if (const QString host = hostOf(url); !host.isEmpty())
            hosts = together(hosts, {host});
    };
    for (const QString& url : m_hosts.builtInUrls())
        add(url);
    for (const ServiceHosts::Manager& manager : m_hosts.managers()) {
        if (!manager.urls.isEmpty())
            m_log(QStringLiteral("[NativeCore] %1 contributed %2 node(s) to bypass list")
                      .arg(manager.name)
                      .arg(manager.urls.size()));
        for (const QString& url : manager.urls)
            add(url);
    }
    return hosts;
}

Task<QStringList> TunAddresses::resolveForService(QString host) {
    try {
        co_return m_bypass.normalise(co_await resolve(&ServiceHosts::resolve, host, seconds(3)),
                                     QStringLiteral("control-plane"));
    } catch (const std::exception&) {
        m_log(QStringLiteral(
                  "[NativeCore] Failed to resolve control-plane bypass IP for %1: %2 — retaining the "
                  "last applied route during a live session")
                  .arg(host, errorText(std::current_exception())));
    }
    co_return QStringList();
}

Task<TunAddresses::Result> TunAddresses::ofService() {
    std::vector<Task<QStringList>> resolving;
    for (const QString& host : serviceHosts())
        resolving.push_back(resolveForService(host));
    Result result = co_await entries();
    for (const Task<QStringList>& task : resolving) {
        const QStringList addresses = co_await task;
        result.isComplete = result.isComplete && !addresses.isEmpty();
        result.addresses += addresses;
    }
    result.addresses = m_bypass.normalise(result.addresses, QStringLiteral("control-plane"));
    co_return result;
}

// The signed entries of the service's API, all within 2 s.
Task<TunAddresses::Result> TunAddresses::entries() {
    const auto end = m_clock.steady() + seconds(2);
    const auto left = [this, end] {
        return std::max(std::chrono::duration_cast<milliseconds>(end - m_clock.steady()), milliseconds(0));
    };
    Result result;
    try {
        const Task<QStringList> loading = m_hosts.entryHosts();
        loading.ignoreFailure();
        const std::optional<QStringList> hosts = co_await waitAtMost(m_clock, loading, left());
        if (!hosts || left() == milliseconds(0))
            co_return Result{.isComplete = false};
        std::vector<Task<QStringList>> resolving;
        for (const QString& host : *hosts)
            resolving.push_back(resolve(&ServiceHosts::resolve, host, left()));
        for (const Task<QStringList>& task : resolving) {
            co_await task.end();
            task.ignoreFailure();
            try {
                const QStringList addresses = co_await task;
                result.isComplete = result.isComplete && !addresses.isEmpty();
                result.addresses += addresses;
            } catch (const std::exception&) {
                result.isComplete = false;
            }
        }
        result.isComplete = result.isComplete && (hosts->isEmpty() || left() > milliseconds(0));
        result.addresses = m_bypass.normalise(result.addresses, QStringLiteral("API REALITY entries"));
        co_return result;
    } catch (const std::exception&) {
    }
    co_return Result{.isComplete = false};
}

Task<QStringList> TunAddresses::lookUpInUse(QString host) {
    try {
        co_return co_await resolve(&ServiceHosts::lookUp, host, seconds(3));
    } catch (const std::exception&) {
        m_log(QStringLiteral(
                  "[NativeCore] Failed to resolve initial control-plane bypass IP for %1: %2 - middleware "
                  "traffic for this host will tunnel through the exit node this session")
                  .arg(host, errorText(std::current_exception())));
    }
    co_return QStringList();
}

Task<QStringList> TunAddresses::initialControlPlaneBypass() {
    QStringList hosts;
    for (const ServiceHosts::Manager& manager : m_hosts.managers())
        hosts = together(hosts, {hostOf(manager.current)});
    hosts = together(hosts, {hostOf(m_hosts.builtInUrls().value(0))});
    hosts.removeAll(QString());
    if (hosts.isEmpty()) {
        m_log(QStringLiteral(
            "[NativeCore] Initial control-plane bypass has no active hosts; falling back to full "
            "control-plane enumeration"));
        co_return (co_await ofService()).addresses;
    }
    std::vector<Task<QStringList>> looking;
    for (const QString& host : hosts)
        looking.push_back(lookUpInUse(host));
    const QStringList entryAddresses = (co_await entries()).addresses;
    QStringList addresses;
    for (const Task<QStringList>& task : looking)
        addresses += co_await task;
    addresses =
        together(m_bypass.normalise(addresses, QStringLiteral("initial control-plane")), entryAddresses);
    m_log(QStringLiteral(
              "[NativeCore] Initial control-plane bypass resolved %1 host(s) plus signed API REALITY "
              "entries to %2 IP(s); full list will reconcile after start")
              .arg(hosts.size())
              .arg(addresses.size()));
    co_return addresses;
}

QString TunAddresses::controlPlaneFingerprint() const {
    Json parts = Json::array({Json(m_hosts.builtInUrls()), Json(m_hosts.knownEntryHosts())});
    for (const ServiceHosts::Manager& manager : m_hosts.managers())
        parts.push_back({Json(manager.urls), Json(manager.current)});
    return jsonText(parts);
}

} // namespace vossik

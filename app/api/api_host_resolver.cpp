#include "api/api_host_resolver.h"

#include "base/async/flow.h"

#include <QHostAddress>
#include <QUrlQuery>

namespace vossik {

namespace {

using namespace std::chrono_literals;

constexpr qsizetype longestName = 253;
constexpr std::size_t mostKnown = 64;
constexpr std::size_t mostRunning = 16;

} // namespace

ApiHostResolver::ApiHostResolver(ServerConnector::ResolveHost resolve, HttpClient& http, QString httpsAddress,
                                 Clock& clock)
    : m_resolve(std::move(resolve))
    , m_http(http)
    , m_httpsAddress(std::move(httpsAddress))
    , m_clock(clock) {}

Task<QStringList> ApiHostResolver::lookup(QString host, std::chrono::milliseconds limit) {
    host = plainHostName(host);
    if (host.isEmpty() || host.size() > longestName || limit <= 0ms)
        co_return QStringList();
    if (!QHostAddress(host).isNull())
        co_return normaliseAddresses({host});
    if (const auto known = m_known.find(host); known != m_known.end() && known->second.end > m_clock.steady())
        co_return known->second.addresses;
    if (const auto running = m_running.find(host); running != m_running.end())
        co_return (co_await waitAtMost(m_clock, running->second, limit)).value_or(QStringList());
    if (m_running.size() >= mostRunning)
        co_return QStringList();
    const Task<QStringList> lookup = find(host);
    if (!lookup.isFinished())
        m_running.insert_or_assign(host, lookup);
    co_return (co_await waitAtMost(m_clock, lookup, limit)).value_or(QStringList());
}

void ApiHostResolver::forget() {
    ++m_network;
    m_known.clear();
    m_running.clear();
}

// Runs on when nobody waits any more, for the next who asks.
Task<QStringList> ApiHostResolver::find(QString host) {
    const int network = m_network;
    const auto resolved = co_await waitAtMost(m_clock, m_resolve(host), 5s);
    DnsOverHttpsAnswer answer{normaliseAddresses(resolved.value_or(QStringList())), 300s};
    if (answer.addresses.isEmpty())
        answer = co_await askOverHttps(host);
    if (network != m_network)
        co_return answer.addresses;

    if (m_known.size() >= mostKnown)
        m_known.erase(
            std::ranges::min_element(m_known, {}, [](const auto& entry) { return entry.second.end; }));
    m_known[host] = {answer.addresses,
                     m_clock.steady() + (answer.addresses.isEmpty() ? 30s : answer.timeToLive)};
    m_running.erase(host);
    co_return answer.addresses;
}

Task<DnsOverHttpsAnswer> ApiHostResolver::askOverHttps(QString host) {
    const Task<DnsOverHttpsAnswer> asked[] = {askOverHttps(host, DnsType::ipv4),
                                              askOverHttps(host, DnsType::ipv6)};
    DnsOverHttpsAnswer all{{}, 300s};
    for (const Task<DnsOverHttpsAnswer>& task : asked)
        if (const DnsOverHttpsAnswer answer = co_await task; !answer.addresses.isEmpty()) {
            all.addresses += answer.addresses;
            all.timeToLive = std::min(all.timeToLive, answer.timeToLive);
        }
    all.addresses = normaliseAddresses(all.addresses);
    co_return all;
}

Task<DnsOverHttpsAnswer> ApiHostResolver::askOverHttps(QString host, DnsType type) {
    QUrl url;
    url.setScheme(QStringLiteral("https"));
    url.setAuthority(m_httpsAddress);
    url.setPath(QStringLiteral("/dns-query"));
    url.setQuery(
        QUrlQuery{{QStringLiteral("name"), host}, {QStringLiteral("type"), QString::number(int(type))}});
    HttpRequest request =
        HttpRequest::get(url, {{QStringLiteral("Accept"), QStringLiteral("application/dns-json")}});
    request.timeLimit = 2s;
    request.largestAnswer = 32'768;
    request.followsRedirects = false;
    try {
        const HttpResponse response = co_await m_http.send(request);
        if (response.status == 200)
            co_return readDnsOverHttps(response.body, host, type);
    } catch (const Error&) {
    }
    co_return DnsOverHttpsAnswer();
}

} // namespace vossik

#include "api/legacy/middleware_manager.h"

#include "api/action_catalogue.h"

namespace vossik {

namespace {

using namespace std::chrono_literals;

constexpr std::size_t mostNodes = 16;
constexpr int cacheVersion = 2;
constexpr auto longestProbe = 2s;
constexpr auto checkInterval = 300s;
constexpr auto refreshInterval = 3600s;

} // namespace

MiddlewareManager::MiddlewareManager(Services services)
    : m_services(std::move(services)) {}

Task<> MiddlewareManager::init() {
    if (std::exchange(m_isInitialized, true))
        co_return;
    setAirport(m_services.airport.effectiveAirportId());
    co_await loadCache();
    addNode(m_services.defaultUrl());
    log(QStringLiteral("MiddlewareManager initialized with %1 nodes (network checks deferred)")
            .arg(m_nodes.size()));
    startNetwork().detach();
}

Task<> MiddlewareManager::startNetwork() {
    co_await afterOthers();
    m_healthChecks = m_services.clock.every(checkInterval, [this] { checkLatencies(true).detach(); });
    m_refreshes = m_services.clock.every(refreshInterval, [this] { refreshAddresses().detach(); });
    co_await checkLatencies(false);
    co_await refreshAddresses();
}

// --- The list ---

MiddlewareNode* MiddlewareManager::find(const QString& url) {
    const auto node = std::ranges::find(m_nodes, url, &MiddlewareNode::url);
    return node == m_nodes.end() ? nullptr : &*node;
}

QString MiddlewareManager::currentUrl() const {
    return m_currentUrl.isEmpty() ? m_services.defaultUrl() : m_currentUrl;
}

MiddlewareNode* MiddlewareManager::addNode(const QString& address) {
    const std::optional<QString> url = middlewareUrl(address);
    if (!url) {
        log(QStringLiteral("Rejected malformed middleware URL: ") + shortenedUrl(address));
        return nullptr;
    }
    if (MiddlewareNode* known = find(*url))
        return known;
    if (m_nodes.size() >= mostNodes) {
        // The first of those that failed most often.
        auto worst = m_nodes.end();
        for (auto node = m_nodes.begin(); node != m_nodes.end(); ++node) {
            const bool isNeeded =
                node->isHealthy || node->url == m_currentUrl || (m_affinity && node->url == m_affinity->url);
            if (!isNeeded && (worst == m_nodes.end() || node->failCount > worst->failCount))
                worst = node;
        }
        if (worst == m_nodes.end()) {
            log(QStringLiteral("Middleware node list at cap (%1), refusing %2").arg(mostNodes).arg(*url));
            return nullptr;
        }
        log(QStringLiteral("Evicted unhealthy middleware node to stay under cap: ") + worst->url);
        m_nodes.erase(worst);
    }
    m_nodes.push_back({.url = *url});
    log(QStringLiteral("Added middleware node: ") + *url);
    noteChange();
    return &m_nodes.back();
}

void MiddlewareManager::setAirport(const QString& airportId) {
    if (airportId.isEmpty() || airportId == m_ownerAirportId)
        return;
    const QString former = std::exchange(m_ownerAirportId, airportId);
    ++m_airportGeneration;
    if (former.isEmpty())
        return;
    log(QStringLiteral(
            "Airport changed %1 -> %2, dropping %3 middleware node(s) learned under the old airport")
            .arg(former, airportId)
            .arg(m_nodes.size()));
    m_nodes.clear();
    clearAffinity();
    addNode(m_services.defaultUrl());
    persist().detach();
}

Task<> MiddlewareManager::refreshAddresses() {
    try {
        const auto airport = [this] { return m_services.airport.effectiveAirportId(); };
        const QString asked = airport();
        setAirport(asked);
        const std::uint64_t airportGeneration = m_airportGeneration;
        const Json answer = co_await m_services.askForAddresses({{"airport_id", asked}});
        if (airport() != asked || m_ownerAirportId != asked || m_airportGeneration != airportGeneration) {
            log(QStringLiteral("Discarded stale mw.addresses response for airport %1 (current=%2, owner=%3)")
                    .arg(asked, airport(), m_ownerAirportId));
            co_return;
        }
        // What somebody on the way has named would stay.
        if (!m_services.isKeyPrivate()) {
            log(QStringLiteral("Ignored the addresses that came under a key from clear"));
            co_return;
        }
        if (const Json* addresses = member(answer, "addresses"); addresses && addresses->is_array()) {
            for (const Json& address : *addresses) {
                const std::optional<QString> url = textOf(&address);
                if (!url)
                    log(QStringLiteral("Ignored non-string middleware address in mw.addresses response"));
                else if (MiddlewareNode* node = addNode(*url))
                    node->isVouchedFor = true;
            }
        }
        co_await persist();
        log(QStringLiteral("Updated addresses from middleware (v2)"));
    } catch (const Error& failure) {
        log(QStringLiteral("Failed to fetch addresses from middleware: ") + failure.text());
    }
}

// --- On the disk ---

// Writes once more what has changed while the disk was busy.
Task<> MiddlewareManager::persist() {
    try {
        const auto state = [this] {
            return std::tuple(m_ownerAirportId, m_airportGeneration, m_listRevision.value());
        };
        for (auto written = std::optional(state()); written;) {
            Json nodes = Json::array();
            for (const MiddlewareNode& node : m_nodes)
                nodes.push_back(node.toJson());
            co_await m_services.storage.write(
                storedNames::middlewareNodes,
                jsonText({{"version", cacheVersion}, {"airport_id", m_ownerAirportId}, {"nodes", nodes}}));
            written = written == state() ? std::nullopt : std::optional(state());
        }
    } catch (const Error& failure) {
        log(QStringLiteral("Failed to save cached nodes: ") + failure.text());
    }
}

Task<> MiddlewareManager::loadCache() {
    try {
        const std::optional<QString> text = co_await m_services.storage.read(storedNames::middlewareNodes);
        if (text && !text->isEmpty())
            readCache(parseJsonOrThrow(text->toUtf8()));
    } catch (const Error& failure) {
        log(QStringLiteral("Failed to load cached nodes: ") + failure.text());
    }
}

void MiddlewareManager::readCache(const Json& record) {
    const QString airportId = textOf(member(record, "airport_id")).value_or(QString());
    const Json* version = member(record, "version");
    const Json* rows = member(record, "nodes");
    if (!record.is_object())
        log(QStringLiteral(
            "Discarding legacy untagged middleware node cache (cannot attribute it to an airport)"));
    else if (intOf(version) != cacheVersion)
        log(QStringLiteral("Discarding middleware node cache with unsupported version: ") +
            (version ? textForm(*version) : QStringLiteral("null")));
    else if (airportId.isEmpty())
        log(QStringLiteral("Discarding middleware node cache with no airport tag"));
    else if (airportId != m_ownerAirportId)
        log(QStringLiteral("Discarding middleware node cache from another airport: %1 != %2")
                .arg(airportId, m_ownerAirportId));
    else if (rows && rows->is_array()) {
        for (const Json& row : *rows) {
            if (m_nodes.size() >= mostNodes) {
                log(QStringLiteral("Cached middleware node list exceeds cap (%1), truncating")
                        .arg(mostNodes));
                break;
            }
            readRow(row);
        }
        log(QStringLiteral("Loaded %1 cached middleware nodes (airport %2)")
                .arg(m_nodes.size())
                .arg(airportId));
    }
}

void MiddlewareManager::readRow(const Json& row) {
    const std::optional<QString> address = textOf(member(row, "url"));
    if (!address)
        return;
    const std::optional<QString> url = middlewareUrl(*address);
    if (!url) {
        log(QStringLiteral("Dropped invalid cached middleware node: ") + shortenedUrl(*address));
        return;
    }
    if (find(*url))
        return;
    try {
        m_nodes.push_back(MiddlewareNode::fromJson(row));
        m_nodes.back().url = *url;
    } catch (const TypeError&) {
        log(QStringLiteral("Dropped middleware cache row with invalid metadata: ") + shortenedUrl(*url));
    }
}

// --- Health ---

struct MiddlewareManager::Check {
    std::size_t total;
    std::size_t ended = 0;
    std::size_t healthy = 0;
    Completer<> hasEnough; // two healthy nodes, or no more to come
};

Task<> MiddlewareManager::checkLatencies(bool isOnlyWhenNeeded) {
    if (m_nodes.empty() || (isOnlyWhenNeeded && !needsHealthCheck()))
        co_return;
    log(QStringLiteral("Checking latencies for %1 nodes...").arg(m_nodes.size()));
    const std::chrono::nanoseconds begin = m_services.clock.steady();
    const auto check = std::make_shared<Check>(Check{m_nodes.size()});
    QStringList urls;
    for (const MiddlewareNode& node : m_nodes)
        urls += node.url;
    for (const QString& url : urls)
        probe(url, check).detach();
    co_await check->hasEnough.task();
    selectNode();
    if (check->ended < check->total)
        log(QStringLiteral("Early-select after %1ms (%2/%3 healthy reported; %4 still in flight, will update "
                           "cache when done)")
                .arg((m_services.clock.steady() - begin) / 1ms)
                .arg(check->healthy)
                .arg(check->total)
                .arg(check->total - check->ended));
    co_await persist();
}

Task<> MiddlewareManager::probe(QString url, std::shared_ptr<Check> check) {
    HttpRequest request =
        HttpRequest::get(QUrl(url + QLatin1StringView(apiPath::legacyHealth)),
                         {{QStringLiteral("X-Airport-ID"), m_services.airport.effectiveAirportId()}});
    request.timeLimit = longestProbe;
    request.followsRedirects = false;
    const std::chrono::nanoseconds begin = m_services.clock.steady();
    bool isHealthy = false;
    QString failure;
    try {
        isHealthy = (co_await m_services.http.send(std::move(request))).status == 200;
    } catch (const TimeoutError&) {
        failure = QStringLiteral("Health check timeout");
    } catch (const Error& error) {
        failure = error.text();
    }
    if (MiddlewareNode* node = find(url); node && isHealthy) {
        // The best gateway answers at once.
        node->latency = std::max<std::int64_t>((m_services.clock.steady() - begin) / 1ms, 1);
        node->isHealthy = true;
        node->failCount = 0;
        node->lastCheck = m_services.clock.now();
        log(QStringLiteral("Node %1 latency: %2ms").arg(url).arg(node->latency));
    } else if (node) {
        node->noteFailure(m_services.clock.now());
    }
    if (!failure.isEmpty())
        log(QStringLiteral("Node %1 check failed: %2").arg(url, failure));
    ++check->ended;
    check->healthy += isHealthy;
    if (check->healthy > 1 || check->ended == check->total)
        check->hasEnough.complete();
}

bool MiddlewareManager::needsHealthCheck() {
    const MiddlewareNode* current = find(m_currentUrl);
    return !current || !current->isHealthy || current->failCount > 0 || !current->lastValidatedSuccess ||
           m_services.clock.steady() - *current->lastValidatedSuccess >= checkInterval;
}

void MiddlewareManager::selectNode(const QString& excludedUrl) {
    if (m_affinity && !m_affinity->url.isEmpty()) {
        if (const MiddlewareNode* node = find(m_affinity->url); node && node->isHealthy) {
            m_currentUrl = node->url;
            log(QStringLiteral("Keeping validated middleware for session affinity: ") + m_currentUrl);
            return;
        }
        m_affinity->url.clear();
    }
    std::vector<const MiddlewareNode*> candidates;
    for (const MiddlewareNode& node : m_nodes)
        if (node.url != excludedUrl || m_nodes.size() == 1)
            candidates.push_back(&node);
    const MiddlewareNode* best = nullptr;
    for (const MiddlewareNode* node : candidates)
        if (node->isUsable() && (!best || node->latency < best->latency))
            best = node;
    if (best) {
        log(QStringLiteral("Selected fastest node: %1 (%2ms)").arg(best->url).arg(best->latency));
    } else {
        best = candidates.empty() ? nullptr : candidates.front();
        log(QStringLiteral("No healthy nodes, using default: ") +
            (best ? best->url : QStringLiteral("null")));
    }
    m_currentUrl = best ? best->url : QString();
}

void MiddlewareManager::clearAffinity() {
    m_affinity.reset();
    m_currentUrl.clear();
    ++m_affinityEpoch;
}

// --- What requests tell ---

MiddlewareManager::Sender MiddlewareManager::senderOf(const RequestScope& scope) {
    // Nobody could report a failure of the gateway of a session that has ended.
    if (m_affinity && m_affinity->session < scope.sessionGeneration()) {
        m_affinity.reset();
        ++m_affinityEpoch;
    }
    return {scope.airportId(), scope.sessionGeneration(), m_affinityEpoch};
}

bool MiddlewareManager::isOfOtherAirport(const QString& airportId, const char* report) const {
    if (m_ownerAirportId.isEmpty() || airportId == m_ownerAirportId)
        return false;
    log(QStringLiteral("Ignored stale %1 from airport %2 (current owner: %3)")
            .arg(QLatin1StringView(report), airportId, m_ownerAirportId));
    return true;
}

bool MiddlewareManager::isOfAffinity(const Sender& sender) const {
    return m_affinity && m_affinity->airportId == sender.airportId && m_affinity->session == sender.session;
}

MiddlewareNode* MiddlewareManager::markSuccess(const QString& url) {
    MiddlewareNode* node = addNode(url);
    if (node) {
        node->failCount = 0;
        node->isHealthy = true;
        node->lastValidatedSuccess = m_services.clock.steady();
    }
    return node;
}

void MiddlewareManager::reportSuccess(const QString& url, const QString& airportId) {
    if (!isOfOtherAirport(airportId, "middleware success"))
        markSuccess(url);
}

void MiddlewareManager::bind(const QString& url, const Sender& sender, const char* line) {
    m_affinity = {url, sender.airportId, sender.session};
    m_currentUrl = url;
    ++m_affinityEpoch;
    log(QLatin1StringView(line) + url);
}

void MiddlewareManager::reportValidatedSuccess(const QString& url, const Sender& sender, Grant grant) {
    if (isOfOtherAirport(sender.airportId, "validated middleware success") || !markSuccess(url))
        return;
    const bool isUpToDate = sender.epoch == m_affinityEpoch;
    if (grant == Grant::signIn)
        bind(url, sender, "Established validated middleware session affinity: ");
    else if (grant == Grant::session && !m_affinity && isUpToDate)
        bind(url, sender, "Established middleware affinity from restored session: ");
    else if (isOfAffinity(sender) && isUpToDate && m_affinity->url.isEmpty())
        bind(url, sender, "Moved middleware session affinity after failover: ");
    else if (isOfAffinity(sender) && isUpToDate && m_affinity->url == url)
        m_currentUrl = url;
}

MiddlewareManager::Sender MiddlewareManager::reportFailure(const QString& url, Sender sender) {
    if (isOfOtherAirport(sender.airportId, "middleware failure"))
        return sender;
    const bool isOfSession = m_affinity && m_affinity->url == url;
    const bool isOfCurrent = m_currentUrl == url;
    const bool isUpToDate = sender.epoch == m_affinityEpoch && (!m_affinity || isOfAffinity(sender));
    if ((isOfSession || isOfCurrent) && !isUpToDate) {
        log(QStringLiteral("Ignored stale middleware failure for active session: ") + url);
        return sender;
    }
    if (MiddlewareNode* node = find(url))
        node->noteFailure(m_services.clock.now());
    if (!isUpToDate)
        return sender;
    if (isOfSession)
        m_affinity->url.clear();
    if (isOfSession || isOfCurrent)
        ++m_affinityEpoch;
    if (isOfCurrent)
        selectNode(url);
    sender.epoch = m_affinityEpoch;
    return sender;
}

void MiddlewareReports::accepted(const QString& url, const Json& request) {
    const QString action = textOf(member(request, "a")).value_or(QString());
    const bool isSignIn =
        action == u"auth.login" || action == u"auth.token_login" || action == u"auth.register";
    const bool hasSession = !textOf(member(request, "s")).value_or(QString()).isEmpty();
    m_manager.reportValidatedSuccess(url, m_sender,
                                     isSignIn     ? MiddlewareManager::Grant::signIn
                                     : hasSession ? MiddlewareManager::Grant::session
                                                  : MiddlewareManager::Grant::none);
}

} // namespace vossik

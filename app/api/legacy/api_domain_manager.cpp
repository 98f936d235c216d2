#include "api/legacy/api_domain_manager.h"

#include "base/record_members.h"
#include "base/text.h"

namespace vossik {

namespace {

using namespace std::chrono_literals;

constexpr auto longestProbe = 8s;
constexpr auto probeInterval = 600s;
constexpr auto shortestPause = 300s;
constexpr auto longestPause = 7200s;

QString normalised(const QString& domain) {
    QString address = trimmed(domain);
    if (!address.startsWith(u"http://") && !address.startsWith(u"https://"))
        address.prepend(QStringLiteral("https://"));
    while (address.endsWith(u'/'))
        address.chop(1);
    return address;
}

QString secondsText(std::chrono::nanoseconds time) {
    return QString::number(time / 1s) + u's';
}

} // namespace

ApiDomainNode ApiDomainNode::fromJson(const Json& row) {
    const RecordMembers stored(row);
    return {.domain = stored.text("domain"),
            .latency = stored.integer("latency", -1),
            .isHealthy = stored.flag("is_healthy", true),
            .failCount = stored.integer("fail_count", 0),
            .lastCheck = stored.time("last_check"),
            .lastSuccess = stored.time("last_success"),
            .failuresInARow = stored.integer("consecutive_probe_failures", 0),
            .nextProbe = stored.time("next_eligible_probe_at")};
}

Json ApiDomainNode::toJson() const {
    return {{"domain", domain},
            {"latency", latency},
            {"is_healthy", isHealthy},
            {"fail_count", failCount},
            {"last_check", storedTime(lastCheck)},
            {"last_success", storedTime(lastSuccess)},
            {"consecutive_probe_failures", failuresInARow},
            {"next_eligible_probe_at", storedTime(nextProbe)}};
}

ApiDomainManager::ApiDomainManager(HttpClient& http, SecureStorageService& storage, Clock& clock,
                                   RandomSource& random, LogLine log)
    : m_http(http)
    , m_storage(storage)
    , m_clock(clock)
    , m_random(random)
    , m_log(std::move(log)) {}

ApiDomainNode* ApiDomainManager::find(const QString& domain) {
    const auto node = std::ranges::find(m_nodes, domain, &ApiDomainNode::domain);
    return node == m_nodes.end() ? nullptr : &*node;
}

std::optional<QString> ApiDomainManager::currentDomain() const {
    return unlessEmpty(m_sticky);
}

Task<> ApiDomainManager::initialize(QStringList domains) {
    if (domains.isEmpty()) {
        log(QStringLiteral("No API domains provided, skipping initialization"));
        co_return;
    }
    co_await m_opChain.add([this, domains]() -> Task<> { return load(domains); });
    m_probes.cancel();
    // At another time in each client, or all would ask at once.
    m_firstProbe = m_clock.after(std::chrono::milliseconds(m_random.below(probeInterval / 1ms + 1)), [this] {
        m_probes = m_clock.every(probeInterval, [this] { probePeriodically(); });
        probePeriodically();
    });
    log(QStringLiteral("Initialized with %1 domains, sticky: %2").arg(m_nodes.size()).arg(m_sticky));
}

Task<> ApiDomainManager::load(QStringList domains) {
    try {
        const std::optional<QString> text = co_await m_storage.read(storedNames::apiDomainNodes);
        const Json rows = text ? parseJsonOrThrow(text->toUtf8()) : Json::array();
        for (const Json& row : rows)
            if (ApiDomainNode node = ApiDomainNode::fromJson(row);
                !node.domain.isEmpty() && !find(node.domain))
                m_nodes.push_back(std::move(node));
        log(QStringLiteral("Loaded %1 cached API domain nodes").arg(m_nodes.size()));
    } catch (const Error& failure) {
        log(QStringLiteral("Failed to load cached nodes: ") + failure.text());
    }
    applyDomains(domains);
    try {
        const QString sticky = (co_await m_storage.read(storedNames::apiDomainSticky)).value_or(QString());
        if (find(sticky)) {
            m_sticky = sticky;
            log(QStringLiteral("Restored sticky domain: ") + sticky);
        }
    } catch (const Error& failure) {
        log(QStringLiteral("Failed to restore sticky domain: ") + failure.text());
    }
    co_await probeAll(false);
    selectBest();
    co_await saveState();
}

Task<> ApiDomainManager::updateDomains(QStringList domains) {
    if (domains.isEmpty())
        co_return;
    co_await m_opChain.add([this, domains]() -> Task<> {
        applyDomains(domains);
        if (!find(m_sticky))
            selectBest();
        return saveState();
    });
    log(QStringLiteral("Updated domains: %1 total").arg(m_nodes.size()));
}

// Keeps what is known of those that stay.
void ApiDomainManager::applyDomains(const QStringList& domains) {
    QStringList wanted;
    for (const QString& domain : domains)
        wanted += normalised(domain);
    const auto removed =
        std::erase_if(m_nodes, [&](const ApiDomainNode& node) { return !wanted.contains(node.domain); });
    const std::size_t stayed = m_nodes.size();
    for (const QString& domain : wanted)
        if (!find(domain))
            m_nodes.push_back({.domain = domain});
    if (!find(m_sticky))
        m_sticky.clear();
    if (removed > 0 || m_nodes.size() > stayed)
        m_revision.set(m_revision.value() + 1);
}

// --- How they fare ---

void ApiDomainManager::setAppState(const QString& name) {
    const bool isActive = name == u"resumed";
    if (std::exchange(m_isPeriodicProbeActive, isActive) != isActive)
        log(QStringLiteral("App lifecycle %1 → periodic probe %2")
                .arg(name, isActive ? QStringLiteral("resumed") : QStringLiteral("paused")));
}

void ApiDomainManager::probePeriodically() {
    if (!m_isPeriodicProbeActive)
        return;
    const auto pass = [](ApiDomainManager& manager) -> Task<> {
        co_await manager.probeAll(true);
        manager.selectBest();
        co_await manager.saveState();
    };
    m_opChain.add([this, pass] { return pass(*this); }).detach();
}

Task<> ApiDomainManager::probeAll(bool isPeriodic) {
    const auto now = m_clock.now();
    std::vector<Task<>> probes;
    QStringList due;
    for (const ApiDomainNode& node : m_nodes)
        if (!isPeriodic || ((!node.nextProbe || *node.nextProbe <= now) &&
                            (!node.lastCheck || now - *node.lastCheck >= shortestPause)))
            due += node.domain;
    const auto total = static_cast<qsizetype>(m_nodes.size());
    if (due.isEmpty()) {
        if (total > 0)
            log(QStringLiteral("Periodic probe: all %1 nodes inside backoff/min-interval, skipping")
                    .arg(total));
        co_return;
    }
    const QString skipped =
        due.size() == total
            ? QString()
            : QStringLiteral(" (skipped %1 under backoff/min-interval)").arg(total - due.size());
    log(QStringLiteral("Testing %1/%2 API domains").arg(due.size()).arg(total) + skipped);
    for (const QString& domain : due)
        probes.push_back(probeBaseUrl(domain));
    for (const Task<>& probe : probes)
        co_await probe;
}

Task<> ApiDomainManager::probeBaseUrl(QString domain) {
    HttpRequest request = HttpRequest::get(
        QUrl(domain + u'/'), {{QStringLiteral("Accept"), QStringLiteral("text/html,application/json")}});
    request.timeLimit = longestProbe;
    const std::chrono::nanoseconds begin = m_clock.steady();
    QString failure;
    try {
        if (const int status = (co_await m_http.send(std::move(request))).status; status >= 500)
            failure = QStringLiteral("HTTP %1").arg(status);
    } catch (const Error& error) {
        failure = error.text();
    }
    // The steps run one after the other, so the domain is still there.
    ApiDomainNode& node = *find(domain);
    node.lastCheck = m_clock.now();
    if (!failure.isEmpty()) {
        noteFailure(node, failure);
        co_return;
    }
    // The best domain answers at once.
    node.latency = std::max<std::int64_t>((m_clock.steady() - begin) / 1ms, 1);
    node.isHealthy = true;
    node.failCount = 0;
    node.failuresInARow = 0;
    node.nextProbe.reset();
    log(QStringLiteral("  %1 -> %2ms (OK)").arg(domain).arg(node.latency));
}

void ApiDomainManager::noteFailure(ApiDomainNode& node, const QString& reason) {
    constexpr int mostDoublings = 16;
    node.failCount = 3;
    node.isHealthy = false;
    node.latency = -1;
    ++node.failuresInARow;
    const std::chrono::microseconds ceiling = std::min<std::chrono::microseconds>(
        60s * (1 << std::min<std::int64_t>(node.failuresInARow - 1, mostDoublings)), longestPause);
    const std::chrono::microseconds delay(m_random.below(ceiling.count() + 1));
    node.nextProbe = *node.lastCheck + delay;
    log(QStringLiteral(
            "  %1 -> FAIL (%2); next probe eligible in %3 (full-jitter ceiling=%4, consecutive=%5)")
            .arg(node.domain, reason, secondsText(delay), secondsText(ceiling))
            .arg(node.failuresInARow));
}

void ApiDomainManager::selectBest() {
    const ApiDomainNode* best = find(m_sticky);
    const auto describe = [&best](const char* line) {
        return QLatin1StringView(line) + QStringLiteral("%1 (%2ms)").arg(best->domain).arg(best->latency);
    };
    if (best && best->isUsable()) {
        log(describe("Keeping sticky domain: "));
        return;
    }
    best = nullptr;
    for (const ApiDomainNode& node : m_nodes)
        if (node.isUsable() && (!best || node.latency < best->latency))
            best = &node;
    if (best) {
        log(describe("Selected best domain: "));
    } else if (!m_nodes.empty()) {
        best = &m_nodes.front();
        log(QStringLiteral("No healthy domains, falling back to first: ") + best->domain);
    } else {
        log(QStringLiteral("No domains available"));
    }
    m_sticky = best ? best->domain : QString();
}

Task<> ApiDomainManager::saveState() {
    try {
        Json rows = Json::array();
        for (const ApiDomainNode& node : m_nodes)
            rows.push_back(node.toJson());
        co_await m_storage.write(storedNames::apiDomainNodes, jsonText(rows));
        if (!m_sticky.isEmpty())
            co_await m_storage.write(storedNames::apiDomainSticky, m_sticky);
    } catch (const Error& failure) {
        log(QStringLiteral("Failed to save state: ") + failure.text());
    }
}

} // namespace vossik

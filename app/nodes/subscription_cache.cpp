#include "nodes/subscription_cache.h"

#include "base/async/worker.h"

namespace vossik {

using namespace std::chrono_literals;

SubscriptionCache::SubscriptionCache(SessionGeneration& session, const AirportConfig& airport, Clock& clock,
                                     RandomSource& random)
    : m_session(session)
    , m_airport(airport)
    , m_clock(clock)
    , m_random(random)
    , m_source(clock)
    , m_sessionChange(session.observe([this](std::uint64_t) { dropContents(); })) {}

bool SubscriptionCache::isOfOtherAirport() const {
    return !m_airportId.isEmpty() && m_airportId != m_airport.effectiveAirportId();
}

void SubscriptionCache::markOutdated() {
    ++m_generation;
    m_isOutdated = true;
}

void SubscriptionCache::clear() {
    ++m_generation;
    m_isOutdated = false;
    dropContents();
}

void SubscriptionCache::dropContents() {
    letGoOfNodes();
    m_body.reset();
    m_source.clearSubscriptionUrl();
    m_airportId.clear();
}

QList<ServerNode> SubscriptionCache::nodes(bool allowExpired) const {
    const bool isUsable = m_nodes && (allowExpired || (!m_isOutdated && isFresh(*m_nodes)));
    return isUsable ? m_nodes->value : QList<ServerNode>();
}

void SubscriptionCache::storeNodes(QList<ServerNode> nodes, Time storedAt) {
    letGoOfNodes();
    m_nodes = {std::move(nodes), storedAt, newLifetime()};
    m_airportId = m_airport.effectiveAirportId();
}

std::optional<SubscriptionBody> SubscriptionCache::body(bool allowExpired) const {
    const bool isUsable = m_body && (allowExpired || (!m_isOutdated && isFresh(*m_body)));
    return isUsable ? std::optional(m_body->value) : std::nullopt;
}

std::optional<SubscriptionBody> SubscriptionCache::cachedBodyFor(const QString& identity) const {
    return m_body && m_body->value.identity == identity && isFresh(*m_body) ? std::optional(m_body->value)
                                                                            : std::nullopt;
}

void SubscriptionCache::writeBodySlot(SubscriptionBody body, Time storedAt) {
    m_body = {std::move(body), storedAt, newLifetime()};
    m_airportId = m_airport.effectiveAirportId();
}

void SubscriptionCache::touchCachedBody() {
    if (m_body)
        m_body->storedAt = m_clock.now();
}

std::optional<QString> SubscriptionCache::source() {
    return m_isOutdated ? std::nullopt : m_source.recentSubscriptionUrl();
}

void SubscriptionCache::storeSource(const QString& source) {
    m_source.rememberSubscriptionUrl(source);
    m_airportId = m_airport.effectiveAirportId();
}

// Between 24 and 36 minutes, so that clients do not ask all at once.
std::chrono::milliseconds SubscriptionCache::newLifetime() {
    constexpr std::int64_t spread = 360'000;
    return 30min + std::chrono::milliseconds(std::int64_t(m_random.below(2 * spread + 1)) - spread);
}

// Whoever lets go of thousands of nodes last waits until all are freed. Screens exchange their list for the
// new one soon, so that the last is a worker.
void SubscriptionCache::letGoOfNodes() {
    if (!m_nodes)
        return;
    m_formerNodes += std::move(m_nodes->value);
    m_nodes.reset();
    m_releasing = m_clock.after(10s, [this] { releaseOnWorker(std::exchange(m_formerNodes, {})); });
}

} // namespace vossik

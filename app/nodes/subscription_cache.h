// What the client knows of the account's subscription without asking: in memory, for about half an hour.
#pragma once

#include "base/random.h"
#include "nodes/fetch_scope.h"
#include "proxy_config/server_node.h"
#include "proxy_config/subscription_url.h"

namespace vossik {

struct SubscriptionBody {
    QString text;
    std::optional<QString> entityTag = {};
    QString identity = {}; // of the address that gave it; empty for any other source
};

// Of one account at one airport: another session empties it, and whoever reads it checks the airport.
class SubscriptionCache {
public:
    using Time = std::chrono::system_clock::time_point;

    SubscriptionCache(SessionGeneration& session, const AirportConfig& airport, Clock& clock,
                      RandomSource& random);

    FetchScope currentScope() const { return {m_generation, m_session, m_airport}; }
    // The airport that it holds something of; empty when it holds nothing.
    const QString& airportId() const { return m_airportId; }
    bool isOfOtherAirport() const;

    // The service has another subscription now: what is here will only do when nothing else can be had.
    void markOutdated();
    void markCurrent() { m_isOutdated = false; }
    bool isOutdated() const { return m_isOutdated; }
    // Forgets all; fetches that run are out of date.
    void clear();
    void dropContents();

    // Empty when there are none.
    QList<ServerNode> nodes(bool allowExpired) const;
    bool isNodesStale() const { return !m_nodes || !isFresh(*m_nodes); }
    void storeNodes(QList<ServerNode> nodes, Time storedAt);

    std::optional<SubscriptionBody> body(bool allowExpired) const;
    // The fresh body that came from this address.
    std::optional<SubscriptionBody> cachedBodyFor(const QString& identity) const;
    void writeBodySlot(SubscriptionBody body, Time storedAt);
    // The server has confirmed the body.
    void touchCachedBody();

    // Where the subscription comes from; none while it is outdated.
    std::optional<QString> source();
    void storeSource(const QString& source);
    void forgetSource() { m_source.clearSubscriptionUrl(); }

private:
    template <class T>
    struct Slot {
        T value;
        Time storedAt;
        std::chrono::milliseconds lifetime;
    };

    template <class T>
    bool isFresh(const Slot<T>& slot) const {
        const Time now = m_clock.now();
        return now >= slot.storedAt && now - slot.storedAt <= slot.lifetime;
    }
    std::chrono::milliseconds newLifetime();
    void letGoOfNodes();

    const SessionGeneration& m_session;
    const AirportConfig& m_airport;
    Clock& m_clock;
    RandomSource& m_random;
    std::uint64_t m_generation = 0;
    QString m_airportId;
    bool m_isOutdated = false;
    std::optional<Slot<QList<ServerNode>>> m_nodes;
    std::optional<Slot<SubscriptionBody>> m_body;
    SubscriptionUrlSlot m_source;
    QList<QList<ServerNode>> m_formerNodes;
    Timer m_releasing;
    const Subscription m_sessionChange;
};

} // namespace vossik

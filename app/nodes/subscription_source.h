// Finds out where the account's subscription comes from: what was used lately, what is stored, or the
// service.
#pragma once

#include "foundation/enumerations.h"
#include "foundation/preferences_store.h"
#include "nodes/guarded_writes.h"
#include "nodes/subscription_cache.h"

namespace vossik {

class SubscriptionSource {
public:
    using ReadSubscription = std::function<Task<Json>(bool isForced)>;

    SubscriptionSource(ReadSubscription readSubscription, SubscriptionCache& cache,
                       PreferencesStore& preferences, LogLine log);

    // An address, a link to a node, or content behind `rawContentPrefix`. Forced, it always asks the service.
    // Fails with a SubscriptionUnavailable, with a cancellation, or as the road to the service does.
    Task<QString> resolveSubscriptionSource(FetchScope scope, bool isForced);
    // The service is asked next time.
    Task<> forget();

private:
    struct Stored {
        QString airportId;
        QString source;
        bool operator==(const Stored&) const = default;
    };

    Task<QString> querySubscriptionSource(FetchScope scope, bool isForced);
    Task<std::optional<QString>> readStored(FetchScope scope);
    Task<> persistSubscriptionSource(FetchScope scope, QString source);
    Task<Stored> readPair();
    Task<> writePair(Stored pair);
    void log(const QString& line) const { m_log(QStringLiteral("[Sub] ") + line); }

    const ReadSubscription m_readSubscription;
    SubscriptionCache& m_cache;
    PreferencesStore& m_preferences;
    const LogLine m_log;
    std::optional<FetchScope> m_asked; // the session that the service was asked for last
    GuardedWrites m_writes;
};

// Whether the answer of "user.sub" says that this account gets no nodes now.
std::optional<SubscriptionAccessReason> unavailableReason(const Json& answer);

} // namespace vossik

// Sweeps once after the client was replaced by another build: what the former one cached may no longer fit.
// What a connection needs stays, since the service may be away: the nodes, the packs of the rules, the
// airport's configuration and the service's gateways. Whoever reads them checks them.
#pragma once

#include "foundation/preferences_store.h"

namespace vossik {

struct CleanupResult {
    QString status; // "clean", "first_launch", "swept" or "swept_with_errors"
    QString currentBuild;
    std::optional<QString> previousBuild = {}; // none at the first launch
    int removed = 0;
    QStringList errors = {}; // "<step>: <error>"
};

class PostUpdateCleanup {
public:
    struct Services {
        PreferencesStore& preferences;
        QString supportFolder;
        QString currentBuildId; // "2.0.0+741@5c06893"
        QString pendingReconnectKey;
        std::function<Task<>()> clearProviderClientCaches;
        std::function<Task<>()> clearSubscriptionCache;
        std::function<Task<>()> clearRoutingRuleCache;
        LogLine log;
    };
    explicit PostUpdateCleanup(Services services);

    // Fails when the preferences cannot be read. A step that fails stops no other, and is not tried again.
    Task<CleanupResult> run();

private:
    Task<CleanupResult> sweep(QString previousBuild);
    Task<int> removeRuntimeKeys();
    bool hasExistingDataFiles() const;
    void log(const QString& line) const { m_services.log(QStringLiteral("[PostUpdateCleanup] ") + line); }

    const Services m_services;
};

} // namespace vossik

// The nodes of the signed-in account's subscription: from the cache while that is fresh, else from the
// service.
#pragma once

#include "foundation/account_bound.h"
#include "nodes/stored_nodes.h"
#include "nodes/subscription_backoff.h"
#include "nodes/subscription_content_reader.h"
#include "nodes/subscription_download.h"
#include "nodes/subscription_failures.h"
#include "nodes/subscription_source.h"

namespace vossik {

class SubscriptionService final : public AccountBound {
public:
    struct Services {
        AccountBoundList& accountBound;
        // The data of "user.sub". One answer may serve several callers, unless a new one is forced.
        std::function<Task<Json>(bool forceRefresh)> readSubscription;
        // Whose session the client holds; none before the client has a key.
        std::function<Task<std::optional<KeyBundle>>()> readKeyBundle;
        HttpClient& http; // for subscriptions at an address of their own
        SecureStorageService& storage;
        PreferencesStore& preferences;
        SessionGeneration& session;
        const AirportConfig& airport;
        Clock& clock;
        RandomSource& random;
        QString supportFolder;
        LogLine log;
        LogLine print; // to the console alone
    };

    explicit SubscriptionService(Services services);

    // Forced, it asks the service whatever is cached. All who ask at the same time share one request. When
    // the network fails or the answer has none, nodes of any age are better than none. Empty when the account
    // has none. Fails with a SubscriptionUnavailable, with a SubscriptionEmpty, with a RequestScopeChanged or
    // SessionGenerationChanged (a cancellation), or with what went wrong on the way.
    Task<QList<ServerNode>> fetchNodes(bool forceRefresh = false);
    // After a refusal or a failure nothing is sent for a while. Ends that, for a fetch that cannot wait.
    void forgetBackoff() { m_backoff.reset(); }

    struct Loaded {
        QList<ServerNode> nodes;
        bool isCached = false; // so that they may have changed meanwhile
    };
    // The cached nodes however old they are; from the service only when there are none. Fails as
    // fetchNodes().
    Task<Loaded> fastLoad();
    // Empty when none are cached that are fresh, or expired ones where those will do. Never fails.
    Task<QList<ServerNode>> getCachedNodes(bool allowExpired = false);

    // Why the last fetch had to do with the nodes of an earlier one, or with none; null when it had not.
    const std::exception_ptr& fetchFailure() const { return m_fetchFailure; }

    // The service names the version of the subscription with each heartbeat. Another one than before makes
    // the cached nodes outdated.
    void notifySubscriptionVersion(const QString& version);
    // Told the version each time it has changed, or while its nodes could not be fetched.
    [[nodiscard]] Subscription observeVersion(std::function<void(const QString&)> observer) {
        return m_versionChanged.listen(std::move(observer));
    }

    struct Clearing {
        bool keepVersion = false;
        bool includeSnapshot = false; // also those for a start without network
    };
    // Ends a running fetch too. Never fails.
    Task<> clearCache(Clearing what);
    Task<> leaveAccount() override { return clearCache({.includeSnapshot = true}); }

private:
    struct Flight {
        FetchScope scope;
        bool forceRefresh;
        Task<QList<ServerNode>> task;
    };

    Task<QList<ServerNode>> runFetch(FetchScope scope, bool forceRefresh);
    Task<QList<ServerNode>> fetchAnew(FetchScope scope, bool forceRefresh);
    Task<QList<ServerNode>> download(FetchScope scope, QString source);
    Task<QList<ServerNode>> accept(FetchScope scope, SubscriptionBody body);
    Task<> storeWaiting();
    Error retryLater(QStringView reason) const;
    Task<QList<ServerNode>> readCachedNodes(bool allowExpired);
    Task<QList<ServerNode>> expiredNodes(FetchScope scope);
    void log(const QString& line) const { m_services.log(QStringLiteral("[Sub] ") + line); }

    const Services m_services;
    SubscriptionCache m_cache;
    StoredNodes m_storedNodes;
    SubscriptionSource m_source;
    SubscriptionDownload m_download;
    SubscriptionBackoff m_backoff;
    Lock m_reading; // of what is cached
    std::optional<Flight> m_flight;
    struct Unstored {
        FetchScope scope;
        QString content;
        QList<ServerNode> nodes;
    };
    std::optional<Unstored> m_unstored; // the latest list, while an earlier one is being written
    bool m_isStoring = false;
    QString m_version;
    std::exception_ptr m_fetchFailure;
    Stream<QString> m_versionChanged;
};

} // namespace vossik

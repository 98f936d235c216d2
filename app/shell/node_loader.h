// Keeps the list of the account's nodes up to date: at first from the cache, then from the service.
#pragma once

#include "account/session_verification.h"
#include "base/async/flow.h"
#include "connection/node_list.h"
#include "foundation/refusals.h"
#include "foundation/settings_service.h"
#include "identity/request_scope.h"
#include "nodes/subscription_service.h"
#include "shell/shell_notices.h"

namespace vossik {

struct LoadNodesResult {
    bool hasNodes = false;
    bool hasFailed = false;
};

class NodeLoader {
public:
    struct Services {
        SessionGeneration& session;
        AirportConfig& airport;
        SettingsService& settings;
        NodeList& nodes;
        ErrorDisplay& errors;
        ShellNotices& notices;
        Clock& clock;
        LogLine log;
        // The next fetch asks the service whatever it has refused before.
        std::function<void()> forgetBackoff;
        // The cached nodes, and those of the service.
        std::function<Task<SubscriptionService::Loaded>()> loadCached;
        std::function<Task<QList<ServerNode>>()> fetch;
        // Why the last fetch gave cached nodes all the same; null when it did not.
        std::function<std::exception_ptr()> fetchFailure;
        // Fails when the service's configuration cannot be had.
        std::function<Task<>()> refreshAirport;
        std::function<Task<>()> reloadAccount;
        // A refresh of all account data that is under way is to run once more.
        std::function<void()> repeatAccountRefresh;
        // Ends a connection that the account may no longer have.
        std::function<Task<TeardownResult>()> revokeAccess;
        // The node used last has another name by now.
        std::function<void()> usedNodeRenamed = [] {};
        // The service no longer knows the session.
        std::function<void(SessionEnd)> sessionEnded;
    };
    explicit NodeLoader(Services services);

    // What the cache has is enough. Does nothing while nodes are being loaded. None of these ever fails.
    Task<LoadNodesResult> loadNodes();
    // From the service, after a load that is under way.
    Task<LoadNodesResult> reloadNodes();
    // For a new account: tries once more when there was nothing.
    Task<> loadFirst();
    // All that the service tells, as the user asks for it; says how it went.
    Task<LoadNodesResult> refreshConfig();

    // Why the account has no access to nodes, if the service has refused it.
    const Notifier<std::optional<SubscriptionAccessReason>>& refusedAccess() const { return m_refusal; }
    // Heard from elsewhere; holds until the next load has ended.
    void noteRefusal(std::optional<SubscriptionAccessReason> reason) { m_refusal.set(reason); }
    // The user has just paid: until the service has noticed, nobody asks him to renew his plan.
    void expectPlan(bool isExpected) { m_isPlanExpected = isExpected; }

private:
    // What went wrong with the last load.
    struct Failure {
        UiText message;
        QString traceId;
    };

    RequestScope scope() const { return {m_services.session, m_services.airport}; }
    Task<LoadNodesResult> begin(std::function<Task<LoadNodesResult>(RequestScope)> load);
    Task<LoadNodesResult> run(RequestScope scope, bool isForced);
    Task<LoadNodesResult> refreshNow(RequestScope scope);
    Task<> refreshBehind();
    void show(QList<ServerNode> nodes);
    Failure describe(const std::exception_ptr& failure, const QString& scenario);
    Task<> handle(std::exception_ptr failure, RequestScope scope);
    Task<> pause(std::chrono::milliseconds time);
    Task<> revokeAccess(SubscriptionAccessReason reason, RequestScope scope);
    bool hasNodes() const;
    void log(const QString& line) const { m_services.log(QStringLiteral("[RootShellNew] ") + line); }

    const Services m_services;
    Notifier<std::optional<SubscriptionAccessReason>> m_refusal;
    Failure m_failure;
    SingleFlight<LoadNodesResult> m_loading;
    std::optional<RequestScope> m_loadingFor;
    std::uint64_t m_loads = 0;
    std::uint64_t m_fetches = 0; // that the user or the service asked for
    int m_runningFetches = 0;
    bool m_isRefreshingBehind = false;
    bool m_isPlanExpected = false;
    Timer m_pause;
};

} // namespace vossik

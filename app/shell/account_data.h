// What the pages show of the account's plan, and when it is read anew.
#pragma once

#include "account/core_api.h"
#include "base/async/flow.h"
#include "connection/coalescing_runner.h"
#include "identity/request_scope.h"
#include "ui/common/usage_summary.h"

namespace vossik {

struct ShownAccount {
    std::optional<SubscriptionSummary> subscription; // none until it was loaded first
    std::map<std::int64_t, QString> planNames;       // by their identifiers

    UserUsageSummary usage() const;
};

class AccountData {
public:
    struct Services {
        SessionGeneration& session;
        AirportConfig& airport;
        Clock& clock;
        LogLine log;
        // These ask the service.
        std::function<Task<SubscriptionSummary>()> fetchSubscription;
        std::function<Task<Json>()> fetchPlans;
        std::function<Task<>()> reloadNodes;
    };
    explicit AccountData(Services services);

    const ShownAccount& shown() const { return m_shown; }
    [[nodiscard]] Subscription observe(std::function<void(const ShownAccount&)> observer) const {
        return m_changes.listen(std::move(observer));
    }
    // Nothing while no plan is known.
    bool isPlanExpired() const;

    // Loads the plan first while none is known. Fails with what keeps it from loading.
    Task<UserUsageSummary> loadUsage();

    // None of these fails. What cannot be loaded stays as it was.

    // Callers side by side share one run.
    Task<> preloadUserData();
    // The plan and the nodes, because they may have changed.
    Task<> refresh() { return m_refresh.request(); }
    // Once more when a refresh is under way.
    void repeatRefresh();
    // When the user comes back to the client; every 45 s at most.
    void refreshOnReturn();
    // Of an account that was left.
    void clear();

private:
    RequestScope scope() const { return {m_services.session, m_services.airport}; }
    Task<> loadNow(RequestScope scope);
    Task<> loadSubscription(RequestScope scope);
    Task<> loadPlans(RequestScope scope);
    Task<> refreshNow();
    void log(const QString& line) const { m_services.log(QStringLiteral("[RootShellNew] ") + line); }

    const Services m_services;
    ShownAccount m_shown;
    Stream<ShownAccount> m_changes;
    std::exception_ptr m_failure; // why there is no subscription
    bool m_arePlansLoaded = false;
    SingleFlight<> m_loading;
    std::optional<RequestScope> m_loadingFor;
    CoalescingRunner m_refresh{[this] { return refreshNow(); }};
    bool m_isRefreshing = false;
    std::optional<std::chrono::nanoseconds> m_returnedAt;
};

} // namespace vossik

// The routing rules that the airport gives to the signed-in account: kept on the disk, asked for anew when
// they are older than an hour, and ready when a connection is made.
#pragma once

#include "base/async/notifier.h"
#include "foundation/account_bound.h"
#include "rule_subscriptions/routing_rules_cache.h"
#include "rule_subscriptions/routing_rules_query.h"

namespace vossik {

// Whose rules they are. The number grows whenever all that was held is dropped.
struct RoutingRulesScope {
    QString airportId;
    std::uint64_t sessionGeneration;
    std::uint64_t number;

    bool operator==(const RoutingRulesScope&) const = default;
};

class RoutingRules final : public AccountBound {
public:
    struct Services {
        AccountBoundList& accountBound;
        ServiceCalls& calls;
        RuleBlobDownloads& downloads;
        GeoCapability& geo;
        const AirportConfig& airport;
        const SessionGeneration& session;
        std::function<Task<std::optional<QString>>()> accessToken; // none when nobody is signed in
        bool isLegacy = false; // the service names addresses for its packs and may leave out their digest
        QString supportFolder;
        Clock& clock;
        LogLine log;
    };
    explicit RoutingRules(Services services);

    // Reads what the disk has, once for each account and airport.
    Task<> ensureLoaded();
    // Gives the newest rules that can be had; never fails. Asks the service when they are older than an hour
    // or `isForced`. Callers side by side share one request.
    Task<std::optional<RoutingRulesPack>> refresh(bool isForced);
    // The service has other rules from now on. An answer that is on its way may lack them, and whoever
    // connects after a failure asks again.
    Task<> renew();
    // For a connection that is about to be made: what there is, and a refresh in the background. Waits 3 s at
    // most, and only for a first refresh that is under way.
    Task<std::optional<RoutingRulesPack>> rulesForConnect();
    std::optional<RoutingRulesPack> currentPack();
    // Told when the service has given other rules than before, which a running connection should get.
    [[nodiscard]] Subscription observe(std::function<void()> observer) {
        return m_changes.listen([observer = std::move(observer)](const auto&) { observer(); });
    }

    // To be called after a connection was made: the core may know its data only now.
    Task<> checkReferences();

    // Another airport is shown; a forced refresh is to follow.
    void resetForAirportChange();
    Task<> leaveAccount() override;

private:
    template <class T>
    struct Running {
        RoutingRulesScope scope;
        Task<T> task;
    };
    using Pack = std::optional<RoutingRulesPack>;

    QString airportId() const;
    RoutingRulesScope currentScope();
    bool isScopeCurrent(const RoutingRulesScope& scope) const;
    void beginScope();
    Task<> load(RoutingRulesScope scope);
    bool isRefreshing(const RoutingRulesScope& scope) const;
    Task<Pack> runRefresh(RoutingRulesScope scope);
    Task<> adopt(RoutingRulesScope scope, RoutingRulesRefreshOutcome outcome);
    void log(const QString& line) const { m_services.log(QStringLiteral("[RoutingRules] ") + line); }

    const Services m_services;
    RoutingRulesCache m_cache;
    RoutingRulesQuery m_query;

    std::optional<RoutingRulesScope> m_scope; // as last seen
    std::optional<KeptRules> m_rules;
    bool m_isLoaded = false;
    std::optional<Running<void>> m_loading;
    std::optional<Running<Pack>> m_refresh;
    Instant m_checkedPack; // when the one was fetched whose references were checked last
    Stream<std::monostate> m_changes;
};

} // namespace vossik

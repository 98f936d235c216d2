// What the tunnel asks for of the other rooms.
#pragma once

#include "nodes/entry_pool.h"
#include "nodes/user_subscription_service.h"
#include "shell/services/account_services.h"
#include "shell/services/rule_services.h"
#include "tunnel/surroundings.h"

namespace vossik {

class ClientServiceHosts final : public ServiceHosts {
public:
    ClientServiceHosts(const ClientPlace& place, ServiceRoad& road)
        : m_place(place)
        , m_road(road) {}

    QStringList builtInUrls() const override { return m_place.serviceAddresses; }
    std::vector<Manager> managers() const override { return {}; }
    Task<QStringList> entryHosts() override;
    QStringList knownEntryHosts() const override { return m_knownEntries; }
    Task<QStringList> resolve(QString host) override;
    Task<QStringList> lookUp(QString host) override;
    Subscription observe(std::function<void(const QString&)> observer) override;

private:
    const ClientPlace& m_place;
    ServiceRoad& m_road;
    QStringList m_knownEntries;
};

class ClientConnectionReports final : public ConnectionReports {
public:
    ClientConnectionReports(ReportServices& reports, EntryPool& entries)
        : m_reports(reports)
        , m_entries(entries) {}

    void coreFailure(QString type, QString message) override;
    void unexpectedStop(QString message, Json details) override;
    void crash(QString type, QString message, QString stack, Json details) override;
    void connectFailure(ConnectFailure failure) override;
    void recoveryEvent(QString event, QString message, Json context) override;
    QString describeStartFailure(std::optional<QString> coreError, QString fallback,
                                 std::optional<Json> runtimeStatus) override;

private:
    ReportServices& m_reports;
    EntryPool& m_entries;
};

class ClientConnectionRules final : public ConnectionRules {
public:
    explicit ClientConnectionRules(RoutingRules& rules)
        : m_rules(rules) {}

    Task<std::optional<RoutingRulesPack>> load() override { return m_rules.rulesForConnect(); }
    Task<QList<UserRuleGroup>> userGroups() override { co_return QList<UserRuleGroup>(); }

private:
    RoutingRules& m_rules;
};

class ClientNodeRoutes final : public NodeRoutes {
public:
    ClientNodeRoutes(TolvV2CoreApi& account, UserSubscriptionService& userSubscriptions, EntryPool& entries)
        : m_account(account)
        , m_userSubscriptions(userSubscriptions)
        , m_entries(entries) {}

    Task<ServerNode> mapToEntry(ServerNode node) override { return m_entries.mapToEntry(std::move(node)); }
    Task<bool> isPoolMember(ServerNode node) override { return m_entries.isMember(std::move(node)); }
    void noteHealthy(const ServerNode& node, const ServerNode& dialled) override {
        m_entries.noteHealthy(node, dialled);
    }
    Task<std::optional<QString>> failBack(ServerNode node) override {
        return m_entries.failBack(std::move(node));
    }
    std::optional<QString> entrySelection() override;
    Task<std::optional<ServerNode>> chainExit(OutboundChainCapabilities capabilities) override;
    std::optional<bool> isChainExitActive() const override;

private:
    TolvV2CoreApi& m_account;
    UserSubscriptionService& m_userSubscriptions;
    EntryPool& m_entries;
};

// The service has no word in whether the core runs.
class ClientServiceKillSwitch final : public ServiceKillSwitch {
public:
    void identify(QString, QString) override {}
    Task<bool> recover() override { co_return true; }
    bool isEngaged() const override { return false; }
    std::optional<QString> reason() const override { return std::nullopt; }
};

} // namespace vossik

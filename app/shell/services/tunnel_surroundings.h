// What the tunnel asks for of the other rooms.
#pragma once

#include "nodes/entry_address.h"
#include "nodes/entry_pool.h"
#include "nodes/user_subscription_service.h"
#include "shell/services/account_services.h"
#include "shell/services/policy_services.h"
#include "tunnel/surroundings.h"

namespace vossik {

// Holds the place and the road by reference, so both must outlive it. The built-in addresses are
// read from the place anew at each call, and the known entry hosts come from a member, so neither
// needs a task to wait for.
class ClientServiceHosts final : public ServiceHosts {
public:
    ClientServiceHosts(const ClientPlace& place, ServiceRoad& road);

    QStringList builtInUrls() const override { return m_place.serviceAddresses; }
    std::vector<Manager> managers() const override;
    Task<QStringList> entryHosts() override;
    QStringList knownEntryHosts() const override { return m_knownEntries; }
    Task<QStringList> resolve(QString host) override;
    Task<QStringList> lookUp(QString host) override;
    Subscription observe(std::function<void(const QString&)> observer) override {
        return m_changes.listen(std::move(observer));
    }

private:
    const ClientPlace& m_place;
    ServiceRoad& m_road;
    QStringList m_knownEntries;
    Stream<QString> m_changes;
    // Declared last, so these end before the stream and the list above are destroyed.
    std::vector<Subscription> m_sources;
};

// Both services are held by reference and must live as long as this object.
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

// A failure of ensureReady reaches the caller through its task; nothing is caught here.
class ClientConnectionRules final : public ConnectionRules {
public:
    explicit ClientConnectionRules(RuleServices& rules)
        : m_rules(rules) {}

    // Before a connection is made. Fails when there must be none.
    Task<> ensureReady() { return m_rules.subscriptions.ensureReadyForConnect(); }
    Task<std::optional<RoutingRulesPack>> load() override;
    Task<QList<UserRuleGroup>> userGroups() override;

private:
    RuleServices& m_rules;
};

// A node can be dialled at another address than the one it is listed with. rewriteForConnect gives
// the node to dial, and the pool then hears of both forms through noteHealthy.
class ClientNodeRoutes final : public NodeRoutes {
public:
    ClientNodeRoutes(TolvV2CoreApi& account, UserSubscriptionService& userSubscriptions, EntryPool& entries)
        : m_account(account)
        , m_userSubscriptions(userSubscriptions)
        , m_entries(entries) {}

    // The node is taken by value and moved on, since the task may still run when the caller's own
    // node is gone.
    Task<ServerNode> rewriteForConnect(ServerNode node) override {
        return m_entries.rewriteForConnect(std::move(node));
    }
    Task<bool> isEntryPoolMapped(ServerNode node) override {
        return m_entries.isEntryPoolMapped(std::move(node));
    }
    // The order matters: first the node as it is listed, then the one that was dialled. Both have
    // the same type, so the compiler does not notice a swap.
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

// Passes on to two parts of the policies: the runtime, which keeps the state and the identity, and
// the fetcher, which replays.
class ClientServiceKillSwitch final : public ServiceKillSwitch {
public:
    explicit ClientServiceKillSwitch(PolicyServices& policies)
        : m_policies(policies) {}

    // The account is the one that was named when it signed in.
    void identify(const ServerNode& node, QString airportId) override {
        // Airport and node go in with one update, so the node is not set beside the airport of an
        // earlier call. The node is named by what listedEndpointOf gives for it.
        m_policies.runtime.updateClientIdentity({.airportId = airportId, .nodeId = listedEndpointOf(node)});
    }
    // The pointer itself is the hold. The caller keeps it for as long as disconnects are to be
    // suppressed; copies share it, and there is nothing to read through it.
    std::shared_ptr<const void> holdBack() override { return m_policies.runtime.suppressDisconnect(); }
    // This one goes to the fetcher and not to the runtime as its neighbours do, and its answer is
    // passed on unchanged.
    Task<bool> recover() override { return m_policies.fetcher.replayConfirmed(); }
    bool isEngaged() const override { return m_policies.runtime.isKillSwitchEngaged(); }
    std::optional<QString> reason() const override;

private:
    PolicyServices& m_policies;
};

} // namespace vossik

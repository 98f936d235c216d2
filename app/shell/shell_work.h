// What goes on behind the pages of somebody who is signed in: nodes and account data are loaded, and the
// connection ends when the service takes the access away.
#pragma once

#include "account/entitlement_watch.h"
#include "shell/account_data.h"
#include "shell/auth_gate.h"
#include "shell/client_services.h"
#include "shell/connection_actions.h"
#include "shell/node_loader.h"
#include "ui/common/navigation.h"
#include "ui/common/traffic_speed_text.h"

namespace vossik {

class ShellWork {
public:
    ShellWork(ClientServices& services, AuthGate& gate);

    // When the pages open, and when they close.
    void open();
    void close();
    // After a time without the service.
    void catchUp();
    // Loads what depends on the account's plan.
    Task<> refreshAccess();
    // All that the service tells, as the user asks for it.
    Task<> refreshNodes();

    ShellNotices notices;
    Stream<ShellSubPage> pageWanted; // opened by the pages that are there
    NodeLoader nodeLoader;
    AccountData account;
    ConnectionActions actions;
    Notifier<ConnectionState> connection;
    Notifier<LiveSpeeds> speeds; // of the nodes

private:
    class Connecting final : public NodeConnection {
    public:
        explicit Connecting(ClientServices& services)
            : m_services(services) {}
        Task<> connectNode(ServerNode node) override;
        std::optional<ServerNode> connectedNode() const override;
        bool isBusy() const override;
        Task<std::optional<Json>> takePendingReconnect(std::function<bool()> isWelcome) override;

    private:
        ClientServices& m_services;
    };

    // The occasion is for the log.
    Task<> loadFirst(RequestScope scope, QStringView occasion);
    Task<> preloadPages();
    void enterAirport();
    Task<> refreshRules(QStringView occasion);
    Task<SubscriptionSummary> fetchSubscription();
    Task<> refreshAirport();
    Task<> reloadNodes();
    void reviewRefusal(const LoadNodesResult& result);
    Task<TeardownResult> revokeAccess();
    void leaveSession(SessionEnd end);
    Task<> refreshAfterPurchase();

    ClientServices& m_services;
    AuthGate& m_gate;
    Connecting m_connecting;
    EntitlementWatch m_entitlement;
    QString m_airportId;
    std::vector<Subscription> m_changes; // while the pages are open
    std::vector<Subscription> m_watches;
    SingleFlight<> m_purchaseRefresh;
};

} // namespace vossik

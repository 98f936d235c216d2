// What goes on behind the pages of somebody who is signed in: nodes and account data are loaded, and the
// connection ends when the service takes the access away.
#pragma once

#include "account/entitlement_watch.h"
#include "shell/account_data.h"
#include "shell/auth_gate.h"
#include "shell/connection_actions.h"
#include "shell/connection_services.h"
#include "shell/node_loader.h"

namespace vossik {

class ShellWork {
public:
    ShellWork(ConnectionServices& services, AuthGate& gate);

    // When the pages open, and when they close.
    void open();
    void close();

    ShellNotices notices;
    NodeLoader nodeLoader;
    AccountData account;
    ConnectionActions actions;

private:
    class Connecting final : public NodeConnection {
    public:
        explicit Connecting(ConnectionServices& services)
            : m_services(services) {}
        Task<> connectTo(ServerNode node) override;
        std::optional<ServerNode> connectedNode() const override;
        bool isBusy() const override;
        Task<std::optional<Json>> takePendingReconnect(std::function<bool()> isWelcome) override;

    private:
        ConnectionServices& m_services;
    };

    Task<> loadFirst(RequestScope scope);
    void enterAirport();
    Task<SubscriptionSummary> fetchSubscription();
    Task<> refreshAirport();
    Task<TeardownResult> revokeAccess();
    void leaveSession();

    ConnectionServices& m_services;
    ClientServices& m_client;
    AuthGate& m_gate;
    Connecting m_connecting;
    EntitlementWatch m_entitlement;
    QString m_airportId;
    std::vector<Subscription> m_changes; // while the pages are open
    Subscription m_accountReady;
};

} // namespace vossik

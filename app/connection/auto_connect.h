// Connects to the node used last as soon as the user is signed in, if he wants that and does nothing himself.
#pragma once

#include "tunnel/tunnel.h"

namespace vossik {

// Fetches the nodes once more when the service changes the list while it comes.
Task<QList<ServerNode>> fetchForConnect(std::function<Task<QList<ServerNode>>()> fetch, ConnectWish wish);

class AutoConnect {
public:
    struct Services {
        Clock& clock;
        SettingsService& settings;
        ConnectWishes& wishes;
        Tunnel& tunnel;
        ConnectionSessions& sessions;
        std::function<Task<QList<ServerNode>>()> fetchNodes;
        std::function<Task<bool>()> isPausedByService; // asks the service before it says yes
        std::function<bool()> isOnline;
        LogLine print; // to the console alone
    };
    explicit AutoConnect(Services services);

    // When an account was accepted: runStartupAutoConnect() may connect once, unless cancelTicket() comes
    // first.
    void issueTicket() { m_isAllowed = true; }
    // When that account may connect, which its verification can delay. Never fails.
    Task<> runStartupAutoConnect();
    // When the account is dropped, and when the user himself connects or disconnects, maybe before it is
    // verified.
    void cancelTicket() { m_isAllowed = false; }

private:
    Task<bool> awaitNetwork(ConnectWish wish, std::chrono::seconds limit);
    Task<QString> tryLastNode(ConnectionSessionPtr session, ConnectWish wish);
    Task<QString> connectLastNode(ConnectionSessionPtr session, ConnectWish wish);

    const Services m_services;
    bool m_isAllowed = false;
};

} // namespace vossik

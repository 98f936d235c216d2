// Shows what the auth gate has found: the start, an issue, the sign-in screen or the client's own pages.
#pragma once

#include "shell/auth_gate.h"
#include "ui/common/root_app.h"

namespace vossik {

class ClientWindow {
public:
    // Each makes a new screen.
    struct Screens {
        std::function<QWidget*()> signIn;
        std::function<QWidget*()> shell;
    };

    ClientWindow(RootApp& root, ClientServices& services, AuthGate& gate, Screens screens);

private:
    void show(const AuthGateState& state);
    void tell(const SessionEnd& end);

    RootApp& m_root;
    ClientServices& m_services;
    AuthGate& m_gate;
    const Screens m_screens;
    bool m_isShellShown = false;
    Subscription m_gateChange;
    Subscription m_logoutFailure;
    Subscription m_sessionEnd;
};

} // namespace vossik

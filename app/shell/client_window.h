// Shows what the auth gate has found: the start, an issue, the sign-in screen or the client's own pages.
#pragma once

#include "shell/auth_gate.h"
#include "ui/common/root_app.h"

namespace vossik {

class ClientWindow {
public:
    // Each makes a new screen.
    struct Screens {
        // The remark stands above the form; it may be empty.
        std::function<QWidget*(const UiText& remark)> signIn;
        // Has a title bar of its own where there is room for it.
        std::function<QWidget*()> shell;
        // For all screens that have none.
        std::function<void()> showTitle;
    };

    ClientWindow(RootApp& root, ClientServices& services, AuthGate& gate, Screens screens);

private:
    void show(const AuthGateState& state);
    void tell(const SessionEnd& end);
    UiText whyLeft() const;
    QWidget* makeLeavingScreen() const;

    RootApp& m_root;
    ClientServices& m_services;
    AuthGate& m_gate;
    const Screens m_screens;
    bool m_isShellShown = false;
    UiText m_whyLeft; // the last account, until somebody signs in
    Subscription m_gateChange;
    Subscription m_logoutFailure;
    Subscription m_sessionEnd;
};

} // namespace vossik

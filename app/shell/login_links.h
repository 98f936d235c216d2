// Links that the operating system hands to the client: one signs this computer in, the other lets another
// computer sign in to this account. They come from outside, so the user is asked first.
#pragma once

#include "account/quick_login_link.h"
#include "engine/plugins/deep_links.h"
#include "shell/auth_gate.h"

namespace vossik {

class LoginLinks {
public:
    LoginLinks(ClientServices& services, AuthGate& gate, QWidget& window);

    // The link that the client was started with, and then each that comes.
    void listen(DeepLinks& links);

    TaskScope& taskScope() { return m_scope; }

private:
    void take(const QString& link);
    ScopedTask handleQuickLoginLink(QString link);
    ScopedTask loginWithQrToken(QuickLoginLink parsed, QString link);
    ScopedTask confirmDesktopLoginFromLink(QuickLoginLink parsed, QString link);
    // Whose session it is. Somebody may sign in or out while a question stands.
    struct Session {
        std::uint64_t generation;
        QString account;
        bool operator==(const Session&) const = default;
    };
    Session session() const;
    bool hasChanged(const Session& before);
    void tellChange();
    void tell(const char16_t* chinese, const char16_t* english);

    ClientServices& m_services;
    AuthGate& m_gate;
    QWidget& m_window;
    QString m_pendingLink; // came while nobody could tell who is signed in
    QString m_lastHandledLink;
    bool m_isLinkConfirmInProgress = false;
    Subscription m_links;
    Subscription m_gateChange;
    TaskScope m_scope;
};

} // namespace vossik

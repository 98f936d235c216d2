#include "shell/client_window.h"

#include "shell/client_services.h"
#include "ui/common/busy_overlay.h"
#include "ui/common/error_display.h"
#include "ui/common/feedback_toast.h"
#include "ui/home/startup_issue_screen.h"

#include <QPainter>

namespace vossik {

// The last page as it was, while its account is being left.
class LeavingScreen : public QWidget {
public:
    explicit LeavingScreen(QPixmap page)
        : m_page(std::move(page)) {
        auto* busy = new BusyOverlay(this);
        busy->setText({u"正在退出登录…", u"Signing out…"});
        busy->setBusy(true);
    }

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.fillRect(rect(), appPaletteOf(this).canvas);
        painter.drawPixmap(0, 0, m_page);
    }

private:
    const QPixmap m_page;
};

ClientWindow::ClientWindow(RootApp& root, ClientServices& services, AuthGate& gate, Screens screens)
    : m_root(root)
    , m_services(services)
    , m_gate(gate)
    , m_screens(std::move(screens))
    , m_gateChange(gate.observe([this](const AuthGateState& state) { show(state); }))
    , m_logoutFailure(gate.logoutFailed.listen([this](const AuthGate::LogoutFailure& failure) {
        showFailure(&m_root, failure.error, u"logout", failure.message);
    }))
    , m_sessionEnd(gate.sessionEnded.listen([this](const SessionEnd& end) { tell(end); })) {
    show(gate.state());
}

void ClientWindow::tell(const SessionEnd& end) {
    if (!end.isDeviceRefused())
        return showAppSnackBar(&m_root, &AppLocalizations::loginSessionExpired, SnackBarKind::error);
    showAppSnackBar(
        &m_root,
        [reason = end.message.trimmed()](const AppLocalizations& strings) {
            const QString text = strings.loggedInElsewhere();
            return reason.isEmpty() ? text : text + QStringLiteral(" (") + reason + u')';
        },
        SnackBarKind::warning);
}

void ClientWindow::show(const AuthGateState& state) {
    const bool wasShellShown = std::exchange(m_isShellShown, state.screen == AuthGate::Screen::shell);
    switch (state.screen) {
    case AuthGate::Screen::checking:
        if (wasShellShown)
            m_root.setScreen(new LeavingScreen(m_root.grab()));
        else
            m_root.setScreen(new BootBrandScreen(m_services.branding, m_services.fetchImage));
        break;
    case AuthGate::Screen::issue:
        m_root.setScreen(new StartupIssueScreen(
            {.areChecksRunning = state.isSlow, .isServerUnreachable = state.isServerUnreachable},
            state.isRetryable ? [this] { m_gate.retryCheck(); } : std::function<void()>()));
        break;
    case AuthGate::Screen::signIn:
        m_root.setScreen(m_screens.signIn());
        break;
    case AuthGate::Screen::shell:
        m_root.setScreen(m_screens.shell());
        break;
    }
}

} // namespace vossik

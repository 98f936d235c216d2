#include "shell/client_window.h"

#include "engine/plugins/window_manager.h"
#include "shell/client_services.h"
#include "ui/common/busy_overlay.h"
#include "ui/common/error_display.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/title_bar.h"
#include "ui/home/startup_issue_screen.h"

#include <QPainter>
#include <QVBoxLayout>

namespace vossik {

// The last page as it was, while its account is being left. Where the page had the window's buttons, these go
// on working in their place.
class LeavingScreen : public QWidget {
public:
    LeavingScreen(QPixmap page, QWidget* title, int titleHeight, Clock& clock)
        : m_page(std::move(page)) {
        auto* busy = new BusyOverlay(this);
        busy->setText({u"正在退出登录…", u"Signing out…"});
        busy->setBusy(true);
        m_patience = clock.after(std::chrono::seconds(3), [busy] {
            busy->setText({u"正在退出登录…服务没有应答，可能需要半分钟",
                           u"Signing out… The service does not answer. This can take half a minute."});
        });
        if (!title)
            return;
        title->setFixedHeight(titleHeight);
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins({});
        column->addWidget(title);
        column->addStretch();
        title->raise();
    }

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.fillRect(rect(), appPaletteOf(this).canvas);
        painter.drawPixmap(0, 0, m_page);
    }

private:
    const QPixmap m_page;
    Timer m_patience;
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

static UiText reasonOf(const SessionEnd& end) {
    if (!end.isDeviceRefused())
        return &AppLocalizations::loginSessionExpired;
    return [reason = end.message.trimmed()](const AppLocalizations& strings) {
        const QString text = strings.loggedInElsewhere();
        return reason.isEmpty() ? text : text + QStringLiteral(" (") + reason + u')';
    };
}

static const QString lastSessionEnd = QStringLiteral("session_end"); // its code and text

void ClientWindow::tell(const SessionEnd& end) {
    m_whyLeft = reasonOf(end);
    m_services.storage.preferences
        .write(lastSessionEnd, Json::array({QString::number(end.code), end.message}))
        .detach();
    showAppSnackBar(&m_root, m_whyLeft, end.isDeviceRefused() ? SnackBarKind::warning : SnackBarKind::error);
    if (m_services.plugins.windowManager.lifecycleState.value() == LifecycleState::Hidden)
        m_services.showDesktopNotification(m_services.branding.displayName(), m_whyLeft).detach();
}

// Also of a former run, which may not have been able to store it.
UiText ClientWindow::whyLeft() const {
    const QStringList end =
        m_services.storage.preferences.readStringList(lastSessionEnd).value_or(QStringList());
    return m_whyLeft.isEmpty() && end.size() == 2 ? reasonOf({.code = end[0].toLongLong(), .message = end[1]})
                                                  : m_whyLeft;
}

QWidget* ClientWindow::makeLeavingScreen() const {
    const QWidget& window = *m_root.window();
    const int titleBottom = titleBarBottom(window);
    const bool isTitleInPage = m_root.mapTo(&window, QPoint()).y() < titleBottom;
    return new LeavingScreen(m_root.grab(), isTitleInPage ? makeTitleBar(window) : nullptr,
                             titleBottom - window.contentsRect().top(), m_services.clock);
}

void ClientWindow::show(const AuthGateState& state) {
    const bool wasShellShown = std::exchange(m_isShellShown, state.screen == AuthGate::Screen::shell);
    const bool isLeaving = wasShellShown && state.screen == AuthGate::Screen::checking;
    if (!m_isShellShown && !isLeaving)
        m_screens.showTitle();
    switch (state.screen) {
    case AuthGate::Screen::checking:
        if (isLeaving)
            m_root.setScreen(makeLeavingScreen());
        else
            m_root.setScreen(new BootBrandScreen(m_services.branding, m_services.fetchImage));
        break;
    case AuthGate::Screen::issue:
        m_root.setScreen(new StartupIssueScreen(
            {.areChecksRunning = state.isSlow, .isServerUnreachable = state.isServerUnreachable},
            state.isRetryable ? [this] { m_gate.retryCheck(); } : std::function<void()>()));
        break;
    case AuthGate::Screen::signIn:
        m_root.setScreen(m_screens.signIn(whyLeft()));
        break;
    case AuthGate::Screen::shell:
        if (!m_gate.isRejected()) {
            m_whyLeft = {};
            m_services.storage.preferences.remove(lastSessionEnd).detach();
        }
        m_root.setScreen(m_screens.shell());
        break;
    }
}

} // namespace vossik

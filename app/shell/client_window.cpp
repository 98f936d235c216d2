#include "shell/client_window.h"

#include "shell/client_services.h"
#include "ui/common/state_panel.h"

namespace vossik {

ClientWindow::ClientWindow(RootApp& root, ClientServices& services, AuthGate& gate, Screens screens)
    : m_root(root)
    , m_services(services)
    , m_gate(gate)
    , m_screens(std::move(screens))
    , m_gateChange(gate.observe([this](const AuthGateState& state) { show(state); })) {
    show(gate.state());
}

void ClientWindow::show(const AuthGateState& state) {
    switch (state.screen) {
    case AuthGate::Screen::checking:
        m_root.setScreen(new BootBrandScreen(m_services.branding, m_services.fetchImage));
        break;
    case AuthGate::Screen::issue: {
        auto* panel = StatePanel::failed(
            state.isSlow                ? UiText(u"环境检测仍在进行", u"Environment checks are still running")
            : state.isServerUnreachable ? UiText(u"无法连接到服务器", u"Couldn't reach the server")
                                        : UiText(u"启动环境检测失败", u"Environment checks failed"),
            &AppLocalizations::retry, QStringLiteral("startup_issue_retry"));
        QObject::connect(panel, &StatePanel::actionRequested, panel, [this] { m_gate.retryCheck(); });
        m_root.setScreen(panel);
        break;
    }
    case AuthGate::Screen::signIn:
        m_root.setScreen(m_screens.signIn());
        break;
    case AuthGate::Screen::shell:
        m_root.setScreen(m_screens.shell());
        break;
    }
}

} // namespace vossik

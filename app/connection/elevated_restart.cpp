// How a connection in TUN mode comes to an administrator.
#include "connection/connection_controller.h"
#include "tunnel/startup_recovery.h"

namespace vossik {

Task<> ConnectionController::offerElevation(ServerNode node, QString traceId) {
    if (!m_display.view)
        co_return;
    const UiText message(
        u"TUN 模式需要安装虚拟网卡驱动,Windows 要求管理员权限。点击\"以管理员身份重启\"将弹出系统 UAC "
        u"提示;若选择取消,可在设置中切换为系统代理模式。",
        u"TUN mode installs a virtual network adapter and needs admin privileges on Windows. Choose "
        u"\"Restart "
        u"as Admin\" to trigger the system UAC prompt, or cancel and switch to System Proxy mode in "
        u"Settings.");
    if (!co_await m_display.view->askToConfirm({.title = {u"需要管理员权限", u"Administrator required"},
                                                .message = withTraceIdLine(message, traceId),
                                                .confirmLabel = {u"以管理员身份重启", u"Restart as Admin"},
                                                .cancelLabel = &AppLocalizations::cancel}))
        co_return;
    co_await rememberForRestart(node);
    const ElevatedRestartOutcome result = co_await m_around.tunPreflight.restartElevated(m_around.quit);
    if (result == ElevatedRestartOutcome::spawned)
        co_return;
    co_await m_around.preferences.remove(pendingTunReconnectKey());
    const UiText outcome =
        result == ElevatedRestartOutcome::cancelled
            ? UiText(u"UAC 提权已取消;TUN 未启动", u"Elevation cancelled; TUN not started")
            : UiText(u"无法触发管理员重启,请右键以管理员身份运行,或改用系统代理模式",
                     u"Failed to trigger admin restart — right-click and \"Run as administrator\", or use "
                     u"System Proxy mode");
    if (shown().status == ShellConnectionState::error)
        m_display.showFailure({.message = outcome, .traceId = traceId});
    else
        m_display.notify(ConnectionView::Notice::error, withTraceIdLine(outcome, traceId));
}

// The new instance connects to it, if that starts within five minutes.
Task<> ConnectionController::rememberForRestart(ServerNode node) {
    const auto now =
        std::chrono::duration_cast<std::chrono::milliseconds>(m_around.clock.now().time_since_epoch());
    const Json record = {{"name", node.name()},
                         {"protocol", node.type()},
                         {"address", node.server()},
                         {"port", node.port()},
                         {"tunnelMode", storedText(m_around.settings.current().tunnelMode)},
                         {"routeMode", name(m_around.routeMode.current())},
                         {"airportId", m_around.airport.effectiveAirportId()},
                         {"createdAt", now.count()}};
    co_await m_around.preferences.write(pendingTunReconnectKey(), jsonText(record));
}

} // namespace vossik

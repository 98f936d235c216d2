#include "tunnel/traffic_hold.h"

#include "base/error.h"

namespace vossik {

TrafficHold::TrafficHold(Clock& clock, ConnectionControl& control, CoreRuntime& core,
                         SettingsService& settings, SystemProxyControl& proxy, LogLine log)
    : m_clock(clock)
    , m_control(control)
    , m_core(core)
    , m_settings(settings)
    , m_proxy(proxy)
    , m_log(std::move(log)) {}

Task<> TrafficHold::begin(TunnelMode mode, QString line) {
    // Who has chosen proxy-only sets his programs himself, and who has disconnected meanwhile wants his
    // network.
    if (mode == TunnelMode::proxyOnly || m_control.state().isHoldingTraffic ||
        m_control.state().isDisconnecting)
        co_return;
    m_control.set(&ConnectionState::isHoldingTraffic, true);
    m_log(QStringLiteral("[NativeCore] ") + line);
    m_look.cancel(); // of a former hold
    co_await closeDirectWay(true);
    // Another program may open the direct way again.
    if (m_control.state().isHoldingTraffic)
        m_look = m_clock.every(std::chrono::seconds(30), [this] {
            if (!m_control.state().isHoldingTraffic)
                m_look.cancel();
            else if (!m_control.state().isConnecting) // the core is about to take the ports
                m_looking.run([this] { return closeDirectWay(true); }).detach(); // one that hangs is enough
        });
}

void TrafficHold::guardPorts() {
    if (m_control.state().isHoldingTraffic)
        closeDirectWay(false).detach();
}

// A TUN leaves the way past it open when it goes, and others may have changed a proxy that was ours. What
// else there is cannot be held.
Task<> TrafficHold::closeDirectWay(bool isNew) {
    QString failure;
    try {
        const int port = closedPort();
        bool isOurs = port == m_control.proxyPort;
        if (isOurs && isNew) { // where that cannot be read, it is set anew
            const Task<SystemProxyState> look = m_proxy.observe();
            isOurs = !co_await look.failure() && co_await look == SystemProxyState::healthy;
        }
        if (isOurs || !m_control.state().isHoldingTraffic)
            co_return;
        m_control.proxyPort = port; // also when only a part succeeds
        co_await m_proxy.enable({.http = port, .socks = m_control.state().socksPort});
        co_return;
    } catch (const ProxyPartlySet& rest) {
        m_log(QStringLiteral("[NativeCore] Traffic is held, but for some dial-up or VPN entries: ") +
              rest.text());
        co_return;
    } catch (const std::exception&) {
        failure = errorText(std::current_exception());
    }
    m_log(QStringLiteral("[NativeCore] Traffic could not be held: ") + failure);
    // Nobody may believe that traffic is blocked. Where it was, the next look tries it again.
    if (!m_look.isActive())
        m_control.releaseHold(QStringLiteral("the system's proxy was not set"), m_log);
}

// That of the system's proxy, unless another program has it. While the core runs, it is the core's.
int TrafficHold::closedPort() {
    const ConnectionState& state = m_control.state();
    const int port = m_control.proxyPort.value_or(state.httpPort);
    if (m_core.reportsRunning() || m_core.isStarting())
        return port;
    // Programs that the user has set himself use them too.
    m_control.closedPorts.close(state.httpPort);
    if (m_settings.current().enableSocksProxy)
        m_control.closedPorts.close(state.socksPort);
    return m_control.closedPorts.close(port) ? port : m_control.closedPorts.closeAny();
}

} // namespace vossik

#include "tunnel/traffic_hold.h"

#include "base/error.h"

namespace vossik {

TrafficHold::TrafficHold(ConnectionControl& control, SystemProxyControl& proxy, LogLine log)
    : m_control(control)
    , m_proxy(proxy)
    , m_log(std::move(log)) {}

Task<> TrafficHold::begin(TunnelMode mode, QString line) {
    // Who has disconnected meanwhile wants his network.
    if (m_control.state().isHoldingTraffic || m_control.state().isDisconnecting)
        co_return;
    m_control.set(&ConnectionState::isHoldingTraffic, true);
    m_log(QStringLiteral("[NativeCore] ") + line);
    // Who has chosen proxy-only sets the programs himself.
    if (mode != TunnelMode::proxyOnly)
        co_await closeDirectWay();
}

// A TUN leaves the way past it open when it goes, and others may have changed a proxy that was ours. What
// else there is cannot be held.
Task<> TrafficHold::closeDirectWay() {
    QString failure;
    try {
        const bool isOurs =
            m_control.isSystemProxySet && co_await m_proxy.observe() == SystemProxyState::healthy;
        if (isOurs || !m_control.state().isHoldingTraffic)
            co_return;
        m_control.isSystemProxySet = true; // also when only a part succeeds
        co_await m_proxy.enable({.http = m_control.state().httpPort, .socks = m_control.state().socksPort});
        co_return;
    } catch (const std::exception&) {
        failure = errorText(std::current_exception());
    }
    // Nobody may believe that traffic is blocked. The next attempt tries it again.
    m_log(QStringLiteral("[NativeCore] Traffic could not be held: ") + failure);
    m_control.releaseHold(QStringLiteral("the system's proxy was not set"), m_log);
}

} // namespace vossik

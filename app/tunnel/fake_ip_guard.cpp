#include "tunnel/fake_ip_guard.h"

#include <QRegularExpression>

namespace vossik {

FakeIpGuard::FakeIpGuard(const TunnelSurroundings& around, ConnectionControl& control,
                         std::function<void()> disconnect)
    : m_around(around)
    , m_control(control)
    , m_disconnect(std::move(disconnect)) {}

std::optional<QString> FakeIpGuard::reservedAddressIn(const QString& line) {
    if (!line.contains(QStringLiteral("Answered fake DNS query")))
        return std::nullopt;
    static const QRegularExpression pattern(QStringLiteral(R"(\bfake_ip=([0-9]{1,3}(?:\.[0-9]{1,3}){3})\b)"));
    const QString address = pattern.match(line).captured(1);
    const bool isReserved =
        address == QStringLiteral("198.18.0.1") || address == QStringLiteral("198.18.0.2");
    return isReserved ? std::optional(address) : std::nullopt;
}

void FakeIpGuard::onCoreLogLine(const QString& line) {
    const ConnectionState state = m_control.state();
    if (m_isTripped || !state.isRunning || !state.isTunActive)
        return;
    const std::optional<QString> address = reservedAddressIn(line);
    if (!address)
        return;
    m_isTripped = true;
    const QString text =
        QStringLiteral("TUN fake-IP allocator assigned reserved address %1; disconnected to prevent a "
                       "routing loop.")
            .arg(*address);
    m_control.set(&ConnectionState::lastErrorMessage, text);
    m_around.log(QStringLiteral("[NativeCore] %1 line=\"%2\"").arg(text, line));
    m_around.reports.crash(QStringLiteral("tun_fake_ip_gateway_collision"), text, line,
                           {{"reserved_fake_ip", *address},
                            {"platform", "windows"},
                            {"route_mode", name(state.routeMode)},
                            {"tunnel_mode", storedText(state.activeTunnelMode)}});
    m_disconnect();
}

} // namespace vossik

#include "tunnel/memory_watchdog.h"

#include "base/text.h"

namespace vossik {

namespace {

constexpr std::int64_t noteworthy = 1LL << 30;
constexpr std::int64_t hardLimit = 3LL << 30;

} // namespace

QString mebibytes(std::int64_t bytes) {
    return fixedDecimals(double(bytes) / (1 << 20), 1);
}

MemoryWatchdog::MemoryWatchdog(const TunnelSurroundings& around, ConnectionControl& control,
                               std::function<void()> disconnect)
    : m_around(around)
    , m_control(control)
    , m_disconnect(std::move(disconnect)) {}

void MemoryWatchdog::start() {
    m_strikes = 0;
    m_timer = m_around.clock.every(std::chrono::seconds(15), [this] { sample(); });
    sample();
}

void MemoryWatchdog::sample() {
    const ConnectionState& state = m_control.state();
    if (!state.isRunning || !state.isTunActive || !state.activeNode)
        return;
    const std::optional<std::int64_t> bytes = m_around.readMemory();
    if (!bytes)
        return;
    if (*bytes >= noteworthy)
        m_around.log(QStringLiteral("[NativeCore] TUN memory watchdog: rss=%1MB platform=windows protocol=%2")
                         .arg(mebibytes(*bytes), state.activeNode->type()));
    m_strikes = *bytes >= hardLimit ? m_strikes + 1 : 0;
    if (m_strikes == 2)
        trip(*bytes);
}

void MemoryWatchdog::trip(std::int64_t bytes) {
    stop();
    const ConnectionState state = m_control.state();
    const QString text =
        QStringLiteral("TUN memory usage exceeded %1MB; disconnected to protect the system from an "
                       "out-of-memory condition.")
            .arg(mebibytes(bytes));
    m_control.set(&ConnectionState::lastErrorMessage, text);
    m_around.reports.crash(QStringLiteral("tun_memory_hard_limit"), text, {},
                           {{"rss_bytes", bytes},
                            {"rss_mb", mebibytes(bytes)},
                            {"hard_limit_bytes", hardLimit},
                            {"platform", "windows"},
                            {"route_mode", name(state.routeMode)},
                            {"tunnel_mode", storedText(state.activeTunnelMode)},
                            {"protocol", state.activeNode->type()}});
    m_around.log(QStringLiteral("[NativeCore] ") + text);
    m_disconnect();
}

} // namespace vossik

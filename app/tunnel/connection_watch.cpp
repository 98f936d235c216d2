#include "tunnel/connection_watch.h"

#include "base/local_listener.h"
#include "tunnel/fast_tun_swap.h"

namespace vossik {

using std::chrono::milliseconds;
using std::chrono::seconds;

ConnectionWatch::ConnectionWatch(Services services)
    : m_services(std::move(services)) {}

void ConnectionWatch::start() {
    stop();
    m_timer = m_services.around.clock.every(seconds(30), [this] {
        if (!checkUnexpectedStop())
            return;
        m_services.liveness.tick();
        checkListener().detach();
    });
    // It holds a thread for good, so only who needs it starts it.
    if (m_services.control.state().isTunActive && m_services.around.core.functions().hasTunHealthWait &&
        !std::exchange(m_followsFaults, true))
        followFaults().detach();
    requestImmediateCheck();
}

void ConnectionWatch::stop() {
    m_timer.cancel();
    m_soon.cancel();
    m_services.liveness.reset(); // what it still asks means nothing any more
}

void ConnectionWatch::requestImmediateCheck() {
    if (!m_timer.isActive() || m_soon.isActive())
        return;
    m_soon = m_services.around.clock.after(milliseconds(0), [this] {
        m_soon.cancel();
        if (m_services.control.lock.isHeld() || m_services.recovery.isActive())
            m_soon = m_services.around.clock.after(milliseconds(250), [this] {
                m_soon.cancel();
                requestImmediateCheck();
            });
        else if (checkUnexpectedStop())
            m_services.liveness.askFirst();
    });
}

bool ConnectionWatch::checkUnexpectedStop() {
    const ConnectionState& state = m_services.control.state();
    if (!m_timer.isActive() || !state.isRunning || m_services.control.lock.isHeld() ||
        m_services.recovery.isActive())
        return false;
    const LogLine& log = m_services.around.log;
    if (!m_services.core.reportsRunning()) {
        log(QStringLiteral("[NativeCore] Core engine stopped unexpectedly"));
        m_services.recovery.recoverCore(QStringLiteral("vlk_state_stopped"), std::nullopt);
        return false;
    }
    const std::optional<QString> failure = state.isTunActive ? tunFailure() : std::nullopt;
    if (failure) {
        log(QStringLiteral("[NativeCore] TUN data plane failed: ") + *failure);
        m_services.recovery.recoverCore(QStringLiteral("tun_data_plane_failed"), failure);
    }
    return !failure;
}

// A core that takes no connections any more does not tell. Programs go through a TUN without it.
Task<> ConnectionWatch::checkListener() {
    const ConnectionState& state = m_services.control.state();
    const auto connection = state.connectedSince;
    for (int tries = 0; tries < 3; ++tries)
        if (state.isTunActive || co_await takesConnections(m_services.around.clock, state.httpPort))
            co_return;
    if (state.connectedSince != connection || !checkUnexpectedStop())
        co_return;
    m_services.around.log(QStringLiteral("[NativeCore] Core takes no connections any more"));
    m_services.recovery.recoverCore(QStringLiteral("vlk_state_stopped"), std::nullopt);
}

std::optional<QString> ConnectionWatch::tunFailure() const {
    try {
        return tunFailureText(m_services.around.core.queryRuntimeStatus());
    } catch (const std::exception&) {
        m_services.around.log(QStringLiteral("[NativeCore] TUN runtime status unavailable: ") +
                              errorText(std::current_exception()));
        return std::nullopt;
    }
}

// Once; without it the look every 30 seconds remains.
Task<> ConnectionWatch::followFaults() {
    try {
        co_await m_services.around.waitForTunFaults(
            m_services.around.core.libraryPath(), m_faults.get_token(), [this] { requestImmediateCheck(); });
    } catch (const std::exception&) {
        m_services.around.log(
            QStringLiteral("[NativeCore] TUN notifications unavailable; polling retained: ") +
            errorText(std::current_exception()));
    }
}

} // namespace vossik

#include "tunnel/start_admission.h"

namespace vossik {

namespace {

enum Lifecycle { idle, starting, running, stopping };

} // namespace

StartAdmission::StartAdmission(ConnectionControl& control, CoreRuntime& core, ConnectionCleanup& cleanup,
                               LogLine log)
    : m_control(control)
    , m_core(core)
    , m_cleanup(cleanup)
    , m_log(std::move(log)) {}

StartAdmission::Finding StartAdmission::look(std::optional<int> lifecycle) const {
    const bool isRunning = m_control.state().isRunning;
    const bool isPending = m_cleanup.isPending();
    if (!lifecycle) {
        const bool runsUnseen = !isPending && !isRunning && m_core.reportsRunning();
        return {.isClear = !isPending && !runsUnseen, .needsCleanup = runsUnseen};
    }
    const int expected = isRunning ? running : idle;
    return {.isClear = !isPending && *lifecycle == expected,
            .needsCleanup = *lifecycle == starting || *lifecycle == stopping || *lifecycle != expected};
}

Task<bool> StartAdmission::admit(TunnelMode requestedMode) {
    const std::optional<int> lifecycle = m_core.lifecycleState();
    if (lifecycle && (*lifecycle < idle || *lifecycle > stopping)) {
        m_control.set(
            &ConnectionState::lastErrorMessage,
            QStringLiteral("The tunnel runtime reported an invalid lifecycle state. Restart the app "
                           "before connecting again."));
        log(QStringLiteral("invalid lifecycle=%1; remaining fail-closed").arg(*lifecycle));
        co_return false;
    }
    const Finding finding = look(lifecycle);
    if (finding.isClear)
        co_return true;

    const bool isTun =
        requestedMode == TunnelMode::tun || m_control.state().activeTunnelMode == TunnelMode::tun;
    if (finding.needsCleanup)
        m_cleanup.startCleanup().ignoreFailure();
    log(QStringLiteral("previous native cleanup is still pending; joining the retained operation before "
                       "starting a new Core"));
    const bool isDone = co_await m_cleanup.join(std::chrono::seconds(isTun ? 30 : 15));
    const std::optional<int> after = m_core.lifecycleState();
    if (isDone && after.value_or(idle) == idle && !m_cleanup.isPending())
        co_return true;

    // The reason is known, or no page loads before the user has set his proxy right.
    if (!m_control.state().isCleanupStuck &&
        (!m_control.proxyPort || m_control.state().lastErrorMessage != proxyNotRestoredText()))
        m_control.set(
            &ConnectionState::lastErrorMessage,
            QStringLiteral("Previous tunnel session is still shutting down. Please wait a few seconds and "
                           "try again."));
    log(QStringLiteral("fail-closed while prior cleanup is pending (lifecycle=%1)")
            .arg(after ? QString::number(*after) : QStringLiteral("legacy/unknown")));
    co_return false;
}

} // namespace vossik

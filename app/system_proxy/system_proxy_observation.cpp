#include "system_proxy/system_proxy_observation.h"

#include "base/async/flow.h"

namespace vossik {

using namespace std::chrono_literals;

SystemProxyObservation::SystemProxyObservation(Clock& clock, Check check, std::function<bool()> shouldObserve,
                                               LogLine log)
    : m_clock(clock)
    , m_check(std::move(check))
    , m_shouldObserve(std::move(shouldObserve))
    , m_log(std::move(log)) {}

void SystemProxyObservation::start(std::optional<QString> knownDegradation) {
    stop();
    m_degradation.set(std::move(knownDegradation));
    m_timer = m_clock.every(30s, [this] { tick(); });
}

void SystemProxyObservation::stop() {
    ++m_generation;
    m_timer.cancel();
    m_failuresInARow = 0;
    m_degradation.set(std::nullopt);
}

void SystemProxyObservation::tick() {
    if (!m_shouldObserve())
        return;
    if (!m_isChecking)
        check(m_generation).detach();
    else if (m_isLate)
        reportUnknownOnce();
}

Task<> SystemProxyObservation::check(int generation) {
    m_isChecking = true;
    m_unknownReportedIn.reset();
    const Task<SystemProxyState> result = m_check();
    const auto isWanted = [this, generation] { return m_generation == generation && m_shouldObserve(); };
    if (!co_await LimitedAwaiter(m_clock, result, 15s)) {
        m_isLate = true;
        if (isWanted())
            reportUnknownOnce();
        co_await result.end();
        result.ignoreFailure();
        m_isChecking = m_isLate = false;
        co_return;
    }
    m_isChecking = false;
    SystemProxyState state = SystemProxyState::unknown;
    try {
        state = co_await result;
    } catch (const std::exception&) {
        // Then the answer is unknown.
    }
    if (!isWanted())
        co_return;
    m_failuresInARow = state == SystemProxyState::healthy ? 0 : m_failuresInARow + 1;
    if (m_failuresInARow != 1)
        report(state);
}

void SystemProxyObservation::reportUnknownOnce() {
    if (m_unknownReportedIn != m_generation)
        report(SystemProxyState::unknown);
    m_unknownReportedIn = m_generation;
}

void SystemProxyObservation::report(SystemProxyState state) {
    const bool isDegraded = state != SystemProxyState::healthy;
    const QString text = QStringLiteral("system proxy observation=") + name(state);
    if (isDegraded != m_degradation.value().has_value())
        m_log(QStringLiteral("[OrmicCore] %1; Core and existing connections retained").arg(text));
    m_degradation.set(isDegraded ? std::optional(text) : std::nullopt);
}

} // namespace vossik

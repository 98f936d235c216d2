#include "foundation/startup_trace.h"

namespace vossik {

StartupTrace::StartupTrace(Clock& clock, Breadcrumbs& breadcrumbs, LogLine log, LogLine print)
    : m_clock(clock)
    , m_breadcrumbs(breadcrumbs)
    , m_log(std::move(log))
    , m_print(std::move(print)) {}

void StartupTrace::begin(std::function<void()> late) {
    if (m_watchdog.isActive() || m_isComplete)
        return;
    markStartupStage(QStringLiteral("startup.begin"));
    m_watchdog = m_clock.after(std::chrono::seconds(25), std::move(late));
}

void StartupTrace::complete(const QString& stage) {
    if (std::exchange(m_isComplete, true))
        return;
    m_watchdog.cancel();
    markStartupStage(stage);
}

std::chrono::milliseconds StartupTrace::elapsed() const {
    return std::chrono::floor<std::chrono::milliseconds>(m_start ? m_clock.steady() - *m_start
                                                                 : std::chrono::nanoseconds());
}

void StartupTrace::markStartupStage(const QString& stage, const QString& detail) {
    if (!m_start)
        m_start = m_clock.steady();
    m_currentStage = stage;
    QString line = QStringLiteral("%1 ms | ").arg(elapsed().count(), 5, 10, QLatin1Char('0')) + stage;
    if (!detail.isEmpty())
        line += QStringLiteral(" | ") + detail;
    if (m_lines.size() >= 120)
        m_lines.pop_front();
    m_lines.push_back(line);
    m_breadcrumbs.state(QStringLiteral("startup:") + stage);
    m_print(QStringLiteral("[Startup] ") + line);
    m_log(QStringLiteral("[Startup] ") + line);
}

} // namespace vossik

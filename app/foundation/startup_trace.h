// Tells how long each stage of the start took.
#pragma once

#include "base/log_line.h"
#include "foundation/breadcrumbs.h"

namespace vossik {

class StartupTrace {
public:
    StartupTrace(Clock& clock, Breadcrumbs& breadcrumbs, LogLine log, LogLine print);

    // Begins the start, once. `late` is called when it is not complete 25 s later.
    void begin(std::function<void()> late);
    // The start is over; later calls do nothing.
    void complete(const QString& stage);
    bool isComplete() const { return m_isComplete; }

    // Notes the time since the first stage.
    void markStartupStage(const QString& stage, const QString& detail = {});

    std::chrono::milliseconds elapsed() const;
    const QString& currentStage() const { return m_currentStage; }
    // "00042 ms | stage | detail", the last 120, oldest first.
    const std::deque<QString>& lines() const { return m_lines; }

private:
    Clock& m_clock;
    Breadcrumbs& m_breadcrumbs;
    const LogLine m_log;
    const LogLine m_print;
    std::optional<std::chrono::nanoseconds> m_start;
    QString m_currentStage = QStringLiteral("boot");
    std::deque<QString> m_lines;
    bool m_isComplete = false;
    Timer m_watchdog;
};

} // namespace vossik

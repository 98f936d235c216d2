// Tells the service of a start that went wrong.
#pragma once

#include "foundation/crash_reporter.h"
#include "foundation/startup_trace.h"

#include <QSet>

namespace vossik {

class StartupReports {
public:
    StartupReports(StartupTrace& trace, CrashReporter& reporter, Clock& clock)
        : m_trace(trace)
        , m_reporter(reporter)
        , m_clock(clock) {}

    // Never fails, and holds its caller up for 2 s at most.
    Task<> recordStartupIssue(QString code, QString message, std::exception_ptr failure = {});

private:
    Task<> record(QString code, QString message, std::exception_ptr failure);
    QString stages() const;

    StartupTrace& m_trace;
    CrashReporter& m_reporter;
    Clock& m_clock;
    QSet<QString> m_reported; // of those that are told once
};

} // namespace vossik

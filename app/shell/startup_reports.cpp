/*
 * Turns trouble at startup into a line in the trace and a crash record. Callers wait a limited
 * time, while the recording does the redaction, the cutting and, on the legacy road, the sending.
 */
#include "shell/startup_reports.h"

#include "base/async/flow.h"
#include "base/error.h"
#include "foundation/redaction.h"

namespace vossik {

// Counted in UTF-16 units, for the message and for the list of stages alike.
static constexpr qsizetype longestText = 2048;

Task<> StartupReports::reportStartupIssue(QString code, QString message, std::exception_ptr failure) {
    const Task<> recording = recordStartupIssue(std::move(code), std::move(message), std::move(failure));
    // A failure to record must not become a failure of the startup.
    recording.ignoreFailure();
    co_await LimitedAwaiter(m_services.clock, recording, std::chrono::seconds(2));
}

Task<> StartupReports::recordStartupIssue(QString code, QString message, std::exception_ptr failure) {
    if (code == u"startup_timeout" || code == u"startup_security_init_failure") {
        if (m_reported.contains(code))
            co_return;
        // Noted before the first co_await, so a second call with this code is turned away even
        // while the first is recording.
        m_reported += code;
    }
    const QString error = failure ? redactSensitiveText(failure) : QString();
    m_services.storage.trace.markStartupStage(QStringLiteral("startup.report"),
                                              failure ? code + QStringLiteral(" | ") + error : code);
    if (failure)
        message += QStringLiteral(" | error=") + error;
    // Cut after the error is appended: 3000 units become 2048 plus the 14 of the marker.
    if (message.size() > longestText)
        message = message.first(longestText) + QStringLiteral("...[truncated]");
    const std::int64_t elapsed = m_services.storage.trace.elapsed().count();
    co_await m_services.reports.crashes.recordCrash(
        code, message, {},
        {{"current_stage", m_services.storage.trace.currentStage()},
         {"elapsed_ms", elapsed},
         {"report_elapsed_ms", elapsed},
         {"startup_completed", m_services.storage.trace.isComplete()},
         {"stages", stages()}});
    if (m_services.road.isLegacy)
        co_return co_await m_services.reports.sendCrashReports();
    // It goes out with the other reports, once the client has a key for the service.
    m_services.storage.trace.markStartupStage(QStringLiteral("startup.report.upload_suppressed"),
                                              QStringLiteral("non_legacy_transport"));
}

QString StartupReports::stages() const {
    QString text;
    for (const QString& line : m_services.storage.trace.lines()) {
        // The 1 is the line break. After 2000 units a line of 47 still fits; one of 48 ends the
        // list, so the earliest stages are kept.
        if (text.size() + line.size() + 1 > longestText)
            break;
        text += line + u'\n';
    }
    return text;
}

} // namespace vossik

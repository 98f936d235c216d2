/*
 * Gives the error display what it needs to know of the road, and takes its reports back. Questions
 * about gateways and failovers are answered from the road at the moment of asking, so no copy can
 * grow old. Reports go two ways: a line into the journal at once, an event into the outbox service
 * without waiting. Crash reports have a path of their own, uploaded first and cleaned up after.
 */
#include "shell/services/report_services.h"

#include "api/api_error_texts.h"
#include "base/text.h"

namespace vossik {

QList<ErrorSources::EntryLabel> ClientErrorSources::entryLabels() const {
    QList<EntryLabel> labels;
    for (const auto& [host, alias] : middlewareHostAliases(m_road.gateways()))
        labels += {host, alias};
    return labels;
}

std::optional<FailoverSummary> ClientErrorSources::lastFailover() const {
    return m_road.encryptedHttp.lastFailoverSummary();
}

std::optional<QString> ClientErrorSources::traceIdOf(const std::exception_ptr& error) const {
    // An error without a trace id gives an empty text, which becomes none.
    return unlessEmpty(errorTraceId(error));
}

QString ClientErrorSources::userFacingApiMessage(const std::exception_ptr& error,
                                                 const std::optional<FailoverSummary>& attempts,
                                                 bool withErrorPrefix, const QString& rawText,
                                                 const QString& shownDetail) const {
    return userFacingApiErrorText(error, attempts, withErrorPrefix, rawText, shownDetail, m_road.gateways());
}

void ClientErrorSources::appendErrorJournalLine(const QString& tag, const QString& text) {
    m_journal(tag, text);
}

void ClientErrorSources::reportErrorEvent(const QString& traceId, const QString& context,
                                          const QString& errorType, const QString& message) {
    // Detached, because the caller is no coroutine and cannot wait for the report.
    m_events
        .reportOperationalError(
            {.context = context, .type = errorType, .message = message, .traceId = traceId, .details = {}})
        .detach();
}

Task<> ReportServices::sendCrashReports() {
    // First, or a client that was not started for a week would lose them.
    co_await crashes.uploadPendingReports();
    co_await crashes.cleanUpOldCrashFiles();
}

} // namespace vossik

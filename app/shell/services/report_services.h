// What the service learns of failures, and what the user is told of them.
#pragma once

#include "diagnostics/debug_access.h"
#include "foundation/crash_reporter.h"
#include "foundation/event_report_service.h"
#include "shell/services/service_road.h"
#include "ui/common/error_display.h"

namespace vossik {

// Stands between the error display and the services, so that the display knows only the
// ErrorSources interface. Road and events are held by reference and have to outlive it; the
// journal function is its own.
class ClientErrorSources final : public ErrorSources {
public:
    ClientErrorSources(const ServiceRoad& road, JournalLine journal, EventReportService& events)
        : m_road(road)
        , m_journal(std::move(journal))
        , m_events(events) {}

    QList<EntryLabel> entryLabels() const override;
    std::optional<FailoverSummary> lastFailover() const override;
    std::optional<QString> traceIdOf(const std::exception_ptr& error) const override;
    QString userFacingApiMessage(const std::exception_ptr& error,
                                 const std::optional<FailoverSummary>& attempts, bool withErrorPrefix,
                                 const QString& rawText, const QString& shownDetail) const override;
    void appendErrorJournalLine(const QString& tag, const QString& text) override;
    void reportErrorEvent(const QString& traceId, const QString& context, const QString& errorType,
                          const QString& message) override;

private:
    const ServiceRoad& m_road;
    const JournalLine m_journal;
    EventReportService& m_events;
};

// Gathers the ways in which failures leave the client: crash reports, operational events and the
// texts shown to the user. The order of the members matters, as each is built from those above it:
// sender serves both crashes and events, events serves errorSources, and errorSources serves
// errorDisplay.
struct ReportServices {
private:
    const ClientPlace& m_place;
    StorageServices& m_storage;
    ServiceRoad& m_road;

public:
    ReportServices(const ClientPlace& place, StorageServices& storage, ServiceRoad& road,
                   ReportContext& context)
        : m_place(place)
        , m_storage(storage)
        , m_road(road)
        , context(context) {}

    // Those that lie on the disk, unless the user does not want that. Old ones go either way.
    Task<> sendCrashReports();

    // Belongs to the caller, who has to keep it alive. In the constructor the parameter of the
    // same name hides it, so context(context) binds the member to the parameter. It stands above
    // crashes and events, which are both given it.
    ReportContext& context;
    TelemetrySender sender{m_road.api, m_road.isLegacy};
    CrashDumpEncryptor crashDumps{m_storage.secureStorage, m_storage.random, m_storage.log};
    // isAllowed is a function, so the user's choice is read when it matters and not once at the
    // start. Both folders lie in the support folder, one for the reports and one for the core.
    CrashReporter crashes{{.clock = m_storage.clock,
                           .sender = sender,
                           .context = context,
                           .encryptor = crashDumps,
                           .breadcrumbs = m_storage.breadcrumbs,
                           .log = m_storage.log,
                           .isAllowed = [this] { return isAllowed(); },
                           .operatingSystemVersion = QSysInfo::prettyProductName(),
                           .reportFolder = m_place.supportFolder + QStringLiteral("/crash_logs"),
                           .coreFolder = m_place.supportFolder + QStringLiteral("/vlk_crash")}};
    // Lies in the log folder, unlike the crash reports, and is given the journal's key.
    OperationalErrorOutbox errorOutbox{m_storage.clock, m_storage.random, m_storage.journalKey,
                                       m_place.logFolder, m_storage.print};
    EventReportService events{{.clock = m_storage.clock,
                               .random = m_storage.random,
                               .sender = sender,
                               .outbox = errorOutbox,
                               .context = context,
                               .log = m_storage.log}};
    // Through events, an error that the display reports takes the same way as the other
    // operational errors.
    ClientErrorSources errorSources{m_road, m_storage.journal, events};
    ErrorDisplay errorDisplay{errorSources, m_storage.clock, m_storage.random};

    // Writes to debugLog, not to the log that the other members here are given.
    DebugAccess debugAccess{{.calls = m_road.api,
                             .log = m_storage.debugLog,
                             .session = m_road.session,
                             .airport = m_road.airport,
                             .clock = m_storage.clock,
                             .isLegacy = m_road.isLegacy}};

private:
    // A user who has never chosen counts as willing: unset gives true, and only a stored false
    // forbids it.
    bool isAllowed() const { return m_storage.settings.current().crashReport.value_or(true); }
};

} // namespace vossik

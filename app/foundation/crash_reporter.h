// Keeps crashes of the client and of the native core as files, and sends them to the service.
#pragma once

#include "foundation/breadcrumbs.h"
#include "foundation/crash_dump_encryptor.h"
#include "foundation/report_context.h"
#include "foundation/telemetry_sender.h"

#include <map>

namespace vossik {

// No call fails: what goes wrong is logged, and what was not sent is tried again at the next start.
class CrashReporter {
public:
    struct Services {
        Clock& clock;
        TelemetrySender& sender;
        ReportContext& context;
        CrashDumpEncryptor& encryptor;
        const Breadcrumbs& breadcrumbs;
        LogLine log;
        std::function<bool()> isAllowed; // by the user
        QString operatingSystemVersion;
        QString reportFolder;
        QString coreFolder; // where the native core leaves its crash files
    };
    explicit CrashReporter(Services services);

    // True when there is a report now, be it of the same crash a moment ago.
    Task<bool> recordCrash(QString type, std::optional<QString> message, QString stackTrace = {},
                           Json extra = Json::object());
    Task<> recordCoreFailure(QString failureType, QString message, std::optional<QString> lastError = {});
    Task<> recordUnexpectedCoreStop(QString message, Json extra = Json::object());

    // For each start. Nothing is sent unless the user allows it.
    Task<> uploadPendingReports();
    Task<> processNativeCrashDumps();
    Task<> cleanUpOldCrashFiles();

private:
    Task<bool> write(QString type, std::optional<QString> message, QString stackTrace, Json extra);
    bool isRepeated(const QString& crash);
    Json record(const QString& type, const QString& stackTrace, const std::optional<QString>& message,
                std::chrono::system_clock::time_point time) const;
    QString breadcrumbs() const;
    Task<> uploadFile(QString path);
    Task<> uploadDump(QString path);
    Task<bool> uploadReport(Json report);
    void log(const QString& line) const { m_services.log(QStringLiteral("[CrashReport] ") + line); }

    const Services m_services;
    int m_counter = 0;
    std::map<QString, std::chrono::nanoseconds> m_recorded; // when each crash was last recorded
};

} // namespace vossik

/*
 * Stores crashes as JSON files and sends them later, deleting a file only after its upload worked.
 * A client crash passes the repeat check, is completed with context and written to the report
 * folder, from where uploadPendingReports picks it up. Dumps of the native core take another path:
 * they are encrypted in their own folder, then decrypted in memory and sent without a report file.
 * Both paths build their report with record and send it through uploadReport. Failures are caught
 * per file, so that one bad file does not hold up the others.
 */
#include "foundation/crash_reporter.h"

#include "base/async/flow.h"
#include "base/async/worker.h"
#include "base/files.h"
#include "base/text.h"
#include "foundation/crash_extra_data.h"
#include "foundation/product_settings.h"
#include "foundation/redaction.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <algorithm>

namespace vossik {

using namespace std::chrono_literals;

namespace {

constexpr qsizetype longestTrace = 4096;
constexpr qsizetype longestText = 2048;
// Measured on the steady clock, so a change of the system time neither shortens nor stretches it.
constexpr auto repeatWindow = 60s;

const QStringList reportFiles = {QStringLiteral("*.json")};
const QString panicPrefix = QStringLiteral("rust-panic-");

QStringList coreFiles(const char* ending) {
    return {panicPrefix + u'*' + QLatin1StringView(ending),
            QStringLiteral("signal-crash-*") + QLatin1StringView(ending)};
}

QStringList pathsIn(const QString& folder, const QStringList& patterns) {
    QStringList paths;
    // Sorted by name. write relies on this to find the oldest report, whose name starts with its
    // time.
    for (const QFileInfo& file : QDir(folder).entryInfoList(patterns, QDir::Files, QDir::Name))
        paths += file.filePath();
    return paths;
}

QString textIn(const Json& report, const char* name, QStringView fallback = {}) {
    return textOf(member(report, name)).value_or(fallback.toString());
}

// Translates a stored report into the names the service takes: "platform" becomes "os_type", for
// example. Product values fill in only where the report has none, so a report written before an
// update keeps the version that crashed.
Json payloadOf(const Json& report) {
    const QString message = textIn(report, "error_message");
    const auto valueOf = [&report](const char* name) {
        const Json* const value = member(report, name);
        return value ? *value : Json();
    };
    Json payload = {{"crash_id", valueOf("crash_id")}};
    payload["app_version"] = textIn(report, "app_version", product::version);
    payload["build_number"] = textIn(report, "build_number", product::buildNumber);
    payload["build_commit"] = textIn(report, "build_commit", product::buildCommit);
    payload["core_hash"] = textIn(report, "core_hash", product::coreHash);
    payload["os_type"] = textIn(report, "platform", u"windows");
    payload["os_version"] = textIn(report, "os_version");
    payload["tunnel_connected"] = valueOf("tunnel_connected");
    payload["crash_type"] = textIn(report, "crash_type", u"unknown");
    if (!message.isEmpty()) {
        // From "boom\nat x" the crash message is "boom", while "error_message" and "logs" get both
        // lines.
        payload["crash_message"] = cutUnits(trimmed(message.section(u'\n', 0, 0)), longestText);
        payload["error_message"] = message;
    }
    payload["stack_trace"] = textIn(report, "stack_trace");
    payload["logs"] = message;
    payload["breadcrumbs"] = textIn(report, "breadcrumbs");
    // The additional data may stand under either name.
    const Json* const extra = firstMember(report, {"extra", "extra_data"});
    payload["extra_data"] = extra ? *extra : Json();
    payload["timestamp"] = valueOf("timestamp");
    return payload;
}

} // namespace

CrashReporter::CrashReporter(Services services)
    : m_services(std::move(services)) {}

// --- Recording ---

Task<bool> CrashReporter::recordCrash(QString type, std::optional<QString> message, QString stackTrace,
                                      Json extra) {
    // Only the type and the first 80 units of the message tell crashes apart; the stack trace and
    // the additional data do not count.
    const QString crash = type + u'|' + cutUnits(trimmed(message.value_or(QString())), 80);
    // The crash is remembered before it is written, so the same crash arriving while write is
    // suspended does not make a second file.
    if (isRepeated(crash)) {
        log(QStringLiteral("Deduped repeat crash within window: ") + type);
        co_return true;
    }
    try {
        co_return co_await write(std::move(type), std::move(message), std::move(stackTrace),
                                 std::move(extra));
    } catch (const std::exception&) {
        log(QStringLiteral("Failed to record crash: ") + errorText(std::current_exception()));
    }
    m_recorded.erase(crash); // or a repeat would count as recorded
    co_return false;
}

// Remembers the crash too.
bool CrashReporter::isRepeated(const QString& crash) {
    constexpr std::size_t mostCrashes = 64;
    const auto now = m_services.clock.steady();
    // A repeat does not renew the time. A crash that comes every 20 seconds is therefore recorded
    // at 0, 60 and 120 seconds, not just once.
    const auto isOld = [now](const auto& recorded) { return now - recorded.second >= repeatWindow; };
    if (const auto known = m_recorded.find(crash); known != m_recorded.end() && !isOld(*known))
        return true;
    m_recorded[crash] = now;
    // Entries past the window are cleared only once there are more than 64. If that is not enough,
    // those recorded longest ago go first; a forgotten crash would simply be recorded again.
    if (m_recorded.size() > mostCrashes)
        std::erase_if(m_recorded, isOld);
    while (m_recorded.size() > mostCrashes)
        m_recorded.erase(
            std::ranges::min_element(m_recorded, {}, [](const auto& recorded) { return recorded.second; }));
    return false;
}

Task<bool> CrashReporter::write(QString type, std::optional<QString> message, QString stackTrace,
                                Json extra) {
    constexpr qsizetype mostOldReports = 9;
    const QStringList reports = pathsIn(m_services.reportFolder, reportFiles);
    // Makes room for one: with ten reports present the first goes, nine stay and the new one makes
    // ten again.
    if (reports.size() > mostOldReports)
        QFile::remove(reports.first());

    // Taken before the wait below, so that the timestamp is that of the crash and not up to half a
    // second later.
    Json report = record(type, stackTrace, message, m_services.clock.now());
    try {
        // A crash report must not hang on the tunnel. After 500 ms or a failure the field stays
        // out, and payloadOf sends null for it.
        if (const auto isConnected =
                co_await waitAtMost(m_services.clock, m_services.context.isTunnelConnected(), 500ms))
            report["tunnel_connected"] = *isConnected;
    } catch (const std::exception&) {
        log(QStringLiteral("Failed to check tunnel status: ") + errorText(std::current_exception()));
    }
    if (const QString steps = breadcrumbs(); !steps.isEmpty())
        report["breadcrumbs"] = steps;
    // Needs a name of its own: items() only refers to the object, and a temporary could be gone
    // before the loop runs. Values the caller passed win over those of the connection.
    const Json connection = m_services.context.connection();
    for (const auto& [name, value] : connection.items())
        if (!extra.contains(name))
            extra[name] = value;
    // Comes after the merge, so the connection's values are cut and redacted as well.
    if (!extra.empty())
        report["extra"] = sanitizedCrashData(extra);

    const auto now = std::chrono::floor<std::chrono::milliseconds>(m_services.clock.now().time_since_epoch());
    // The counter keeps two reports of the same millisecond apart. The id is also the file name,
    // from which uploadFile can restore it.
    const QString id = QStringLiteral("crash_%1_%2").arg(now.count()).arg(m_counter++);
    report["crash_id"] = id;
    const QString path = m_services.reportFolder + u'/' + id + QStringLiteral(".json");
    // The report is turned into bytes before the worker starts, so the worker shares nothing with
    // this coroutine.
    co_await onWorker([path, content = jsonBytes(report)] { writeFileDurably(path, content); });
    log(QStringLiteral("Crash recorded: %1 -> %2").arg(type, path));
    co_return true;
}

// The common part of a stored report and of a core dump's report. Trace and message are cut first
// and redacted afterwards; a missing message is written as null.
Json CrashReporter::record(const QString& type, const QString& stackTrace,
                           const std::optional<QString>& message,
                           std::chrono::system_clock::time_point time) const {
    Json report = {{"crash_type", type}};
    report["stack_trace"] = redactCrashText(truncated(stackTrace, longestTrace));
    report["error_message"] = message ? Json(redactCrashText(truncated(*message, longestText))) : Json();
    report["app_version"] = product::version.toString();
    report["build_number"] = product::buildNumber.toString();
    report["build_commit"] = product::buildCommit.toString();
    report["core_hash"] = product::coreHash.toString();
    report["platform"] = "windows";
    report["os_version"] = m_services.operatingSystemVersion;
    report["device_id"] = m_services.context.deviceId().value_or(QString());
    report["timestamp"] = unixSeconds(time);
    return report;
}

// The last steps first, as many as fit.
QString CrashReporter::breadcrumbs() const {
    QString text;
    const auto& steps = m_services.breadcrumbs.entries();
    for (auto step = steps.rbegin(); step != steps.rend(); ++step) {
        const QString line = QStringLiteral("%1 [%2] %3\n")
                                 .arg(utcDateTime(step->time).toString(QStringLiteral("HH:mm:ss")),
                                      step->category, step->message);
        // The first step that does not fit ends the list, even if an older one is shorter: at 2000
        // units a line of 60 would make 2060, above 2048.
        if (text.size() + line.size() > longestText)
            break;
        text += line;
    }
    return redactCrashText(text);
}

Task<> CrashReporter::recordCoreFailure(QString failureType, QString message,
                                        std::optional<QString> lastError) {
    // Only logged: this kind of failure makes no report.
    if (failureType == u"health_check_failed") {
        m_services.log(QStringLiteral("[NativeCore] Not recording health_check_failed as crash: ") + message);
        co_return;
    }
    // All these failures share one crash type, so the kind of failure is told only here.
    Json extra = {{"failure_type", failureType}};
    extra["socks_port"] = m_services.context.socksPort();
    extra["http_port"] = m_services.context.httpPort();
    extra["engine"] = "rust_ffi";
    if (lastError && !lastError->isEmpty())
        extra["last_error"] = truncated(*lastError, 1024);
    co_await recordCrash(QStringLiteral("rust_core_failure"), message, {}, std::move(extra));
}

Task<> CrashReporter::recordUnexpectedCoreStop(QString message, Json extra) {
    // A repeat counts as recorded too, so it also starts an upload of whatever is still waiting.
    if (co_await recordCrash(QStringLiteral("core_unexpected_stop"), std::move(message), {},
                             std::move(extra)))
        co_await uploadPendingReports();
}

// --- Sending ---

Task<> CrashReporter::uploadPendingReports() {
    // Without permission the reports stay in the folder; recording does not ask for it.
    if (!m_services.isAllowed())
        co_return;
    const QStringList reports = pathsIn(m_services.reportFolder, reportFiles);
    if (reports.isEmpty()) {
        log(QStringLiteral("No pending reports"));
        co_return;
    }
    log(QStringLiteral("Found %1 pending reports").arg(reports.size()));
    for (const QString& path : reports) {
        try {
            co_await uploadFile(path);
        } catch (const std::exception&) {
            log(QStringLiteral("Failed to upload report %1: %2")
                    .arg(path, errorText(std::current_exception())));
        }
    }
}

Task<> CrashReporter::uploadFile(QString path) {
    Json report = parseJsonOrThrow(co_await onWorker([path] { return readFile(path); }));
    if (!report.is_object())
        throw FormatError(QStringLiteral("the report is no object"));
    // Gives a report without an id the name of its file: "crash_5_0.json" becomes "crash_5_0".
    if (!firstMember(report, {"crash_id"}))
        report["crash_id"] = QFileInfo(path).completeBaseName();
    if (!firstMember(report, {"os_version"}))
        report["os_version"] = m_services.operatingSystemVersion;
    // The file goes only after the upload. If it cannot be removed, the next run sends it again
    // under the same id.
    if (co_await uploadReport(std::move(report)) && QFile::remove(path))
        log(QStringLiteral("Report uploaded and deleted: ") + path);
}

Task<bool> CrashReporter::uploadReport(Json report) {
    log(QStringLiteral("Uploading via v2 query"));
    try {
        Json payload = payloadOf(report);
        // Comes from the context at the time of sending; payloadOf does not copy the one stored in
        // the report.
        payload["device_id"] = m_services.context.deviceId().value_or(QString());
        co_await m_services.sender.sendCrashReport(std::move(payload));
        co_return true;
    } catch (const std::exception&) {
        log(QStringLiteral("Upload failed: ") + errorText(std::current_exception()));
    }
    co_return false;
}

Task<> CrashReporter::processNativeCrashDumps() {
    // Runs before the permission is asked, so plain dumps are encrypted even when nothing may be
    // sent. What is encrypted here is already in the list of ".enc" files below.
    for (const QString& path : pathsIn(m_services.coreFolder, coreFiles(".txt")))
        co_await m_services.encryptor.encryptDump(path);
    if (!m_services.isAllowed())
        co_return;
    const QStringList dumps = pathsIn(m_services.coreFolder, coreFiles(".enc"));
    if (dumps.isEmpty()) {
        log(QStringLiteral("No pending Rust crash dumps"));
        co_return;
    }
    log(QStringLiteral("Found %1 encrypted Rust crash dump(s)").arg(dumps.size()));
    for (const QString& path : dumps) {
        try {
            co_await uploadDump(path);
        } catch (const std::exception&) {
            log(QStringLiteral("Failed to process Rust crash %1: %2")
                    .arg(path, errorText(std::current_exception())));
        }
    }
}

Task<> CrashReporter::uploadDump(QString path) {
    const std::optional<QString> text = co_await m_services.encryptor.decryptDump(path);
    // None means that the file can never be opened, so keeping it would only repeat the failure. A
    // read error arrives as an exception instead and leaves the file for the next run.
    if (!text) {
        log(QStringLiteral("Dropping undecryptable dump: ") + path);
        QFile::remove(path);
        co_return;
    }
    const QFileInfo file(path);
    const QString type = file.fileName().startsWith(panicPrefix) ? QStringLiteral("native_rust_panic")
                                                                 : QStringLiteral("native_signal");
    // The decrypted text becomes the stack trace and stays in memory; until the upload works, the
    // encrypted file is the only stored copy.
    Json report = record(type, *text, QStringLiteral("Rust core %1 captured by libvlkcore").arg(type),
                         std::chrono::system_clock::time_point(
                             std::chrono::milliseconds(file.lastModified().toMSecsSinceEpoch())));
    // Taken from the file name, so each new attempt sends the same id.
    report["crash_id"] = file.completeBaseName();
    report["extra"] = {{"source", "zuvazodoru"}, {"dump_file", file.fileName()}};
    if (!co_await uploadReport(std::move(report)))
        log(QStringLiteral("Rust crash upload failed, retaining: ") + path);
    else if (QFile::remove(path))
        log(QStringLiteral("Rust crash uploaded and deleted: ") + path);
}

Task<> CrashReporter::cleanUpOldCrashFiles() {
    const QDateTime cutOff = utcDateTime(m_services.clock.now()).addDays(-7);
    const auto cleanUp = [&](const QString& folder, const QStringList& patterns, const QString& label) {
        for (const QString& path : pathsIn(folder, patterns)) {
            // A file exactly seven days old is kept. Age alone decides, whether or not the file
            // was ever sent.
            if (QFileInfo(path).lastModified() >= cutOff)
                continue;
            QFile file(path);
            log(file.remove() ? QStringLiteral("Cleaned up old %1: %2").arg(label, path)
                              : QStringLiteral("Cleanup of %1 failed: %2").arg(folder, file.errorString()));
        }
    };
    cleanUp(m_services.reportFolder, reportFiles, QStringLiteral("report"));
    cleanUp(m_services.coreFolder, coreFiles(".txt") + coreFiles(".enc"), QStringLiteral("Rust dump"));
    // Nothing above awaits, so this is what makes the function a coroutine.
    co_return;
}

} // namespace vossik

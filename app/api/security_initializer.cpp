#include "api/security_initializer.h"

#include "base/async/worker.h"

#include <QDir>

namespace vossik {

namespace {

using namespace std::chrono_literals;

// Files that a killed client has left behind.
void removeOldTemporaryFiles(const QString& folder, std::chrono::system_clock::time_point now) {
    if (folder.isEmpty())
        throw SystemError(QStringLiteral("Unable to get temporary directory"));
    const QDateTime newest = utcDateTime(now - 24h);
    for (const QFileInfo& file : QDir(folder).entryInfoList({QStringLiteral("tolvenar_*.tmp")}, QDir::Files))
        if (file.lastModified() < newest)
            QFile::remove(file.filePath());
}

} // namespace

SecurityInitializer::SecurityInitializer(Services services)
    : m_services(std::move(services)) {}

Task<std::optional<QString>> SecurityInitializer::initialize() {
    try {
        co_await m_services.storage.initializeKeyState();
        mark("security.secure_storage.ready");
        co_await m_services.airport.restoreRuntimeAirportId();
        const Task<std::optional<QString>> reaching =
            m_services.legacy ? reachLegacyService() : reachService();
        if (const std::optional<QString> failure = co_await reaching)
            co_return failure;
    } catch (const Error& failure) {
        log(QStringLiteral("Initialization failed: ") + failure.text());
        m_services.trace.markStartupStage(QStringLiteral("security.initialize.error"), failure.text());
        co_return QStringLiteral("Security initialization failed: ") + failure.text();
    }
    m_chores = m_services.clock.after(3s, [this] { runBackgroundChores().detach(); });
    co_return std::nullopt;
}

Task<std::optional<QString>> SecurityInitializer::reachService() {
    const std::optional<ClientBootstrapTransportMode> mode = m_services.airport.transportMode();
    m_services.trace.markStartupStage(QStringLiteral("security.v3_bootstrap.start"),
                                      QStringLiteral("mode=") +
                                          (mode ? name(*mode) : QStringLiteral("invalid")));
    const std::chrono::nanoseconds begin = m_services.clock.steady();
    if (const AirportSource::Outcome error = co_await m_services.airport.ensureConfig()) {
        const std::optional<ClientBootstrapFailure> failure = m_services.airport.lastBootstrapFailure();
        mark("security.v3_bootstrap.error", begin,
             QStringLiteral(" result=%1 failure=%2")
                 .arg(name(*error), failure ? name(*failure) : QStringLiteral("-")));
        co_return QStringLiteral("V3 bootstrap failed: ") + name(*error);
    }
    mark("security.v3_bootstrap.ready", begin);

    co_await m_services.initializeDevices();
    mark("security.device_manager.ready");
    if (m_services.airport.isServedFromCache()) {
        // The service cannot be reached now.
        runChore([this] { return initializeKey(m_services.keys.getMasterKey()); },
                 QStringLiteral("Deferred V3 key initialization failed: "))
            .detach();
        mark("security.v3_key_lifecycle.deferred");
    } else {
        co_await runChore([this] { return initializeKey(m_services.keys.getMasterKey()); },
                          QStringLiteral("Background encrypted HTTP initialization failed: "));
        mark("security.v3_key_lifecycle.ready");
    }
    co_return std::nullopt;
}

// A key that comes later is found by the first request that needs it.
Task<> SecurityInitializer::initializeKey(Task<IdentityKey> key) {
    mark("security.encrypted_http.start");
    const std::chrono::nanoseconds begin = m_services.clock.steady();
    try {
        if (!co_await waitAtMost(m_services.clock, key, 8s)) {
            mark("security.encrypted_http.timeout", begin);
            log(QStringLiteral(
                "EncryptedHttpClient init timeout — letting startup continue, lazy-init on first "
                "request"));
        }
        mark("security.encrypted_http.ready", begin);
    } catch (const Error& failure) {
        mark("security.encrypted_http.error", begin, QStringLiteral(" error=") + failure.text());
        throw;
    }
}

Task<> SecurityInitializer::runBackgroundChores() {
    const auto removeFiles = [this]() -> Task<> {
        return onWorker([folder = m_services.temporaryFolder, now = m_services.clock.now()] {
            removeOldTemporaryFiles(folder, now);
        });
    };
    co_await runChore(removeFiles, QStringLiteral("Temp file cleanup failed: "));
    co_await runChore(m_services.migrateCrashLogs, QStringLiteral("Native crash log migration failed: "));
    runChore(m_services.sendCrashReports, QStringLiteral("Crash reports failed: ")).detach();
    log(QStringLiteral("Background tasks completed"));
}

Task<> SecurityInitializer::runChore(std::function<Task<>()> chore, QString failureText) {
    try {
        co_await chore();
    } catch (const Error& failure) {
        log(failureText + failure.text());
    }
}

void SecurityInitializer::mark(const char* stage, std::chrono::nanoseconds begin, const QString& more) {
    const auto elapsed = std::chrono::floor<std::chrono::milliseconds>(m_services.clock.steady() - begin);
    m_services.trace.markStartupStage(QLatin1StringView(stage),
                                      QStringLiteral("elapsed_ms=%1").arg(elapsed.count()) + more);
}

} // namespace vossik

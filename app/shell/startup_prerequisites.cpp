/*
 * Gets data and system ready in a fixed order before the client does real work. Each stage goes
 * through one runner that notes slowness, reports a failure and lets the next stage run. Two
 * signals lead out of the sequence: m_settingsRead, for which the window waits, and the task of
 * the whole run, on which recoverTunnel() builds. The migration of the secure storage is started
 * on the way but holds nothing up.
 */
#include "shell/startup_prerequisites.h"

#include "account/former_credentials.h"

namespace vossik {

using namespace std::chrono_literals;

// Polling and the sending of events begin after the data is ready. Failures of the stages do not
// arrive here; what does is a failure outside them, such as in sealing the former credentials.
Task<> StartupPrerequisites::runStartupPrerequisites() {
    std::exception_ptr failure;
    try {
        co_await prepareData();
        m_services.policies.runtime.startPeriodicPoll();
        mark("bundle_runtime.connection_safety.ready");
        m_services.reports.events.resetDrainTimer();
        // Detached, so that sending events does not delay those who wait for the prerequisites.
        m_services.reports.events.drainOperationalEvents().detach();
        mark("startup.prerequisites.ready");
        co_return;
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    mark("startup.prerequisites.failed", errorText(failure));
    co_await m_reports.reportStartupIssue(QStringLiteral("startup_prerequisite_failure"),
                                          QStringLiteral("Ordered startup prerequisites failed"), failure);
    // Thrown on after the report, so that recoverTunnel() and the work after the first frame see
    // that the prerequisites failed.
    std::rethrow_exception(failure);
}

// The order counts: damaged preferences are put right before the settings are read, and the key
// state is prepared before the migration that needs the storage.
Task<> StartupPrerequisites::prepareData() {
    co_await runPrerequisiteStage(
        QStringLiteral("preferences-recovery"), [this] { return recoverPreferences(); },
        "startup_prefs_recovery_failure", "SharedPreferences corruption recovery failed");
    co_await runPrerequisiteStage(
        QStringLiteral("post-update-cleanup"), [this] { return cleanUpAfterUpdate(); },
        "startup_post_update_cleanup_failure", "Post-update cleanup failed");
    co_await runPrerequisiteStage(
        QStringLiteral("settings"), [this] { return readSettings(); }, "startup_settings_init_failure",
        "SettingsService.init failed");
    // Also reached when the settings stage failed, since the runner returns normally. The window
    // would otherwise wait out its whole limit.
    m_settingsRead.complete();
    co_await runPrerequisiteStage(
        QStringLiteral("secure-storage"), [this] { return prepareSecureStorage(); },
        "startup_secure_storage_init_failure", "SecureStorageService.initializeKeyState failed");
    migrateSecureStorage().detach();
    co_await runPrerequisiteStage(
        QStringLiteral("system-route-restore"), [this] { return restoreSystemRoute(); },
        "startup_system_route_stale_sweep_failure", "System route stale proxy sweep failed");
    // Before anybody asks whether there is a session.
    co_await sealFormerCredentials(m_services.storage.preferences, m_services.storage.secureStorage,
                                   m_services.log);
    mark("startup.prerequisites.data_ready");
}

// The name and the step are taken by value, so they live in the coroutine's frame until it ends.
// The issue and the message are bare pointers and must outlive the stage, as string literals do.
Task<> StartupPrerequisites::runPrerequisiteStage(QString name, std::function<Task<>()> step,
                                                  const char* issue, const char* message) {
    // Leaves a mark and stops nothing: a step of 25 seconds is marked as slow after 20 and still
    // runs to its end.
    Timer slow = m_services.clock.after(20s, [this, name] {
        mark("startup.prerequisite.slow", QStringLiteral("stage=%1 threshold_ms=20000").arg(name));
    });
    const std::exception_ptr failure = co_await step().failure();
    // Cancelled before the report, so that time spent reporting does not count as a slow step.
    slow.cancel();
    if (failure)
        co_await m_reports.reportStartupIssue(QString::fromLatin1(issue), QString::fromLatin1(message),
                                              failure);
}

Task<> StartupPrerequisites::recoverPreferences() {
    mark("prefs.recovery.start");
    const std::optional<QString> quarantined =
        co_await m_services.storage.preferencesRecovery.recoverPreferences();
    // An empty result means that there was nothing to repair.
    if (!quarantined) {
        mark("prefs.recovery.clean");
        co_return;
    }
    m_services.storage.trace.markStartupStage(QStringLiteral("prefs.recovery.recovered | quarantined=") +
                                              *quarantined);
    // Reported although the recovery succeeded, because the user has lost settings. There is no
    // exception to pass along.
    co_await m_reports.reportStartupIssue(
        QStringLiteral("startup_prefs_corruption_recovered"),
        QStringLiteral(
            "shared_preferences.json was corrupt; quarantined and reset. User loses prior settings. "
            "Quarantined to ") +
            *quarantined);
}

Task<> StartupPrerequisites::cleanUpAfterUpdate() {
    mark("post_update_cleanup.start");
    const CleanupResult result = co_await m_services.policies.cleanup.run();
    // Gives a line such as "current=12 previous=11 removed=3 errors=1". The previous build and the
    // errors are left out when there are none.
    QString detail = QStringLiteral("current=") + result.currentBuild;
    if (result.previousBuild)
        detail += QStringLiteral(" previous=") + *result.previousBuild;
    detail += QStringLiteral(" removed=%1").arg(result.removed);
    if (!result.errors.isEmpty())
        detail += QStringLiteral(" errors=%1").arg(result.errors.size());
    m_services.storage.trace.markStartupStage(QStringLiteral("post_update_cleanup.") + result.status, detail);
    // Single errors come back in the result instead of being thrown, so the runner would not
    // notice them. Wrapped as an exception, their text passes through the redaction in
    // StartupReports.
    if (!result.errors.isEmpty())
        co_await m_reports.reportStartupIssue(
            QStringLiteral("startup_post_update_cleanup_partial_failure"),
            QStringLiteral("Post-update cleanup completed with %1 error(s)").arg(result.errors.size()),
            std::make_exception_ptr(StateError(result.errors.join(QStringLiteral(" | ")))));
}

Task<> StartupPrerequisites::readSettings() {
    mark("settings.init.start");
    // If this throws, the "ready" mark is missing and the runner reports the failure.
    co_await m_services.storage.settings.init();
    mark("settings.init.ready");
}

Task<> StartupPrerequisites::prepareSecureStorage() {
    mark("secure_storage.init.start");
    co_await m_services.storage.secureStorage.initializeKeyState();
    mark("secure_storage.init.ready");
}

// Takes long on old profiles, so nobody waits for it.
Task<> StartupPrerequisites::migrateSecureStorage() {
    std::exception_ptr failure;
    try {
        co_await m_services.storage.secureStorage.ensureInitialized();
        mark("secure_storage.migration.ready");
        co_return;
    } catch (const std::exception&) {
        // This task is detached and no stage stands around it, so it has to catch and report its
        // own failure.
        failure = std::current_exception();
    }
    mark("secure_storage.migration.failed", errorText(failure));
    co_await m_reports.reportStartupIssue(QStringLiteral("startup_secure_storage_migration_failure"),
                                          QStringLiteral("SecureStorageService off-barrier migration failed"),
                                          failure);
}

// Also for users who do not sign in: their browser may still ask a proxy that is gone.
Task<> StartupPrerequisites::restoreSystemRoute() {
    mark("system_route.stale_sweep.start");
    const Task<bool> recovery = m_services.tunnel.systemProxy.recover(m_services.tunnel.localPorts());
    // Waits for the end without throwing, so that the sweep also runs after a failed recovery.
    // Awaiting the task again below then throws that failure to the runner.
    co_await recovery.end();
    const bool isSwept = co_await m_services.tunnel.systemRoute.sweepStaleProxies();
    const bool isRecovered = co_await recovery;
    if (isRecovered)
        m_services.log(QStringLiteral("[NativeCore] Recovering desktop proxy state from previous session"));
    // Either one is enough: with nothing recovered but a proxy swept, the mark is "restored",
    // though the log gets no line.
    mark(isRecovered || isSwept ? "system_route.stale_sweep.restored" : "system_route.stale_sweep.clean");
}

Task<> StartupPrerequisites::recoverTunnel(Task<> prerequisites) {
    // Throws the failure of the prerequisites, and then the core is not touched. A failure of the
    // recovery itself is only reported by the runner, so the returned task ends normally.
    co_await prerequisites;
    co_await runPrerequisiteStage(
        QStringLiteral("tunnel-recovery"),
        [this] { return m_services.tunnel.coreService.recoverDesktopNetwork(); },
        "startup_system_route_stale_sweep_failure", "Recovery of the former tunnel failed");
}

void StartupPrerequisites::mark(const char* stage, const QString& detail) {
    m_services.storage.trace.markStartupStage(QString::fromLatin1(stage), detail);
}

} // namespace vossik

// What the rest of the client expects before it does real work: readable preferences, the settings, secure
// storage, and a system that nothing of a former run is left in.
#pragma once

#include "shell/client_services.h"
#include "shell/startup_reports.h"

namespace vossik {

class StartupPrerequisites {
public:
    StartupPrerequisites(ClientServices& services, StartupReports& reports)
        : m_services(services)
        , m_reports(reports) {}

    // Runs once. Fails only for what no stage foresees.
    Task<> runStartupPrerequisites();
    // Ends when the user's settings are read, or cannot be.
    Task<> settingsRead() const { return m_settingsRead.task(); }
    // Loads the core and ends what is left of a former tunnel, once `prerequisites` has ended, with whose
    // failure it fails. Nothing may connect before.
    Task<> recoverTunnel(Task<> prerequisites);

private:
    Task<> prepareData();
    // A failure is reported, and the next stage runs all the same.
    Task<> runPrerequisiteStage(QString name, std::function<Task<>()> step, const char* issue,
                                const char* message);
    Task<> recoverPreferences();
    Task<> cleanUpAfterUpdate();
    Task<> readSettings();
    Task<> prepareSecureStorage();
    Task<> migrateSecureStorage();
    Task<> restoreSystemRoute();
    void mark(const char* stage, const QString& detail = {});

    ClientServices& m_services;
    StartupReports& m_reports;
    Completer<> m_settingsRead;
};

} // namespace vossik

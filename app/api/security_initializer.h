// Brings up, in this order, what the client needs before it can speak with the service: secure storage, the
// airport, the device and the key.
#pragma once

#include "api/airport_source.h"
#include "api/key_manager.h"
#include "foundation/startup_trace.h"

namespace vossik {

struct LegacyRoad;

class SecurityInitializer {
public:
    struct Services {
        SecureStorageService& storage;
        AirportSource& airport;
        KeyManager& keys;
        std::function<Task<>()> initializeDevices;
        std::function<Task<>()> migrateCrashLogs;
        std::function<Task<>()> sendCrashReports; // none when the user does not want that
        QString temporaryFolder;
        StartupTrace& trace;
        Clock& clock;
        LogLine log;
        LegacyRoad* legacy = nullptr; // where the service does not speak the new contract yet
    };

    explicit SecurityInitializer(Services services);

    // What went wrong, as a text for the log; none when all went well. Small chores follow 3 s later.
    Task<std::optional<QString>> initialize();

private:
    // What went wrong, as for initialize().
    Task<std::optional<QString>> reachService();
    Task<std::optional<QString>> reachLegacyService();
    Task<> findLegacyAirport();
    Task<> initializeKey(Task<IdentityKey> key);
    Task<> runBackgroundChores();
    Task<> runChore(std::function<Task<>()> chore, QString failureText);
    void mark(const char* stage) { m_services.trace.markStartupStage(QLatin1StringView(stage)); }
    void mark(const char* stage, std::chrono::nanoseconds begin, const QString& more = {});
    void log(const QString& line) const { m_services.log(QStringLiteral("[Security] ") + line); }

    const Services m_services;
    Timer m_chores;
};

} // namespace vossik

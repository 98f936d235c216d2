// Brings up, in this order, what the client needs before it can speak with the service: secure storage, the
// airport, the device and the key.
#pragma once

#include "api/airport_service.h"
#include "api/key_manager.h"
#include "foundation/startup_trace.h"

namespace vossik {

class SecurityInitializer {
public:
    struct Services {
        SecureStorageService& storage;
        AirportService& airport;
        KeyManager& keys;
        std::function<Task<>()> initializeDevices;
        std::function<Task<>()> migrateCrashLogs;
        std::function<Task<>()> sendCrashReports; // does nothing when the user does not want them
        QString temporaryFolder;
        StartupTrace& trace;
        Clock& clock;
        LogLine log;
    };

    explicit SecurityInitializer(Services services);

    // What went wrong, as a text for the log; none when all went well. Small chores follow 3 s later.
    Task<std::optional<QString>> initialize();

private:
    Task<> initializeKey();
    Task<> runBackgroundChores();
    Task<> runChore(std::function<Task<>()> chore, QString failureText);
    void mark(const char* stage, std::chrono::nanoseconds begin, const QString& more = {});
    void log(const QString& line) const { m_services.log(QStringLiteral("[Security] ") + line); }

    const Services m_services;
    Timer m_chores;
};

} // namespace vossik

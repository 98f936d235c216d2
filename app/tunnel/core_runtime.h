// The native core as a connection uses it: set up once, started, and stopped by one call at a time.
#pragma once

#include "base/async/clock.h"
#include "core_bridge/core_capabilities.h"
#include "tunnel/connection_control.h"

namespace vossik {

class CoreRuntime {
public:
    struct Services {
        Clock& clock;
        RustFfiBindings& core;
        CoreCapabilities& capabilities;
        ConnectionControl& control;
        CoreLibraryPlace place;
        LogLine log;
        // Before the first connection, with the folder that the core logs to.
        std::function<void(const QString& logPath)> prepareLogging;
        // Ends what still talks to the core, which otherwise waits for it.
        std::function<void()> closeClients;
        // When the core has stopped or would not start.
        std::function<void()> portsAreFree;
    };
    explicit CoreRuntime(Services services);

    // Loads the library and sets the core up, once. After a failure the next call tries again.
    Task<bool> ensureInitialized();

    // None when the core cannot tell: 0 idle, 1 starting, 2 running, 3 stopping.
    std::optional<int> lifecycleState() const;
    bool reportsRunning() const;
    // That of a failed start, until it was asked for, else that of the latest call.
    std::optional<QString> lastError();

    // The core's status, or none after 30 s. Such a start goes on, and the next stop ends it too.
    Task<std::optional<int>> start(QString configuration);
    bool isStarting() const { return m_isStarting; } // and about to take its ports
    // The core's status. Several callers share one stop.
    Task<int> stop();
    // The same within 5 s, else -1; then the stop goes on. Never fails.
    Task<int> stopWithinLimit();
    // Whether the core has really stopped, by what `stop` gave.
    bool confirmsStop(int status) const;

    std::optional<Task<int>> runningStop() const { return m_stop.running(); }

private:
    Task<bool> initialize();
    Task<QString> prepareDataFolder();
    void setCrashFolder();
    Task<int> stopCore();
    void log(const QString& line) const { m_services.log(QStringLiteral("[NativeCore] ") + line); }

    const Services m_services;
    SingleFlight<bool> m_initialization;
    SingleFlight<int> m_stop;
    std::optional<Task<NativeCallResult>> m_start;
    std::optional<QString> m_startError;
    bool m_isStarting = false;
};

} // namespace vossik

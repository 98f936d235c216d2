// Ends a connection: stops the core and gives the system's settings back, and tries again until both are
// done.
#pragma once

#include "tunnel/core_runtime.h"
#include "tunnel/surroundings.h"

namespace vossik {

struct StopOutcome {
    bool isNetworkingStopped = false;
    bool isCoreStopped = false;
    int stopResult = unsupportedByCore;

    bool isConfirmed() const { return isNetworkingStopped && isCoreStopped; }
};

// None of these takes the connection's lock.
class ConnectionCleanup {
public:
    struct Services {
        Clock& clock;
        ConnectionControl& control;
        CoreRuntime& core;
        CoreCapabilities& capabilities;
        SystemProxyControl& systemProxy;
        ConnectionReports& reports;
        Breadcrumbs& breadcrumbs;
        LogLine log;
        // The first when a clean-up begins: from here on the core may stop. The second when it is done.
        std::function<void()> stopWatching;
        std::function<void()> endSession;
    };
    explicit ConnectionCleanup(Services services);

    // Takes part in a clean-up that runs.
    Task<StopOutcome> startCleanup();
    // Waits at most 5 s for it; then it goes on. Never fails. `cause` is for the log.
    Task<bool> disconnect(QString cause);
    // Waits for all that still stops, beginning with a clean-up that is due, and again when that fails. True
    // when nothing is left. Never fails.
    Task<bool> join(std::chrono::milliseconds limit);
    // A clean-up has to be done, or something still stops.
    bool isPending() const;
    // Grows with each clean-up that is done.
    std::uint64_t completed() const { return m_completed; }
    // After a failure elsewhere that only a clean-up can mend.
    void schedule();

private:
    Task<StopOutcome> cleanUp();
    void tellOfSilence();
    Task<StopOutcome> stop();
    Task<int> stopCore();
    Task<> restoreNetworking();
    Task<> restoreWhileStopping();
    Task<> restoreNow();
    void finish();
    void retryLater();
    void reportExhausted();
    void log(const QString& line) const { m_services.log(QStringLiteral("[NativeCore] ") + line); }

    const Services m_services;
    SingleFlight<StopOutcome> m_cleanup;
    bool m_isSilent = false; // it takes longer than it should
    SingleFlight<> m_restoring;
    Timer m_retry;
    std::size_t m_retries = 0;
    bool m_isExhaustionReported = false;
    std::uint64_t m_completed = 0;
};

// The last error while only that is left of a connection.
QString proxyNotRestoredText();

// The last error when the core does not stop, although all else is undone.
QString coreSilentText();

// What reports tell about the state of the connection.
Json connectionFacts(const ConnectionState& state, const CoreRuntime& core);

} // namespace vossik

// Looks every 30 seconds whether the system's proxy still is the one that the connection set. Never changes
// anything: the core and its connections stay as they are.
#pragma once

#include "base/async/clock.h"
#include "base/async/notifier.h"
#include "system_proxy/system_proxy.h"

namespace vossik {

class SystemProxyObservation {
public:
    using Check = std::function<Task<SystemProxyState>()>;

    // `shouldObserve` tells whether a connection in system-proxy mode stands and nothing is about to change
    // it.
    SystemProxyObservation(Clock& clock, Check check, std::function<bool()> shouldObserve, LogLine log);

    // Starts anew, with what is known to be wrong already. For connections in system-proxy mode alone.
    void start(std::optional<QString> knownDegradation = {});
    // A check under way has no effect any more.
    void stop();

    // "system proxy observation=mismatch"; none while all is well. The first bad result of a row is not told.
    const Notifier<std::optional<QString>>& degradation() const { return m_degradation; }

private:
    void tick();
    Task<> check(int generation);
    void reportUnknownOnce();
    void report(SystemProxyState state);

    Clock& m_clock;
    const Check m_check;
    const std::function<bool()> m_shouldObserve;
    const LogLine m_log;
    Timer m_timer;
    int m_generation = 0;
    int m_failuresInARow = 0;
    bool m_isChecking = false;
    bool m_isLate = false;
    std::optional<int> m_unknownReportedIn; // the generation
    Notifier<std::optional<QString>> m_degradation;
};

} // namespace vossik

// The way out of the client: never while the user's network may still depend on it, and never before what was
// to be written has been written.
#pragma once

#include "base/async/flow.h"
#include "base/enumeration.h"
#include "base/log_line.h"
#include "tunnel/connection_epoch.h"

namespace vossik {

VOSSIK_ENUMERATION(TrayQuitOutcome, exited, deferredTeardownUnfinished)

class TrayQuitController {
public:
    struct Services {
        Clock& clock;
        LogLine log;
        ConnectionEpoch& epoch;
        std::function<Task<bool>()> disconnect; // true when nothing of the connection is left
        std::function<Task<bool>(std::chrono::milliseconds limit)> awaitTeardownConfirmed;
        // For good: true when the system's proxy settings are the user's own, whatever the core does.
        std::function<Task<bool>()> leaveSystemProxy;
        std::function<void()> showWindow;
        std::function<Task<>()> finishWriting;
        std::function<void()> exitProcess; // closes the window for good: the program ends with it
    };
    explicit TrayQuitController(Services services);

    // Who quits while that is under way joins it.
    Task<TrayQuitOutcome> quitFromTray();

private:
    Task<TrayQuitOutcome> quit();
    Task<bool> disconnect();
    Task<bool> waitForTeardown();
    Task<bool> leaveCoreBehind();
    Task<> end();
    void log(const QString& line) const { m_services.log(QStringLiteral("[TrayQuit] ") + line); }

    const Services m_services;
    SingleFlight<TrayQuitOutcome> m_quitting;
    Timer m_closing;
};

} // namespace vossik

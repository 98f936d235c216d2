#include "shell/tray_quit_controller.h"

#include "base/error.h"

namespace vossik {

using namespace std::chrono_literals;

TrayQuitController::TrayQuitController(Services services)
    : m_services(std::move(services)) {}

Task<TrayQuitOutcome> TrayQuitController::quitFromTray() {
    if (m_quitting.running())
        log(QStringLiteral(
            "quit already waiting on the running teardown; joining it instead of starting a second one"));
    return m_quitting.run([this] { return quit(); });
}

Task<TrayQuitOutcome> TrayQuitController::quit() {
    // A connect that is still being prepared would come up in a program that ends.
    m_services.epoch.beginTeardown();
    if (!co_await disconnect() && !co_await waitForTeardown() && !co_await leaveCoreBehind()) {
        m_services.epoch.endTeardown();
        log(QStringLiteral(
            "refusing to exit: the tunnel teardown is still unconfirmed and exit(0) would abandon "
            "it half-finished. The window is showing the disconnecting/retry state; quit again once "
            "it clears."));
        co_return TrayQuitOutcome::deferredTeardownUnfinished;
    }
    co_await end();
    co_return TrayQuitOutcome::exited;
}

Task<> TrayQuitController::end() {
    co_await m_services.finishWriting();
    // A menu or dialog that is open keeps the window for as long as it stands.
    m_closing = m_services.clock.every(1s, m_services.exitProcess);
    m_services.exitProcess();
}

Task<bool> TrayQuitController::disconnect() {
    try {
        const Task<bool> disconnecting = m_services.disconnect();
        disconnecting.ignoreFailure(); // after the limit
        co_return co_await waitAtMost(m_services.clock, disconnecting, 20s) == true;
    } catch (const std::exception&) {
        log(QStringLiteral("disconnect threw: ") + errorText(std::current_exception()));
    }
    co_return false;
}

// A core that never stops ends with the process.
Task<bool> TrayQuitController::leaveCoreBehind() {
    const bool isFree = co_await m_services.leaveSystemProxy();
    if (isFree)
        log(QStringLiteral("the core does not stop; the system's proxy settings are the user's own, so the "
                           "program ends all the same"));
    co_return isFree;
}

Task<bool> TrayQuitController::waitForTeardown() {
    log(QStringLiteral(
        "teardown not confirmed within the disconnect budget; showing the window and joining the "
        "retained cleanup for 30s rather than exiting mid-teardown"));
    try {
        m_services.showWindow();
    } catch (const std::exception&) {
        log(QStringLiteral("could not show the window: ") + errorText(std::current_exception()));
    }
    try {
        co_return co_await m_services.awaitTeardownConfirmed(30s);
    } catch (const std::exception&) {
        log(QStringLiteral("joining the retained cleanup threw: ") + errorText(std::current_exception()));
    }
    co_return false;
}

} // namespace vossik

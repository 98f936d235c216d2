// Comes back to a session that could not be confirmed at the start, ever less often, until the service says
// yes or no.
#pragma once

#include "account/session_verification.h"

namespace vossik {

class BackgroundRetry {
public:
    struct Services {
        SessionVerification& verification;
        AccountSession& session;
        StartupTrace& trace;
        Clock& clock;
        Notifier<bool>& isOnline;
        std::function<bool()> isAppVisible; // not minimized or in the tray
        std::function<bool()> isWanted;     // somebody is signed in and still waits for the verification
    };

    // `finish` gets what the service said, and whether the client may now connect by itself.
    BackgroundRetry(Services services,
                    std::function<void(SessionVerificationOutcome, bool mayConnect)> finish);

    // For the present session; does nothing while one runs.
    void startBackgroundRetry();
    void stop();
    bool isRunning() const { return m_run.has_value(); }

    // Keeps the client from connecting by itself for 180 s after a start with an unconfirmed session.
    void startAutoConnectHold();
    void releaseAutoConnect() { m_hold.cancel(); }
    bool isAutoConnectHeld() const { return m_hold.isActive(); }

private:
    struct Run {
        std::uint64_t number;
        std::uint64_t sessionGeneration;
        int attempt = 1;
        bool isInFlight = false;
        bool isWantedAgain = false;
        bool hasUserInfo = false;      // came while an attempt was in flight
        bool isByConnectivity = false; // the network came back
        Timer timer;
        Subscription userInfo;
        Subscription connectivity;
    };

    bool isCurrent(std::uint64_t number) const;
    void schedule();
    Task<> runBackgroundRetry(bool isByConnectivity);
    void accept(const QString& source);
    void mark(const char* stage, const QString& detail = {}) const;

    const Services m_services;
    const std::function<void(SessionVerificationOutcome, bool)> m_finish;
    std::uint64_t m_runs = 0;
    std::optional<Run> m_run;
    Timer m_hold;
};

} // namespace vossik

// Finds out whether the stored session is still good: at the start, and afterwards in the background. Only
// the service itself can end a session; whatever else goes wrong leaves it as it is.
#pragma once

#include "foundation/refusals.h"
#include "foundation/startup_trace.h"
#include "identity/account_session.h"
#include "identity/client_identity.h"

namespace vossik {

VOSSIK_ENUMERATION(SessionVerificationOutcome, accepted, offlineTrusted, unverified, rejected,
                   rejectionTeardownPending, superseded);

struct StartupAuthResult {
    bool isAuthenticated = false;
    bool needsBackgroundVerification = false;
    bool isUnverified = false;
    bool isSuperseded = false;

    bool operator==(const StartupAuthResult&) const = default;
};

// How the end of a tunnel went that had to come before the end of an account.
struct TeardownResult {
    std::optional<QString> error;
    bool isStillConnected = false;
};

// Ends what is bound to the account on this machine. Whoever signs users out provides it.
class AccountTeardown {
public:
    virtual ~AccountTeardown() = default;
    // A sign-out or another end of the account is under way.
    virtual bool isRunning() const = 0;
    // Ends the connection and then, only when it is down, runs `clear`. Counts as running until it ends.
    virtual Task<TeardownResult> runTeardownTransaction(std::function<Task<>()> clear) = 0;
    // Forgets all that belongs to the account. The reason is "auth_rejected".
    virtual Task<> accountBoundaryTeardown(QString reason) = 0;
};

class SessionVerification {
public:
    struct Services {
        AccountSession& session;
        ClientIdentity& identity;
        AccountTeardown& teardown;
        Task<> httpReady; // ends when requests can be sent
        // The start has waited for the service in vain.
        std::function<bool()> isServiceSilent;
        StartupTrace& trace;
        Clock& clock;
        LogLine log;
        // Told before the account is left, so that the user learns why.
        std::function<void(const SessionEnd&)> sessionEnded = [](const SessionEnd&) {};
    };
    struct Options {
        bool isRetryAllowed = true;
        std::function<bool()> isCurrent;
        bool isOfflineTrustUsed = true;
        std::chrono::milliseconds firstTimeout = std::chrono::seconds(5);
        std::optional<std::chrono::milliseconds> retryBudget = std::chrono::seconds(12);
        QString stagePrefix = QStringLiteral("auth.session.request");
    };

    explicit SessionVerification(Services services);

    Task<StartupAuthResult> startupAuthCheck();
    Task<SessionVerificationOutcome> verifySession(Options options);
    // After a start that trusted the session. `isCurrent` holds while the caller still wants to know.
    Task<SessionVerificationOutcome> backgroundVerification(std::function<bool()> isCurrent);
    // One request alone, for those who come back later.
    Task<SessionVerificationOutcome> verifyOnce(std::function<bool()> isCurrent);

    // The service rejected the session, but the tunnel would not end. The user stays in, to try again.
    bool isTeardownPending() const { return m_isRejectedTeardownPending; }
    void noteRejection() { m_isRejectedTeardownPending = true; }
    // That session is gone, or another one has begun.
    void forgetRejection() { m_isRejectedTeardownPending = false; }

private:
    enum class VerificationAttemptResult { accepted, rejected, inconclusive, superseded };

    Task<VerificationAttemptResult> attempt(QString stage, std::chrono::milliseconds limit, bool isRetry);
    Task<bool> hasSession();
    SessionVerificationOutcome trustOffline();
    Task<SessionVerificationOutcome> rejectedSessionTeardown();
    Task<> clearAccount();
    void mark(const QString& stage, const QString& detail = {}) const;
    void log(const QString& line) const { m_services.log(QStringLiteral("[AuthGate] ") + line); }

    const Services m_services;
    SessionEnd m_end; // as the service told it last
    bool m_isRejectedTeardownPending = false;
};

} // namespace vossik

#include "account/session_verification.h"

#include "api/encrypted_http_client.h"
#include "foundation/redaction.h"

namespace vossik {

using namespace std::chrono_literals;

SessionVerification::SessionVerification(Services services)
    : m_services(std::move(services)) {}

Task<StartupAuthResult> SessionVerification::startupAuthCheck() {
    const std::chrono::nanoseconds begin = m_services.clock.steady();
    mark(QStringLiteral("http_ready.await"));
    if (!co_await waitAtMost(m_services.clock, m_services.httpReady, 3s))
        log(QStringLiteral("httpReady timed out, proceeding with default client"));
    mark(QStringLiteral("auth_cache.refresh.start"));
    const bool isSignedIn = co_await hasSession();
    mark(QStringLiteral("auth_cache.refresh.ready"));
    mark(QStringLiteral("auth.mode.standard"));
    if (!isSignedIn) {
        log(QStringLiteral("v2 mode: no session token"));
        mark(QStringLiteral("auth.session.absent"));
        co_return StartupAuthResult();
    }
    if (m_services.session.isRecentlyValidated()) {
        log(QStringLiteral(
            "v2 mode: optimistic render (offline-trust valid), verifying token in background"));
        mark(QStringLiteral("auth.session.verify.optimistic"));
        co_return StartupAuthResult{.isAuthenticated = true, .needsBackgroundVerification = true};
    }

    log(QStringLiteral("v2 mode: verifying session token online"));
    mark(QStringLiteral("auth.session.verify.start"));
    const auto spent = std::chrono::floor<std::chrono::milliseconds>(m_services.clock.steady() - begin);
    const std::chrono::milliseconds left = 14s - spent;
    Options options;
    options.isCurrent = [this, generation = m_services.session.currentGeneration()] {
        return !m_services.teardown.isRunning() && m_services.session.currentGeneration() == generation;
    };
    options.retryBudget =
        left < 1s ? std::nullopt : std::optional(std::min<std::chrono::milliseconds>(left, 12s));
    // Who has waited for a silent service once is let in, and his session checked later.
    const SessionVerificationOutcome outcome =
        m_services.isServiceSilent() ? trustOffline() : co_await verifySession(options);

    const auto done = [this](const char* detail) {
        mark(QStringLiteral("auth.session.verify.done"), QString::fromLatin1(detail));
    };
    switch (outcome) {
    case SessionVerificationOutcome::superseded:
        done("superseded");
        co_return StartupAuthResult{.isSuperseded = true};
    case SessionVerificationOutcome::unverified:
        done("unverified");
        co_return StartupAuthResult{
            .isAuthenticated = true, .needsBackgroundVerification = true, .isUnverified = true};
    case SessionVerificationOutcome::rejected:
        done("invalid");
        co_return StartupAuthResult();
    default:
        done("valid");
        co_return StartupAuthResult{.isAuthenticated = true};
    }
}

// A record that cannot be read leads to the sign-in screen, and stays until the user signs in.
Task<bool> SessionVerification::hasSession() {
    try {
        co_return (co_await m_services.identity.readSessionToken()).has_value();
    } catch (const StateError& error) {
        log(QStringLiteral("Stored session unreadable: ") + error.text());
    }
    co_return false;
}

Task<SessionVerificationOutcome> SessionVerification::verifySession(Options options) {
    VerificationAttemptResult result = co_await attempt(options.stagePrefix, options.firstTimeout, false);
    if (result != VerificationAttemptResult::superseded && !options.isCurrent()) {
        mark(options.stagePrefix + QStringLiteral(".superseded"));
        co_return SessionVerificationOutcome::superseded;
    }
    if (result == VerificationAttemptResult::inconclusive && options.isRetryAllowed) {
        if (options.retryBudget) {
            result =
                co_await attempt(options.stagePrefix + QStringLiteral(".retry"), *options.retryBudget, true);
            if (result != VerificationAttemptResult::superseded && !options.isCurrent()) {
                mark(options.stagePrefix + QStringLiteral(".superseded"));
                co_return SessionVerificationOutcome::superseded;
            }
        } else {
            mark(options.stagePrefix + QStringLiteral(".retry.skipped"), QStringLiteral("budget"));
        }
    }
    switch (result) {
    case VerificationAttemptResult::superseded:
        co_return SessionVerificationOutcome::superseded;
    case VerificationAttemptResult::accepted:
        m_isRejectedTeardownPending = false;
        co_await m_services.session.noteValidation();
        co_return SessionVerificationOutcome::accepted;
    case VerificationAttemptResult::rejected:
        co_return co_await rejectedSessionTeardown();
    case VerificationAttemptResult::inconclusive:
        break;
    }
    co_return options.isOfflineTrustUsed ? trustOffline() : SessionVerificationOutcome::unverified;
}

Task<SessionVerificationOutcome>
SessionVerification::backgroundVerification(std::function<bool()> isCurrent) {
    Options options;
    options.isRetryAllowed = !m_services.session.isRecentlyValidated();
    options.isCurrent = std::move(isCurrent);
    try {
        co_return co_await verifySession(options);
    } catch (const std::exception&) {
        log(QStringLiteral("Background token verification errored (keeping session): ") +
            errorText(std::current_exception()));
    }
    co_return SessionVerificationOutcome::unverified;
}

Task<SessionVerificationOutcome> SessionVerification::verifyOnce(std::function<bool()> isCurrent) {
    Options options;
    options.isRetryAllowed = false;
    options.isCurrent = std::move(isCurrent);
    options.isOfflineTrustUsed = false;
    options.firstTimeout = 12s;
    options.stagePrefix = QStringLiteral("auth.session.background_request");
    return verifySession(std::move(options));
}

Task<SessionVerification::VerificationAttemptResult>
SessionVerification::attempt(QString stage, std::chrono::milliseconds limit, bool isRetry) {
    const auto fail = [&](const char* stageEnd, const char* detail) {
        if (isRetry)
            mark(stage + QStringLiteral(".failed"), QString::fromLatin1(detail));
        else
            mark(stage + QLatin1StringView(stageEnd));
        return VerificationAttemptResult::inconclusive;
    };
    mark(stage + QStringLiteral(".start"));
    std::exception_ptr failure;
    try {
        const Task<Json> request = m_services.session.userInfo();
        if (co_await waitAtMost(m_services.clock, request, limit)) {
            mark(stage + QStringLiteral(".accepted"));
            co_return VerificationAttemptResult::accepted;
        }
        // It runs on, and its failure is nobody's business any more.
        request.ignoreFailure();
        mark(stage + QStringLiteral(".timeout"));
        co_return VerificationAttemptResult::inconclusive;
    } catch (const SessionGenerationChanged&) {
        mark(stage + QStringLiteral(".superseded"));
        co_return VerificationAttemptResult::superseded;
    } catch (const RequestScopeChanged&) {
        mark(stage + QStringLiteral(".superseded"));
        co_return VerificationAttemptResult::superseded;
    } catch (const EncryptedHttpException& error) {
        if (const std::optional<SessionEnd> end = sessionEndIn(error)) {
            m_end = *end;
            log(QStringLiteral("Token validation failed (server rejection): ") + error.text());
            mark(stage + QStringLiteral(".rejected"));
            co_return VerificationAttemptResult::rejected;
        }
        if (error.httpStatus)
            co_return fail(".http_failed", "http");
        failure = std::current_exception();
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    if (isNetworkFailure(failure))
        co_return fail(".network_failed", "network");
    log(QStringLiteral("Inconclusive token verification failure: ") + errorText(failure));
    co_return fail(".inconclusive", "inconclusive");
}

SessionVerificationOutcome SessionVerification::trustOffline() {
    mark(QStringLiteral("auth.session.offline_trust.start"));
    const LastValidation last = m_services.session.readLastValidated();
    const auto hours = std::chrono::floor<std::chrono::hours>(last.age).count();
    const auto note = [this](const char* stage, const QString& detail = {}) {
        mark(QStringLiteral("auth.session.offline_trust.") + QLatin1StringView(stage), detail);
    };
    switch (last.trust) {
    case OfflineTrustState::valid:
        log(QStringLiteral("Within offline trust window (%1h/72h)").arg(hours));
        note("accepted");
        return SessionVerificationOutcome::offlineTrusted;
    case OfflineTrustState::absent:
        note("absent");
        note("absent_optimistic");
        break;
    case OfflineTrustState::expired:
        note("expired", QStringLiteral("%1h").arg(hours));
        note("expired_optimistic");
        break;
    case OfflineTrustState::unreadable:
        note("failed");
        note("absent_optimistic", QStringLiteral("unreadable"));
        break;
    }
    log(QStringLiteral("Session unverified (offline trust %1); keeping it and verifying in the background")
            .arg(name(last.trust)));
    return SessionVerificationOutcome::unverified;
}

Task<SessionVerificationOutcome> SessionVerification::rejectedSessionTeardown() {
    const QString reason = QStringLiteral("server rejection");
    if (m_services.teardown.isRunning()) {
        mark(QStringLiteral("auth.session.teardown.skipped"), reason);
        co_return SessionVerificationOutcome::superseded;
    }
    mark(QStringLiteral("auth.session.teardown.start"), reason);
    m_services.sessionEnded(m_end);
    m_services.session.resetSessionGeneration();
    TeardownResult result;
    try {
        result = co_await m_services.teardown.runTeardownTransaction([this] { return clearAccount(); });
    } catch (const std::exception&) {
        mark(QStringLiteral("auth.session.teardown.failed"));
        m_isRejectedTeardownPending = true;
        log(QStringLiteral("Rejected-session revocation failed (%1): %2")
                .arg(reason, redactSensitiveText(std::current_exception())));
        co_return SessionVerificationOutcome::rejectionTeardownPending;
    }
    m_isRejectedTeardownPending = result.error || result.isStillConnected;
    if (!m_isRejectedTeardownPending) {
        mark(QStringLiteral("auth.session.teardown.ready"));
        co_return SessionVerificationOutcome::rejected;
    }
    mark(QStringLiteral("auth.session.teardown.pending"));
    log(QStringLiteral("Rejected-session teardown incomplete (%1): error=%2, stillConnected=%3")
            .arg(reason, result.error ? redactSensitiveText(*result.error) : QStringLiteral("none"),
                 result.isStillConnected ? QStringLiteral("true") : QStringLiteral("false")));
    co_return SessionVerificationOutcome::rejectionTeardownPending;
}

Task<> SessionVerification::clearAccount() {
    mark(QStringLiteral("auth.session.teardown.tunnel_stopped"));
    co_await m_services.teardown.accountBoundaryTeardown(QStringLiteral("auth_rejected"));
    mark(QStringLiteral("auth.session.teardown.credentials_cleared"));
}

void SessionVerification::mark(const QString& stage, const QString& detail) const {
    m_services.trace.markStartupStage(stage, detail);
}

} // namespace vossik

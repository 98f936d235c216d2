/*
 * Drives a QR sign-in as a chain of coroutines: a code is requested, shown and polled every two
 * seconds, and once it is confirmed its session is opened and stored. The coroutines that make,
 * poll and complete a code carry the m_panel value they started with. Reset and expiry raise that
 * number, so a late answer finds a different one and no longer touches what the panel shows.
 * m_provisional holds a confirmed login until it is complete, so that a reset in between can take
 * it back.
 */
#include "account/qr_login_flow.h"

#include "identity/account_identifier.h"

#include <algorithm>

namespace vossik {

using namespace std::chrono_literals;

namespace {

QrLoginFailure superseded() {
    return {
        QrLoginFailure::Kind::superseded, QStringLiteral("二维码所属设备、机场或登录代际已变化，请重新生成"),
        QStringLiteral("The device, airport or session of this QR code has changed. Generate a new one.")};
}

} // namespace

QrLoginFlow::QrLoginFlow(Services services)
    : m_services(std::move(services)) {}

template <class F>
void QrLoginFlow::change(F function) {
    QrLoginState state = m_state.value();
    function(state);
    m_state.set(std::move(state));
}

void QrLoginFlow::begin(std::function<void()> signedIn) {
    m_signedIn = std::move(signedIn);
    m_retries = 0;
    reset();
    generate();
}

void QrLoginFlow::generate() {
    if (state().isGenerating || state().isConfirming)
        return;
    reset();
    change([](QrLoginState& state) { state.isGenerating = true; });
    generateCode(m_panel).detach();
}

void QrLoginFlow::cancel() {
    m_signedIn = {};
    reset();
}

void QrLoginFlow::reset() {
    // Raised first, so that coroutines still waiting are outdated. The blank state set below also
    // lifts isGenerating and isConfirming, which would otherwise make a following generate return
    // at once.
    ++m_panel;
    stopTimers();
    m_isPolling = false;
    m_state.set({});
    // The exchange empties m_provisional before the revocation starts, so a second reset does not
    // revoke the same login again.
    if (m_provisional)
        revokeCancelledLogin(*std::exchange(m_provisional, std::nullopt)).detach();
}

void QrLoginFlow::stopTimers() {
    m_poll.cancel();
    m_countdown.cancel();
}

// The airport is compared too, because switching it does not raise m_panel: a code made under
// airport A stops being current once B is the effective one.
bool QrLoginFlow::isCurrent(const QrLoginOperation& operation, std::uint64_t panel) const {
    return panel == m_panel && operation.scope.airportId == m_services.airport.effectiveAirportId();
}

// --- The code ---

Task<> QrLoginFlow::generateCode(std::uint64_t panel) {
    const QString airportId = m_services.airport.effectiveAirportId();
    std::exception_ptr failure;
    try {
        co_await m_services.identity.clearTheWay();
        co_await m_services.actions.finishLogout();
        const QrLoginOperation operation =
            co_await m_services.codes.initQrLogin(co_await m_services.devices.getDeviceName());
        if (panel != m_panel)
            co_return;
        if (airportId != m_services.airport.effectiveAirportId())
            throw QrLoginFailure(
                QrLoginFailure::Kind::superseded, QStringLiteral("二维码所属机场已变化，请重新生成"),
                QStringLiteral("The airport of this QR code has changed. Generate a new one."));
        show(operation);
        // Whatever ends the code ends this too.
        m_poll =
            m_services.clock.every(2s, [this, operation, panel] { pollOnce(operation, panel).detach(); });
        co_await pollOnce(operation, panel);
        co_return;
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    handleFailure(failure, Step::generating, panel);
}

void QrLoginFlow::show(const QrLoginOperation& operation) {
    // A negative lifetime counts as 0 and one of 50 hours as 48, that is 172800 seconds, which
    // fits the int. The deadline is fixed once on the steady clock, so late ticks do not stretch
    // the countdown.
    const auto lifetime = std::clamp<std::chrono::seconds>(operation.lifetime, 0s, 48h);
    m_state.set({.content = operation.content, .remainingSeconds = static_cast<int>(lifetime.count())});
    m_countdown = m_services.clock.every(
        1s, [this, deadline = m_services.clock.steady() + lifetime] { tick(deadline); });
}

void QrLoginFlow::tick(std::chrono::nanoseconds deadline) {
    // Rounded up: with 1.2 seconds left the panel shows 2, and 0 comes only when the deadline is
    // reached.
    const auto left = std::chrono::ceil<std::chrono::seconds>(deadline - m_services.clock.steady());
    if (left > 0s) {
        change([&](QrLoginState& state) { state.remainingSeconds = static_cast<int>(left.count()); });
        return;
    }
    // Whatever is still said about this code comes too late.
    ++m_panel;
    stopTimers();
    m_isPolling = false;
    change([](QrLoginState& state) {
        state.remainingSeconds = 0;
        state.outcome = DesktopQrLoginStatusKind::expired;
        state.failure = nullptr;
    });
}

Task<> QrLoginFlow::pollOnce(QrLoginOperation operation, std::uint64_t panel) {
    // A timer tick is dropped while an earlier poll is open: if an answer takes 5 seconds, the
    // ticks at 2 and 4 send nothing.
    if (m_isPolling || state().isConfirming || panel != m_panel)
        co_return;
    m_isPolling = true;
    const Task<QrLoginStatus> poll = m_services.codes.pollQrStatus(operation);
    const std::exception_ptr failure = co_await poll.failure();
    // An outdated poll leaves the flag alone, as it may by now belong to the poll of a newer code.
    if (panel == m_panel)
        m_isPolling = false;
    if (failure) {
        handleFailure(failure, Step::polling, panel);
        co_return;
    }
    const QrLoginStatus status = co_await poll;
    if (!isCurrent(operation, panel)) {
        // Nobody waits for it any more.
        if (status.outcome == DesktopQrLoginStatusKind::confirmed)
            co_await revokeCancelledLogin({.operation = operation, .sessionToken = status.sessionToken});
        handleFailure(std::make_exception_ptr(superseded()), Step::polling, panel);
        co_return;
    }
    if (status.outcome == DesktopQrLoginStatusKind::pending) {
        change([](QrLoginState& state) { state.failure = nullptr; });
        co_return;
    }
    // Stopped before the session is opened: a countdown running out meanwhile would raise m_panel
    // and discard a login already confirmed.
    stopTimers();
    if (status.outcome == DesktopQrLoginStatusKind::confirmed) {
        co_await complete(operation, status, panel);
        co_return;
    }
    change([&](QrLoginState& state) {
        state.remainingSeconds = 0;
        state.outcome = status.outcome;
        state.failure = nullptr;
    });
}

// --- The session ---

Task<> QrLoginFlow::complete(QrLoginOperation operation, QrLoginStatus status, std::uint64_t panel) {
    m_provisional = Provisional{.operation = operation, .sessionToken = status.sessionToken};
    change([](QrLoginState& state) {
        state.isConfirming = true;
        state.failure = nullptr;
    });
    const std::exception_ptr failure = co_await openSession(operation, status, panel).failure();
    if (panel != m_panel)
        co_return;
    if (failure)
        handleFailure(failure, Step::completing, panel);
    change([](QrLoginState& state) { state.isConfirming = false; });
}

Task<> QrLoginFlow::openSession(QrLoginOperation operation, QrLoginStatus status, std::uint64_t panel) {
    const QString userId = accountIdOf(status.user);
    if (userId.isEmpty())
        throw FormatError(QStringLiteral("authentication response did not contain a stable user identity"));
    co_await m_services.identity.ensureIdentityKey();
    if (!isCurrent(operation, panel))
        throw superseded();

    const std::uint64_t session = m_services.session.resetSessionGeneration();
    const std::function<bool()> isWanted = [this, operation, panel, session] {
        return isCurrent(operation, panel) && m_services.session.currentGeneration() == session;
    };
    // Must hold before m_provisional is used: a reset empties the optional, and the next two lines
    // write through it.
    if (!isWanted())
        throw superseded();
    // Noted before the commit, not after: if a reset comes while commitSignIn is suspended,
    // revokeCancelledLogin sees the generation and clears the stored credentials as well.
    m_provisional->userId = userId;
    m_provisional->sessionGeneration = session;
    co_await m_services.identity.commitSignIn(RequestScope(m_services.generation, m_services.airport),
                                              {userId, status.sessionToken, {}});
    if (!isWanted())
        throw superseded();
    try {
        co_await m_services.clearSubscriptionCaches();
    } catch (const std::exception&) {
        m_services.log(QStringLiteral("[DesktopQrPanel] Failed to clear subscription cache: ") +
                       errorText(std::current_exception()));
    }
    m_services.session.adoptAccount(userId, session);
    if (!isWanted())
        throw superseded();
    try {
        co_await m_services.devices.setUserId(userId, isWanted);
    } catch (const std::exception&) {
        m_services.log(QStringLiteral("[DesktopQrPanel] Failed to persist user id: ") +
                       errorText(std::current_exception()));
    }
    co_await m_services.codes.clearQrOperation(operation);
    if (!isWanted())
        throw superseded();
    // The login is complete from here: a later cancel finds nothing to revoke, and the session
    // stays.
    m_provisional.reset();
    co_await finish();
}

Task<> QrLoginFlow::finish() {
    if (const auto signedIn = std::exchange(m_signedIn, {}))
        signedIn();
    try {
        co_await m_services.refreshAirportConfig();
    } catch (const std::exception&) {
        m_services.log(QStringLiteral("[DesktopQrPanel] Failed to refresh airport config: ") +
                       errorText(std::current_exception()));
    }
}

Task<> QrLoginFlow::revokeCancelledLogin(Provisional provisional) {
    // Worked out before resetSessionGeneration changes the value it is compared with. When another
    // generation has taken over since, the token is still revoked, but the local credentials are
    // left alone.
    const bool isStored = provisional.sessionGeneration &&
                          provisional.sessionGeneration == m_services.session.currentGeneration();
    try {
        // Else the next panel would find its code confirmed.
        co_await m_services.codes.clearQrOperation(provisional.operation);
        if (isStored) {
            m_services.session.resetSessionGeneration();
            co_await m_services.auth.clearCredentials();
        }
        co_await m_services.actions.revoke(provisional.sessionToken);
    } catch (const std::exception&) {
        m_services.log(QStringLiteral("[DesktopQrPanel] Failed to revoke cancelled login: ") +
                       errorText(std::current_exception()));
    }
    try {
        if (isStored)
            co_await m_services.devices.unregisterForUser(provisional.userId);
    } catch (const std::exception&) {
        m_services.log(QStringLiteral("[DesktopQrPanel] Failed to revoke provisional device identity: ") +
                       errorText(std::current_exception()));
    }
}

void QrLoginFlow::handleFailure(std::exception_ptr failure, Step step, std::uint64_t panel) {
    if (panel != m_panel)
        return;
    auto kind = QrLoginFailure::Kind::other;
    try {
        std::rethrow_exception(failure);
    } catch (const QrLoginFailure& error) {
        kind = error.kind;
    } catch (const std::exception&) {
        // Nothing but its text matters.
    }
    // A plain failure while polling keeps the code and its timers, and the next tick asks again.
    // Otherwise the code is over. The reset must precede the change below, whose failure it would
    // wipe, and after a failed completion it also starts the revocation.
    const bool isOver = step != Step::polling || kind != QrLoginFailure::Kind::other;
    if (isOver)
        reset();
    // One new code is made unasked for each begin: the first keyReplaced leads to generate, the
    // second is shown to the user.
    if (kind == QrLoginFailure::Kind::keyReplaced && m_retries++ == 0) {
        generate();
        return;
    }
    change([&](QrLoginState& state) {
        state.failure = failure;
        state.failedStep = step;
    });
}

} // namespace vossik

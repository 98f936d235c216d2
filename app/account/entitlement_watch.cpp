/*
 * Keeps a long-poll loop that asks the service for changes behind a cursor and brings them into
 * effect. Each start has its own run number, which the loop and the snapshot task compare after
 * their requests, so a stop need not wait for them. The loop first finds out whether the service
 * offers the watch, then reads a baseline generation, then asks again and again. A change can
 * start two detached tasks beside the loop: one takes the access away, the other fetches the
 * subscription until it has caught up with the newest change.
 */
#include "account/entitlement_watch.h"

#include <algorithm>
#include <array>

namespace vossik {

using namespace std::chrono_literals;

namespace {

// findOffer() accepts a service only if it names exactly the first two. longestWait is also the
// pause after code 4009, and shortWait keeps quick answers from turning the loop into a rush of
// requests.
constexpr auto usualWait = 12'000ms;
constexpr auto longestWait = 15'000ms;
constexpr auto shortWait = 1s;

} // namespace

std::optional<EntitlementChange> EntitlementChange::fromJson(const Json& object) {
    const std::optional<bool> isChanged = boolOf(member(object, "changed"));
    const std::optional<std::int64_t> generation = intOf(member(object, "generation"));
    const std::optional<QString> access = textOf(member(object, "access_state"));
    const std::optional<bool> isSnapshotRequired = boolOf(member(object, "snapshot_required"));
    const Json* reason = member(object, "reason_code");
    const bool hasReason = reason && !reason->is_null();
    // "coalesced" has to be a boolean although its value is not kept. A reason may be absent or
    // null, but a number in its place spoils the whole record, as does an access word outside the
    // enumeration.
    if (intOf(member(object, "schema_version")) != 1 || !isChanged || !generation || *generation < 0 ||
        !access || !valueNamed<EntitlementAccessState>(*access) || !isSnapshotRequired ||
        !boolOf(member(object, "coalesced")) || (hasReason && !reason->is_string()))
        return std::nullopt;
    return EntitlementChange{.isChanged = *isChanged,
                             .generation = *generation,
                             .access = *valueNamed<EntitlementAccessState>(*access),
                             .reason = hasReason ? textOf(reason) : std::nullopt,
                             .isSnapshotRequired = *isSnapshotRequired};
}

EntitlementWatch::EntitlementWatch(Services services)
    : m_services(std::move(services)) {}

void EntitlementWatch::startEntitlementWatch() {
    stopEntitlementWatch();
    m_begun.emplace(m_services.session, m_services.airport);
    watch(m_run).detach();
}

void EntitlementWatch::stopEntitlementWatch() {
    // Raised before the waits are cleared, so that whoever they let go already finds its run
    // outdated.
    ++m_run;
    m_begun.reset();
    m_isOffered = false;
    m_cursor.reset();
    m_revoked.reset();
    m_pending.reset();
    m_isApplying = false;
    m_failures = 0;
    m_snapshotFailures = 0;
    m_waits.clear(); // which ends those who wait
}

void EntitlementWatch::stopWith(const char* line) {
    m_services.log(QStringLiteral("[EntitlementWatch] ") + QLatin1StringView(line));
    stopEntitlementWatch();
}

// The run number alone is not enough: the scope taken at the start can become outdated without
// anyone calling stop.
bool EntitlementWatch::isCurrent(std::uint64_t run) const {
    return run == m_run && m_begun && m_begun->isCurrent();
}

Task<> EntitlementWatch::watch(std::uint64_t run) {
    while (isCurrent(run)) {
        // The state alone picks the step, so one that failed is taken again in the next round
        // without further bookkeeping.
        const Task<> step = !m_isOffered ? findOffer(run) : m_cursor ? askOnce(run) : readBaseline(run);
        const std::exception_ptr failure = co_await step.failure();
        if (!failure || !isCurrent(run))
            continue;
        // Has to come before handleFailure(), which counts a transient failure in m_failures and
        // so keeps this line from being repeated at each attempt.
        if (!m_cursor && m_failures == 0)
            m_services.log(
                (m_isOffered ? QStringLiteral("[EntitlementWatch] Initial user.sub generation unavailable; "
                                              "watch will remain on the legacy refresh path: ")
                             : QStringLiteral("[EntitlementWatch] Capability discovery failed; using "
                                              "legacy refresh signals: ")) +
                errorText(failure));
        co_await handleFailure(run, failure);
    }
    // Here the scope became outdated without a stop. With another run number the state has been
    // reset already and may belong to a newer watch, which a second stop would end.
    if (run == m_run)
        stopEntitlementWatch();
}

// Stops where the service has no such watch.
Task<> EntitlementWatch::findOffer(std::uint64_t run) {
    const Json answer = co_await m_services.calls.request(QStringLiteral("system.caps"));
    if (!isCurrent(run))
        co_return;
    const Json* capabilities = member(answer, "caps");
    // Passed on before the offer is judged, so that they are heard where there is no watch too.
    if (capabilities && capabilities->is_object())
        m_services.capabilitiesRead(*capabilities);
    const Json* offer = capabilities ? member(*capabilities, "entitlement_watch") : nullptr;
    m_failures = 0;
    m_isOffered = offer && intOf(member(*offer, "schema_version")) == 1 &&
                  textOf(member(*offer, "transport")) == QStringLiteral("long_poll") &&
                  intOf(member(*offer, "default_wait_ms")) == usualWait.count() &&
                  intOf(member(*offer, "max_wait_ms")) == longestWait.count();
    // Raises m_run, by which the loop in watch() ends.
    if (!m_isOffered)
        stopEntitlementWatch();
}

Task<> EntitlementWatch::readBaseline(std::uint64_t run) {
    const Json subscription = co_await m_services.api.userSubscription(m_failures > 0);
    if (!isCurrent(run))
        co_return;
    m_cursor = entitlementGenerationOf(subscription);
    if (m_cursor) {
        m_failures = 0;
        co_return;
    }
    m_services.log(QStringLiteral(
        "[EntitlementWatch] Entitlement watch baseline has no generation; using legacy refresh "
        "until a versioned user.sub snapshot is available."));
    // backOff() gets the count before this failure: the first waits up to 1 s, the second up to 2
    // s. Then watch() comes back here, as there is still no cursor.
    co_await backOff(run, m_failures++);
}

Task<> EntitlementWatch::askOnce(std::uint64_t run) {
    const std::chrono::nanoseconds asked = m_services.clock.steady();
    const Json answer =
        co_await m_services.calls.request(QStringLiteral("user.entitlement.watch"),
                                          {{"after_generation", *m_cursor}, {"wait_ms", usualWait.count()}});
    if (!isCurrent(run))
        co_return;
    const std::optional<EntitlementChange> change = EntitlementChange::fromJson(answer);
    if (!change) {
        stopWith(
            "Entitlement watch returned a malformed schema-v1 response; watch stopped and legacy refresh "
            "remains enabled.");
        co_return;
    }
    m_failures = 0;
    // An account can lose its access without a new generation.
    const bool isRevocation =
        change->access != EntitlementAccessState::active && change->generation != m_revoked;
    // With the cursor at 7, an 8 is news. Another 7 is news only if it takes the access away and 7
    // is not yet in m_revoked; a 6 is not.
    const bool isNews = change->isChanged &&
                        (change->generation > *m_cursor || (change->generation == *m_cursor && isRevocation));
    // After news the next question follows without a pause, unless apply() is still at work.
    if (isNews)
        acceptEvent(*change, run);
    // Somebody on the way may answer at once, each time.
    if (m_isApplying || (!isNews && m_services.clock.steady() - asked < shortWait))
        co_await wait(run, shortWait);
}

// Some failures end the watch, code 4009 makes it pause, and the rest are logged and backed off
// from.
Task<> EntitlementWatch::handleFailure(std::uint64_t run, std::exception_ptr failure) {
    std::int64_t code = 0;
    bool isUnknownAction = false; // to an older service
    std::optional<SessionEnd> end;
    try {
        std::rethrow_exception(failure);
    } catch (const ProviderV3ContractIncompatibility& error) {
        // With another message the code stays 0, and the failure counts as transient below.
        if (error.message() == u"provider_v3_action_unsupported") {
            stopWith("Entitlement watch unsupported by this Core; using legacy refresh signals.");
            co_return;
        }
    } catch (const EncryptedHttpException& error) {
        code = error.code();
        isUnknownAction = isSealedRefusal(error) && code == 1004;
        end = sessionEndIn(error);
    } catch (const std::exception&) {
        // Without a code.
    }
    // The codes named here go before whatever sessionEndIn() found in the same error.
    if (code == 4001) {
        stopWith("Entitlement watch request violated the server contract; watch stopped for this session.");
    } else if (code == 4004 || isUnknownAction) {
        stopWith("Entitlement watch is unavailable for this account; using legacy refresh signals.");
    } else if (code == 4009) {
        // Leaves m_failures as it is, so the same question is asked again after 15 s without a
        // longer back-off next time.
        co_await wait(run, longestWait);
    } else if (end) {
        // Stopped before the callback; the other way round, a watch started from within it would
        // be ended at once.
        stopEntitlementWatch();
        m_services.authenticationLost(*end);
    } else {
        m_services.log(
            QStringLiteral("[EntitlementWatch] Entitlement watch transient failure%1: %2")
                .arg(code ? QStringLiteral(" (code %1)").arg(code) : QString(), errorText(failure)));
        co_await backOff(run, m_failures++);
    }
}

void EntitlementWatch::acceptEvent(const EntitlementChange& change, std::uint64_t run) {
    // The cursor moves on although nothing is applied yet. What is still to be applied is kept in
    // m_pending.
    m_cursor = change.generation;
    m_changes.emit(change);
    const bool takesAccess = change.access != EntitlementAccessState::active;
    // One teardown for each generation: a 7 that first came as active and then as banned starts
    // it, a second banned 7 does not.
    if (takesAccess && (!m_revoked || change.generation > *m_revoked)) {
        m_revoked = change.generation;
        // Detached, so that neither the loop nor the snapshot waits for the teardown. It has its
        // own copy of the change and does not look at the run, so a stop does not call it off.
        revoke(change).detach();
    }
    if (!change.isSnapshotRequired)
        return;
    // There is one place, for the newest change, since a snapshot of a later generation covers the
    // earlier ones. At the same generation a loss of access replaces an active state.
    if (!m_pending || change.generation > m_pending->generation ||
        (change.generation == m_pending->generation && takesAccess &&
         m_pending->access == EntitlementAccessState::active))
        m_pending = change;
    // A task already at work looks at m_pending again in its next round.
    if (!m_isApplying)
        apply(run).detach();
}

Task<> EntitlementWatch::revoke(EntitlementChange change) {
    // A banned account with the reason code X gives "Access revoked: banned (X)"; without a code
    // the brackets are left out.
    const QString reason = QStringLiteral("Access revoked: ") + name(change.access) +
                           (change.reason ? QStringLiteral(" (%1)").arg(*change.reason) : QString());
    // Nobody awaits this task, so its failures have to be caught and logged here.
    try {
        const TeardownResult result = co_await m_services.revokeAccess(reason);
        if (result.error || result.isStillConnected)
            m_services.log(
                QStringLiteral(
                    "[EntitlementWatch] Revocation teardown incomplete: error=%1, stillConnected=%2")
                    .arg(result.error.value_or(QStringLiteral("none")),
                         result.isStillConnected ? QStringLiteral("true") : QStringLiteral("false")));
    } catch (const std::exception&) {
        m_services.log(QStringLiteral("[EntitlementWatch] Entitlement revocation teardown failed closed: ") +
                       errorText(std::current_exception()));
    }
}

Task<> EntitlementWatch::apply(std::uint64_t run) {
    m_isApplying = true;
    while (isCurrent(run) && m_pending) {
        // A copy, because acceptEvent() can replace m_pending while the request is under way.
        const EntitlementChange change = *m_pending;
        QString problem;
        try {
            const Json subscription = co_await m_services.api.userSubscription(true);
            const std::optional<std::int64_t> generation = entitlementGenerationOf(subscription);
            // m_isApplying is left alone: a stop has already cleared it, or watch() will do so
            // once it finds the scope outdated.
            if (!isCurrent(run))
                co_return;
            // A later snapshot will do as well. If 9 arrives while 8 is being fetched, a snapshot
            // of 8 leaves 9 pending for another round, and one of 9 settles both.
            if (generation && *generation >= change.generation) {
                m_snapshotFailures = 0;
                if (m_pending && m_pending->generation <= *generation)
                    m_pending.reset();
                continue;
            }
            problem = QStringLiteral(
                          "Entitlement snapshot did not safely apply generation %1; keeping the previous "
                          "applied cursor.")
                          .arg(change.generation);
        } catch (const std::exception&) {
            problem =
                QStringLiteral("Entitlement snapshot refresh failed: ") + errorText(std::current_exception());
        }
        if (!isCurrent(run))
            co_return;
        m_services.log(QStringLiteral("[EntitlementWatch] ") + problem);
        // Counted apart from m_failures, which each good answer in askOnce() sets back to 0 and
        // which would keep this back-off short.
        co_await backOff(run, m_snapshotFailures++);
    }
    // An older run must not clear the flag, which may by now belong to the task of a newer one.
    if (run == m_run)
        m_isApplying = false;
}

// Any time up to the base, so that clients which failed together do not come back together.
Task<> EntitlementWatch::backOff(std::uint64_t run, int failures) {
    constexpr std::array<std::chrono::milliseconds, 10> bases = {1s,  2s,  4s,   8s,   16s,
                                                                 30s, 60s, 120s, 300s, 600s};
    // No failures before this one gives 1 s, four give 16 s, and nine or more stay at 600 s.
    const auto base = bases[std::min<std::size_t>(failures, bases.size() - 1)];
    // For a base of 1 s the draw is below 1001 ms. If it gives 0, wait() returns at once.
    return wait(run, std::chrono::milliseconds(
                         m_services.random.below(static_cast<std::uint64_t>(base.count()) + 1)));
}

Task<> EntitlementWatch::wait(std::uint64_t run, std::chrono::milliseconds time) {
    if (time <= 0ms || !isCurrent(run))
        co_return;
    // The loop and apply() can wait at the same time. In a list, adding or removing one wait
    // leaves references to the others valid.
    m_waits.emplace_back();
    Wait& wait = m_waits.back();
    wait.timer = m_services.clock.after(time, [end = wait.end] { end.complete(); });
    // Not kept here, so that the wait ends when the watch goes.
    const Task<> ended = wait.end.task();
    co_await ended;
    // Looked up by completion and not through `wait`, which a stop may have removed in the
    // meantime.
    std::erase_if(m_waits, [](const Wait& wait) { return wait.end.isCompleted(); });
}

} // namespace vossik

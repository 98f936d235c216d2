/*
 * Asks the service for changed bundles at intervals, has the core take them, and records how far
 * it got. `tickNow` joins the question under way or queues a new one through `run`; `tick` sends
 * the cursors, settles the kill switch, and passes a Batch through `loadAndActivate` and `keep`.
 * `replayConfirmed` goes from the journal back to the core before a connect. The account can
 * change during a wait, so these steps compare its generation afterwards and drop what belongs to
 * the former one.
 */
#include "bundles/bundle_fetcher.h"

#include "base/regex.h"
#include "base/text.h"

#include <algorithm>

namespace vossik {

using namespace std::chrono_literals;

// What came with one answer, and how far the core has taken it.
struct BundleFetcher::Batch {
    // `keep` uses this both as the start for the new cursors and as the list of kinds that the
    // answer may touch.
    BundleCursors since; // as asked, for each kind
    BundleFetchResponse answer;
    BundleCursors reached;     // by what the core has taken
    BundleCursors heldCursors; // of kinds of which something is missing: these come again
    // Those activated and not expired, which are the ones that go into the journal.
    std::map<QString, Envelopes> liveByKind;
    int staged = 0;
    int activationsAttempted = 0;
    int activationsSucceeded = 0;
};

namespace {

constexpr auto usualPause = 300s;

std::chrono::seconds longestPauseAfter(int failures) {
    constexpr auto limit = 3600s;
    // Doubles from one minute: 60 s after the first failure, 120 s after the second, 1920 s after
    // the sixth. The seventh would give 3840 s and is cut to 3600 s. Capping the exponent at 6
    // keeps the shift small however many failures follow; the count must be at least 1.
    return std::min(60s * (std::int64_t(1) << std::min(failures - 1, 6)), std::chrono::seconds(limit));
}

// The entries that the new ones take the place of; the oldest ordinary ones go when there are too many.
Envelopes mergeBatchIntoJournal(Envelopes journal, const QStringList& replaced,
                                const std::map<QString, Envelopes>& live, const QStringList& skipped) {
    const auto add = [&journal, &live](const QString& kind) {
        if (const auto entries = live.find(kind); entries != live.end())
            journal.insert(journal.end(), entries->second.begin(), entries->second.end());
    };
    // All entries of a replaced kind go, even if nothing live takes their place; so a kind that no
    // longer has bundles vanishes from the journal.
    std::erase_if(journal, [&](const Json& entry) { return replaced.contains(payloadKind(entry)); });
    for (const QString& kind : replaced)
        add(kind);
    // For a skipped kind the batch is not the full set, so entries give way by bundle id alone. If
    // the journal has x1 and x2 and the batch brings x2, the old x1 stays.
    for (const QString& kind : skipped) {
        if (replaced.contains(kind))
            continue;
        std::erase_if(journal, [&](const Json& entry) {
            const auto entries = live.find(kind);
            return payloadKind(entry) == kind && entries != live.end() &&
                   std::ranges::find(entries->second, bundleId(entry), bundleId) != entries->second.end();
        });
        add(kind);
    }
    // False sorts before true, so ordinary entries come first by sequence and kill switches last.
    // Cutting from the front then takes the ordinary entries with the lowest numbers before it
    // reaches a switch.
    std::ranges::sort(journal, {}, [](const Json& entry) {
        return std::pair(payloadKind(entry) == killSwitchKind, sequenceOf(entry));
    });
    if (journal.size() > ConfirmedJournal::mostEnvelopes)
        journal.erase(journal.begin(), journal.end() - ConfirmedJournal::mostEnvelopes);
    return journal;
}

} // namespace

// The members are built from `m_services`, because `services` has been moved from by then; the
// base class takes its part before that.
BundleFetcher::BundleFetcher(Services services)
    : AccountBound(services.accountBound)
    , m_services(std::move(services))
    , m_account(m_services.runtime, m_services.preferences, m_services.supportFolder, m_services.clock,
                m_services.log)
    , m_authority(m_services.core, m_services.runtime, m_account, m_services.log) {}

// --- The account ---

Task<> BundleFetcher::enterAccount(QString accountHash, QString airportId) {
    // The identity copies both texts before the next line moves them away.
    m_services.runtime.updateClientIdentity({.authAccountHash = accountHash, .airportId = airportId});
    return m_account.setAuthScope(std::move(accountHash), std::move(airportId));
}

Task<> BundleFetcher::leaveAccount() {
    // The line is logged once for a running fetcher. Clearing the flag also stops a `run` that is
    // still waiting for its turn.
    if (std::exchange(m_isRunning, false))
        log(QStringLiteral("stopped: attempts=%1 success=%2 fail=%3 staged=%4 activations=%5")
                .arg(m_counts.attempts)
                .arg(m_counts.successes)
                .arg(m_counts.failures)
                .arg(m_counts.staged)
                .arg(m_counts.activations));
    m_timer.cancel();
    m_consecutiveFailures = 0;
    m_services.runtime.forgetClient();
    return m_account.clearAuthScope();
}

// To be asked after a wait, with the generation noted before it; the line is logged only when the
// account has changed.
bool BundleFetcher::isSuperseded(std::uint64_t generation, const char* line) const {
    if (generation == m_account.generation())
        return false;
    log(QLatin1StringView(line));
    return true;
}

// --- When it asks ---

std::optional<QStringList> BundleFetcher::supportedPayloadKinds() const {
    const Json* const capability = m_services.core.bundleRuntimeCapability();
    // None means a core without the feature; an empty list means one that has it but names no
    // kinds, and `start` accepts that.
    if (!capability)
        return std::nullopt;
    QStringList kinds;
    if (const Json* const known = member(*capability, "payload_kinds"); known && known->is_object())
        for (const auto& [kind, versions] : known->items())
            kinds += QString::fromStdString(kind);
    return kinds;
}

bool BundleFetcher::start() {
    // May be called again at will: a running fetcher answers true, and one without an account does
    // not start.
    if (m_isRunning || !m_account.hasAuthScope())
        return m_isRunning;
    const std::optional<QStringList> kinds = supportedPayloadKinds();
    if (!kinds) {
        log(QStringLiteral(
            "start skipped: kernel does not advertise bundle_runtime capability (pre-v1.5 core)"));
        if (m_services.core.isLoaded()) // it never asks whether a switch of an earlier run still holds
            m_services.runtime.markRemoteClearNeedsNewerCore();
        return false;
    }
    log(QStringLiteral("started: interval=300s supported_kinds=%1 since_seq=%2")
            .arg(kinds->size())
            .arg(minCursor(cursors())));
    return m_isRunning = true;
}

BundleCursors BundleFetcher::cursors() const {
    return m_account.resolveCursors(supportedPayloadKinds().value_or(QStringList()));
}

Task<> BundleFetcher::tickNow() {
    if (!start())
        co_return;
    // Callers for the same account share the tick under way. After a change of account a new one
    // is queued behind the old, instead of being taken for it.
    if (!m_tick || m_tick->isFinished() || m_tickGeneration != m_account.generation()) {
        m_tickGeneration = m_account.generation();
        m_tick = run(m_tick);
    }
    co_await *m_tick;
}

void BundleFetcher::retryNow() {
    // Without a failure behind it the usual timer is enough, so nothing is asked.
    if (m_isRunning && m_consecutiveFailures > 0)
        tickNow().detach();
}

// One at a time, also when the one before was for another account.
Task<> BundleFetcher::run(std::optional<Task<>> previous) {
    if (previous)
        co_await previous->end();
    co_await m_account.restored();
    // The account may have been left during the waits above.
    if (!m_isRunning)
        co_return;
    // Set anew by each run, so a question asked by hand moves the next one to 300 s later and
    // replaces a pending retry. It must come before `tick`, whose failure puts a single retry in
    // its place.
    m_timer = m_services.clock.every(usualPause, [this] { tickNow().detach(); });
    co_await tick();
}

// Any time up to the longest one, so that clients that failed together do not come back together.
void BundleFetcher::retryLater(const QString& error) {
    ++m_counts.failures;
    const std::chrono::seconds longest = longestPauseAfter(++m_consecutiveFailures);
    // Drawn in milliseconds: after the first failure anything from 0 up to a minute. The log shows
    // whole seconds, rounded down, so a pause of 900 ms reads as 0s.
    const std::chrono::milliseconds pause(
        m_services.random.below(std::chrono::milliseconds(longest).count() + 1));
    log(QStringLiteral(
            "fetch failed (attempt %1, consecutive=%2): %3; next retry in %4s (full-jitter ceiling=%5s)")
            .arg(QString::number(m_counts.attempts), QString::number(m_consecutiveFailures), error,
                 QString::number(pause / 1s), QString::number(longest.count())));
    // Takes the place of the repeating timer until the next run sets that again.
    m_timer = m_services.clock.after(pause, [this] { tickNow().detach(); });
}

// --- One question and its answer ---

Task<> BundleFetcher::tick() {
    const std::uint64_t generation = m_account.generation();
    ++m_counts.attempts;
    constexpr char discarded[] = "discarded response from superseded auth scope";
    Batch batch{.since = cursors()};
    try {
        batch.answer = BundleFetchResponse::fromJson(co_await m_services.calls.request(
            QStringLiteral("user.bundle_runtime_fetch"), request(batch.since)));
    } catch (const std::exception&) {
        // A failure for the former account must not count against the new one or replace its
        // timer.
        if (!isSuperseded(generation, discarded))
            retryLater(errorText(std::current_exception()));
        co_return;
    }
    if (isSuperseded(generation, discarded))
        co_return;

    // First the switch that holds: the answer may end it and bring the next one.
    if (m_services.runtime.refreshStatus().running)
        co_await m_authority.journalKernelPolicy();
    // The account may have changed while the policy was journaled; then the state in this answer
    // is not applied at all.
    const bool isObeyed = generation == m_account.generation() &&
                          co_await m_authority.applyServerKillSwitchState(batch.answer.killSwitch);
    // Leaving here moves no cursor, so the same is asked for again.
    if (isSuperseded(generation, discarded) || !isObeyed)
        co_return;
    // Counted once the service has answered and its switch state is applied. Bundles that the core
    // then rejects cause no early retry; they wait for the usual timer.
    ++m_counts.successes;
    m_consecutiveFailures = 0;

    const bool isEmpty = batch.answer.envelopes.empty();
    if (!isEmpty) {
        std::optional<Batch> taken = co_await loadAndActivate(std::move(batch));
        if (!taken)
            co_return;
        batch = std::move(*taken);
    }
    // Must precede `keep`, which asks nothing about a missing switch. An empty answer then leaves
    // the cursors alone while the doubt lasts; one with envelopes is still recorded.
    m_account.isKillSwitchConfirmationPending = mayLackSwitch(batch);
    if (isEmpty && m_account.isKillSwitchConfirmationPending)
        co_return;
    // Built now, because the batch is moved away in the next step.
    const QString summary =
        QStringLiteral("cycle complete: staged=%1 activations_succeeded=%2/%3 next_since_seq=")
            .arg(batch.staged)
            .arg(batch.activationsSucceeded)
            .arg(batch.activationsAttempted);
    co_await keep(std::move(batch));
    // Where the service has issued the switch that holds anew, the core decides anew.
    const std::optional<KillSwitchOwner> held = m_services.runtime.currentKillSwitchOwner();
    const std::optional<KillSwitchOwner> next = m_account.journaledSwitch();
    // Same switch but another number: if the core holds sequence 4 and the journal has sequence 6
    // of the same id, the old hold is let go.
    if (generation == m_account.generation() && held && next && next->switchId == held->switchId &&
        !m_account.holds(*held))
        m_services.runtime.releaseUnlessReported();
    if (!isEmpty)
        log(summary + QString::number(minCursor(cursors())));
}

// Whether the service may have stopped this client by a switch that has not arrived.
bool BundleFetcher::mayLackSwitch(const Batch& batch) const {
    // A switch that already stops the client cannot be the missing one.
    if (m_services.runtime.isKillSwitchEngaged())
        return false;
    // A held cursor means that something of this kind came but was not taken.
    if (batch.heldCursors.contains(killSwitchKind))
        return true;
    const std::optional<KillSwitchState>& state = batch.answer.killSwitch;
    const bool isKnown = batch.liveByKind.contains(killSwitchKind) || m_account.journaledSwitch();
    // A stated "engaged" raises the doubt only if no such switch is known here. Without a
    // statement an empty answer keeps an earlier doubt, and one with envelopes ends it.
    return state ? state->isEngaged && !isKnown
                 : batch.answer.envelopes.empty() && m_account.isKillSwitchConfirmationPending;
}

Json BundleFetcher::request(const BundleCursors& since) const {
    Json kinds = Json::array();
    Json cursors = Json::object();
    for (const auto& [kind, cursor] : since) {
        kinds.push_back(kind);
        cursors[key(kind)] = cursor;
    }
    // The single number must not skip anything, so it is the lowest: a at 7 and b at 3 give 3. The
    // numbers by kind stand beside it in `since_sequence`.
    Json request = {{"since_seq", minCursor(since)}, {"payload_kinds", kinds}};
    if (!since.empty())
        request["since_sequence"] = cursors;
    if (const QString channel = resolveBuildChannel(); !channel.isEmpty())
        request["build_channel"] = channel;
    if (const std::optional<Json> runtime = runtimeCapabilityForServer())
        request["bundle_runtime"] = *runtime;
    return request;
}

// That of the build, else that of the core.
QString BundleFetcher::resolveBuildChannel() const {
    static const QStringList known = {QStringLiteral("appstore"), QStringLiteral("testflight"),
                                      QStringLiteral("internal"), QStringLiteral("direct"),
                                      QStringLiteral("unknown")};
    const Json* const capability = m_services.core.bundleRuntimeCapability();
    const std::optional<QString> ofCore =
        capability ? textOf(member(*capability, "build_channel")) : std::nullopt;
    // The first recognised name wins: " Direct " becomes "direct", while a name not in the list
    // falls through to that of the core. "unknown" is in the list, so it counts as an answer.
    for (const QString& channel : {m_services.buildChannel, ofCore.value_or(QString())})
        if (const QString name = trimmed(channel).toLower(); known.contains(name))
            return name;
    return {};
}

std::optional<Json> BundleFetcher::runtimeCapabilityForServer() const {
    // Three numbers without leading zeros, then optional suffixes: "1.5.0" and "1.5.0-rc.1" match,
    // "1.5" and "01.5.0" do not.
    static const QRegularExpression semanticVersion = regex(
        uR"(^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)(?:-[0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*)?(?:\+[0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*)?$)");
    const Json* const capability = m_services.core.bundleRuntimeCapability();
    if (!capability)
        return std::nullopt;
    QString version =
        trimmed(asText(member(*capability, "kernel_version")).value_or(m_services.core.coreVersion()));
    // "v1.5.0" would not match the pattern; "1.5.0" does.
    if (version.startsWith(u'v'))
        version.remove(0, 1);
    Json kinds = Json::object();
    if (const Json* const known = member(*capability, "payload_kinds"); known && known->is_object())
        for (const auto& [kind, versions] : known->items()) {
            // Either spelling is read, and the longer one is sent. A kind that lacks one of its
            // bounds is left out.
            const auto least = intOf(firstMember(versions, {"min_version", "min"}));
            const auto greatest = intOf(firstMember(versions, {"max_version", "max"}));
            if (least && greatest)
                kinds[kind] = {{"min_version", *least}, {"max_version", *greatest}};
        }
    // A report without a proper version or without kinds is not sent at all.
    if (!semanticVersion.match(version).hasMatch() || kinds.empty())
        return std::nullopt;
    Json result = {{"kernel_version", version}, {"payload_kinds", kinds}};
    for (const char* name : {"ir_runtime", "outbound_chain"})
        if (const Json* const value = member(*capability, name); value && value->is_object())
            result[name] = *value;
    return result;
}

// None when the answer is to be left as it is.
Task<std::optional<BundleFetcher::Batch>> BundleFetcher::loadAndActivate(Batch batch) {
    const std::uint64_t generation = m_account.generation();
    const std::size_t count = batch.answer.envelopes.size();
    try {
        // The whole answer is loaded in one call before anything is activated; a negative result
        // rejects it as a whole, and the cursors stay.
        batch.staged = co_await m_services.runtime.loadMany(batch.answer.envelopes);
    } catch (const std::exception&) {
        log(QStringLiteral("loadMany threw (envelope_count=%1): %2")
                .arg(QString::number(count), errorText(std::current_exception())));
        co_return std::nullopt;
    }
    if (isSuperseded(generation, "discarded staged batch from superseded auth scope"))
        co_return std::nullopt;
    if (batch.staged < 0) {
        log(QStringLiteral("loadMany rejected: rc=%1 envelopes=%2").arg(batch.staged).arg(count));
        co_return std::nullopt;
    }
    m_counts.staged += batch.staged;

    batch.reached = batch.since;
    for (const Json& envelope : batch.answer.envelopes) {
        const QString kind = payloadKind(envelope);
        // It cannot be told which kind such an envelope belongs to, so every requested kind is
        // held where it was asked from. Envelopes after it are then skipped by the check below.
        if (!batch.since.contains(kind)) {
            batch.heldCursors = batch.since;
            log(QStringLiteral("malformed payload_kind; holding all requested cursors"));
            continue;
        }
        // After a gap nothing later of that kind is taken. With 5, 6 and 7 and a failure at 6, the
        // kind is held at 5 and 7 is not activated, so both come again.
        if (batch.heldCursors.contains(kind))
            continue;
        // -1 keeps a missing number apart from a real 0, which `sequenceOf` would not.
        const std::int64_t sequence = numberOf(member(envelope, "sequence")).value_or(-1);
        QString problem;
        if (sequence < 0) {
            problem = QStringLiteral("malformed sequence payload_kind=") + kind;
        } else if (bundleId(envelope).isEmpty()) {
            problem = QStringLiteral("missing bundle_id payload_kind=") + kind;
        } else {
            ++batch.activationsAttempted;
            problem = co_await activate(bundleId(envelope));
        }
        // Done at once and not after the loop, which may still be left early when the account
        // changes.
        if (kind == killSwitchKind && problem.isEmpty() && generation == m_account.generation())
            co_await m_authority.journalKernelPolicy();
        if (isSuperseded(generation, "stopped activation after auth scope changed"))
            co_return std::nullopt;
        if (!problem.isEmpty()) {
            batch.heldCursors[kind] = batch.reached[kind];
            log(problem);
            continue;
        }
        ++batch.activationsSucceeded;
        ++m_counts.activations;
        // An expired envelope still counts as taken and raises the cursor, but it does not enter
        // the journal.
        if (isLive(envelope, m_services.clock.now()))
            batch.liveByKind[kind].push_back(envelope);
        // The envelopes need not come in order, and a lower number must not take the cursor back.
        batch.reached[kind] = std::max(batch.reached[kind], sequence);
    }
    co_return batch;
}

// An empty text means success. Codes and exceptions both become text, so one bad bundle holds its
// own kind and the others go on.
Task<QString> BundleFetcher::activate(QString bundleId) {
    try {
        const int code = co_await m_services.runtime.activate(bundleId);
        co_return code == 0
            ? QString()
            : QStringLiteral("activate rc=%1 bundle_id=%2").arg(QString::number(code), bundleId);
    } catch (const std::exception&) {
        co_return QStringLiteral("activate threw bundle_id=%1: %2")
            .arg(bundleId, errorText(std::current_exception()));
    }
}

// The journal first: who is killed in between asks for the same again.
Task<> BundleFetcher::keep(Batch batch) {
    const std::uint64_t generation = m_account.generation();
    const BundleFetchResponse& answer = batch.answer;
    const bool isEmpty = answer.envelopes.empty();
    QStringList replaced;
    const auto replace = [&](const QString& kind) {
        // Limited to kinds that were asked for and wholly taken; an incomplete kind keeps its old
        // entries.
        if (batch.since.contains(kind) && !batch.heldCursors.contains(kind) && !replaced.contains(kind))
            replaced += kind;
    };
    const auto replaceOrdinary = [&](const QString& kind) {
        // A kill switch is not displaced by a mere cursor or an expired envelope, only by a live
        // switch, as seen below. Skipped kinds are merged by id instead.
        if (kind != killSwitchKind && !answer.skippedKinds.contains(kind))
            replace(kind);
    };
    for (const Json& envelope : answer.envelopes)
        replaceOrdinary(payloadKind(envelope));
    // A kind with a cursor but no envelopes has changed and now has nothing, so its old entries
    // must go too.
    for (const auto& [kind, cursor] : answer.nextSince)
        replaceOrdinary(kind);
    if (batch.liveByKind.contains(killSwitchKind))
        replace(killSwitchKind);

    Envelopes journal =
        mergeBatchIntoJournal(m_account.journal(), replaced, batch.liveByKind, answer.skippedKinds);
    // If the disk refuses the journal, the kinds in it start again from 0. Both maps are set,
    // because the last loop takes the greater of the two and would otherwise bring the old cursor
    // back.
    if (!co_await m_account.setJournal(std::move(journal), isEmpty ? "empty snapshot journal write failed"
                                                                   : "confirmed journal write failed"))
        for (const QString& kind : replaced)
            batch.since[kind] = batch.heldCursors[kind] = 0;
    if (isSuperseded(generation, "discarded cursor persist from superseded scope"))
        co_return;

    BundleCursors next = batch.since;
    const auto raise = [&next](const QString& kind, std::int64_t cursor) {
        // Kinds that were not asked for are ignored, and a cursor does not fall here.
        if (const auto known = next.find(kind); known != next.end())
            known->second = std::max(known->second, cursor);
    };
    for (const auto& [kind, cursor] : answer.nextSince)
        raise(kind, cursor);
    for (const Json& envelope : answer.envelopes)
        raise(payloadKind(envelope), sequenceOf(envelope));
    // The number without a kind can be assigned only when a single kind was asked for.
    if (next.size() == 1)
        raise(next.begin()->first, answer.nextSinceSeq.value_or(0));
    // Last, so that it overrides what was raised: asked from 4, with 5 taken, 6 failed and the
    // service naming 7, the cursor becomes 5.
    for (const auto& [kind, cursor] : batch.heldCursors)
        next[kind] = std::max(cursor, batch.since[kind]);
    co_await m_account.setCursors(std::move(next), isEmpty ? "empty_fetch" : "load_activate_complete");
}

// --- Before a connect ---

Task<bool> BundleFetcher::replayConfirmed() {
    // The result tells whether the client may connect: false while a kill switch holds.
    co_await m_account.restored();
    const BundleRuntimeService& runtime = m_services.runtime;
    if (!m_account.hasAuthScope() || !m_services.core.bundleRuntimeCapability())
        co_return !runtime.isKillSwitchEngaged();
    const std::uint64_t generation = m_account.generation();
    // Without a session nothing can be replayed, so the journal itself is consulted: one entry
    // that stops this client is enough for a no.
    if (!co_await m_services.runtime.recoverBundleSession())
        co_return !runtime.isKillSwitchEngaged() &&
            std::ranges::none_of(m_account.journal(),
                                 [this](const Json& entry) { return m_account.stopsClient(entry); });
    if (generation == m_account.generation())
        co_await m_authority.journalKernelPolicy();
    // A copy, because `replay` may take entries out of the journal during the loop.
    const Envelopes journal = m_account.journal();
    for (const Json& entry : journal)
        if (generation == m_account.generation())
            co_await replay(entry);
    // The service may have lifted the switch, or may still owe one, so it is asked before the
    // answer is given.
    if (m_account.isKillSwitchConfirmationPending || runtime.isKillSwitchEngaged())
        co_await tickNow();
    co_return !runtime.isKillSwitchEngaged();
}

Task<> BundleFetcher::replay(Json envelope) {
    const std::uint64_t generation = m_account.generation();
    const QString kind = payloadKind(envelope);
    const bool isSwitch = isEngagedKillSwitch(envelope);
    // The core never had it from the service, and may have forgotten it.
    if (isJournalOnly(envelope) && !m_services.runtime.isKillSwitchEngaged() &&
        m_account.stopsClient(envelope))
        m_services.runtime.applyJournaledKillSwitch(envelope);
    // These do not go to the core: what has expired, what the client wrote itself, what the core
    // does not support, and a further switch while one already holds.
    if (!isLive(envelope, m_services.clock.now()) || isJournalOnly(envelope) ||
        !supportedPayloadKinds().value_or(QStringList()).contains(kind) ||
        (isSwitch && m_services.runtime.isKillSwitchEngaged()))
        co_return;
    bool isDone = false;
    try {
        const QString id = bundleId(envelope);
        // Left to right: an entry without an id is not loaded, and one that was rejected is not
        // activated.
        isDone = !id.isEmpty() && co_await m_services.runtime.loadMany(Json::array({envelope})) >= 0 &&
                 co_await m_services.runtime.activate(id) == 0;
    } catch (const std::exception&) {
        log(QStringLiteral("confirmed replay failed: ") + errorText(std::current_exception()));
    }
    // After a change of account the journal is another one and must not be pruned.
    if (isDone || generation != m_account.generation())
        co_return;
    // A switch that failed to replay stays in the journal. The mark makes its kind be asked for
    // from 0, and `replayConfirmed` asks at once.
    if (isSwitch) {
        m_account.isKillSwitchConfirmationPending = true;
        co_return;
    }
    // Other bundles are dropped together with the cursor of their kind; if the cursor stayed, the
    // service would take the lost entry for known and not send it again.
    Envelopes journal = m_account.journal();
    std::erase(journal, envelope);
    m_account.forgetCursor(kind);
    co_await m_account.setJournal(std::move(journal), "confirmed replay prune failed");
}

} // namespace vossik

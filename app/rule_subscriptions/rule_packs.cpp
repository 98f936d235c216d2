/*
 * Produces the rule packs for a connection: the pack of each enabled subscription with the user's
 * pending edits laid over it. Workers go through loadCurrent, which prefers the snapshot in
 * memory, then the disk, then the service, and through fallBack when that fails. Snapshots in the
 * shared state remember the digest and the edits they contain, so that an edit is not applied
 * twice. Scope and state can change during a wait, which is why the code checks the one and looks
 * up the other again afterwards.
 */
#include "rule_subscriptions/rule_packs.h"

#include "base/text.h"
#include "foundation/crypto.h"

namespace vossik {

using namespace std::chrono_literals;

// --- All of them ---

Task<QList<EditableSnapshot>> RulePacks::materializeAll(RuleScope scope) {
    constexpr std::size_t atOnce = 3;
    const auto end = m_services.clock.steady() + 25s;
    // Whatever does not come leaves the time to do without it.
    const auto batch = std::make_shared<Batch>(Batch{.end = end - 1s});
    for (const RuleSubscription& subscription : m_services.state.rules(scope).shownSubscriptions())
        if (subscription.isEnabled)
            batch->subscriptions += subscription;
    // Sized once, so that workers can write to their places side by side and the order of the
    // subscriptions survives, whichever finishes first.
    batch->snapshots.resize(std::size_t(batch->subscriptions.size()));

    std::vector<Task<>> workers;
    for (std::size_t i = 0; i < std::min(atOnce, batch->snapshots.size()); ++i) {
        workers.push_back(loadNext(scope, batch));
        workers.back().ignoreFailure(); // the first one counts
    }
    for (const Task<>& worker : workers) {
        // The workers share one deadline: if the first takes 20 seconds, the next has 5 more. max
        // keeps the limit from turning negative.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - m_services.clock.steady());
        if (!co_await LimitedAwaiter(m_services.clock, worker, std::max(left, 0ms)))
            throw RuleConnectBlocked(QStringLiteral("规则订阅加载超时，已取消本次连接以避免规则缺失"));
    }
    // They have all ended by now, so this serves to rethrow a failure, such as that of a blocking
    // rule without a usable pack.
    for (const Task<>& worker : workers)
        co_await worker;
    scope.ensureCurrent();
    QList<EditableSnapshot> loaded;
    // A place without a snapshot belongs to a subscription that fallBack has skipped.
    for (std::optional<EditableSnapshot>& snapshot : batch->snapshots)
        if (snapshot)
            loaded += *std::move(snapshot);
    co_return loaded;
}

// The batch is shared because a worker may still be running when materializeAll has given up and
// thrown.
Task<> RulePacks::loadNext(RuleScope scope, std::shared_ptr<Batch> batch) {
    while (batch->next < batch->snapshots.size()) {
        // Claimed before the co_await, so that no other worker takes the same place. With five
        // subscriptions the workers begin with 0, 1 and 2, and the first to finish takes 3.
        const std::size_t place = batch->next++;
        batch->snapshots[place] =
            co_await materializeForConnect(scope, batch->subscriptions[qsizetype(place)], batch->end);
    }
}

// --- One of them ---

static Task<QByteArray> encoded(RoutingRulesPack pack) {
    // Read before the pack is moved into the job.
    const qsizetype count = pack.entryCount();
    return workOnRules(count, [pack = std::move(pack)] { return pack.encodeBinary(); });
}

// The pointer leads into a map from which forget can erase, so callers copy the snapshot before
// they wait.
const EditableSnapshot* RulePacks::snapshotOf(const RuleScope& scope, const QString& subscriptionId) const {
    const std::map<QString, EditableSnapshot>& snapshots = m_services.state.rules(scope).snapshots;
    const auto found = snapshots.find(subscriptionId);
    return found == snapshots.end() ? nullptr : &found->second;
}

// Edits that the service has confirmed since are in its new pack alone. Null when there is none.
static const RuleSubscription* newerOf(const AirportRules& rules, const RuleSubscription& subscription) {
    const RuleSubscription* present = findSubscription(rules.subscriptions, subscription.id);
    return present && present->sha256 != subscription.sha256 ? present : nullptr;
}

Task<std::optional<EditableSnapshot>> RulePacks::materializeForConnect(RuleScope scope,
                                                                       RuleSubscription subscription,
                                                                       std::chrono::nanoseconds end) {
    Task<EditableSnapshot> loading = loadCurrent(scope, subscription, end);
    const std::exception_ptr failure = co_await loading.failure();
    if (!failure)
        co_return co_await std::move(loading);
    // Another try makes sense when the service has announced a different digest meanwhile. It gets
    // the same deadline, so retries do not lengthen the connection.
    if (const RuleSubscription* newer = newerOf(m_services.state.rules(scope), subscription))
        co_return co_await materializeForConnect(scope, *newer, end);
    co_return co_await fallBack(scope, subscription, failure);
}

Task<EditableSnapshot> RulePacks::loadCurrent(RuleScope scope, RuleSubscription subscription,
                                              std::chrono::nanoseconds end) {
    const AirportRules& rules = m_services.state.rules(scope);
    EditableSnapshot snapshot{.subscription = subscription};
    const EditableSnapshot* known = snapshotOf(scope, subscription.id);
    // The same digest means the same pack, whatever else of the subscription has changed. The
    // edits come along so that they are not applied a second time.
    if (known && known->subscription.sha256 == subscription.sha256)
        snapshot = {subscription, known->pack, known->edits, {}};
    // While edits are on their way the service has a new pack after each of them; this one has them all. It
    // still counts as the older one, so that the new one is fetched and kept in the end.
    else if (known && rules.sending.contains(subscription.id) && known->successor == subscription.sha256)
        snapshot = *known;
    else if (const PendingRuleCreation* creation = rules.pendingCreationFor(subscription.id))
        snapshot.pack = co_await materializeEntries(scope, creation->localEntries);
    else {
        snapshot.pack = co_await load(scope, subscription, end);
        // The service may have announced another pack during the download; this one would then
        // lack the edits confirmed since.
        if (const RuleSubscription* newer = newerOf(m_services.state.rules(scope), subscription))
            co_return co_await loadCurrent(scope, *newer, end);
        // The pack just loaded contains the confirmed edits. Noting them here keeps
        // applyPendingMutations from laying them over it again.
        for (const PendingRuleMutation& edit : m_services.state.rules(scope).mutationsOf(subscription.id))
            if (edit.isConfirmed)
                snapshot.edits.insert(edit.operationId);
    }
    snapshot = co_await applyPendingMutations(scope, std::move(snapshot));
    // Must follow applyPendingMutations, which stores the snapshot: the stored one keeps the
    // digest that its pack came from, while the returned one carries the present subscription. The
    // other way round, an older pack would be stored as the new one.
    snapshot.subscription = subscription;
    setLocalError(scope, subscription.id, std::nullopt);
    co_return snapshot;
}

// From the disk if the newest are there, or else from the service.
Task<RoutingRulesPack> RulePacks::load(RuleScope scope, RuleSubscription subscription,
                                       std::chrono::nanoseconds end) {
    std::optional<EditableSnapshot> kept = co_await m_services.storage.readPack(scope, subscription);
    scope.ensureCurrent();
    // Without an announced digest nothing on the disk can count as the newest, so the service is
    // asked.
    if (kept && !subscription.sha256.isEmpty() && kept->subscription.sha256 == subscription.sha256) {
        co_await dropConfirmedEdits(scope, subscription);
        co_return std::move(kept->pack);
    }
    if (kept) {
        log(QStringLiteral("cached blob sha mismatch for %1, re-downloading").arg(subscription.id));
        // try_emplace leaves a snapshot that is already in memory as it is, along with the edits
        // laid over it.
        m_services.state.rules(scope).snapshots.try_emplace(subscription.id,
                                                            *std::move(kept)); // to fall back on
    }

    const Task<RoutingRulesPack> fetching = fetch(scope, subscription);
    // At most 20 seconds, and less when the deadline is nearer: with 14 seconds left it waits 14,
    // past the deadline 0.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - m_services.clock.steady());
    if (co_await LimitedAwaiter(m_services.clock, fetching, std::clamp(left, 0ms, 20'000ms)))
        co_return co_await fetching;
    // Nobody awaits the download after this, so its own failure is dropped and the caller hears of
    // the timeout alone.
    fetching.ignoreFailure();
    throw TimeoutError(QStringLiteral("the rules did not come in time"));
}

// The last good version, unless it would let something through that is to be blocked now.
Task<std::optional<EditableSnapshot>> RulePacks::fallBack(RuleScope scope, RuleSubscription subscription,
                                                          std::exception_ptr failure) {
    const QString trouble = QStringLiteral("materialization failed for %1 (%2): %3; ")
                                .arg(subscription.id, subscription.name, errorText(failure));
    if (const EditableSnapshot* known = snapshotOf(scope, subscription.id)) {
        EditableSnapshot lastGood = co_await applyPendingMutations(scope, *known);
        // Turned down in one case: the old version does not block, but the present subscription
        // does. An old version that blocks is taken even if the present one no longer does.
        if (lastGood.isBlocking() || !subscription.isBlocking()) {
            log(trouble + QStringLiteral("retaining last-known-good sha=") + lastGood.subscription.sha256);
            setLocalError(scope, subscription.id, LocalRuleTrouble::olderVersion);
            // The old rules go out under the present subscription. The log line above needs the
            // old digest, so it has to come first.
            lastGood.subscription = subscription;
            co_return lastGood;
        }
    }
    setLocalError(scope, subscription.id, LocalRuleTrouble::notInForce);
    // This exception passes through the worker and materializeAll and ends the whole connection,
    // whereas a subscription that does not block is merely left out below.
    if (subscription.isBlocking())
        throw RuleConnectBlocked(
            QStringLiteral("拦截规则“%1”不可用，已取消本次连接以避免放行").arg(subscription.name));
    log(trouble + QStringLiteral("non-blocking subscription skipped"));
    co_return std::nullopt;
}

// The result is not returned; applyPendingMutations keeps it in the state. By successor
// loadCurrent recognises the snapshot as up to date while edits are still being sent.
Task<> RulePacks::layEditsOver(RuleScope scope, QString subscriptionId, QString successor) {
    if (const EditableSnapshot* known = snapshotOf(scope, subscriptionId)) {
        EditableSnapshot snapshot = *known;
        snapshot.successor = successor;
        co_await applyPendingMutations(scope, std::move(snapshot));
    }
}

Task<EditableSnapshot> RulePacks::applyPendingMutations(RuleScope scope, EditableSnapshot snapshot) {
    QList<RuleEntryMutation> edits;
    // The size of the job for workOnRules: the entries of the pack plus the changes to lay over
    // them.
    qsizetype count = snapshot.pack.entryCount();
    for (const PendingRuleMutation& edit :
         m_services.state.rules(scope).mutationsOf(snapshot.subscription.id)) {
        // The snapshot lists the edits that its pack already contains, so only the remaining ones
        // are collected.
        if (snapshot.edits.contains(edit.operationId))
            continue;
        snapshot.edits.insert(edit.operationId);
        edits += edit.changes;
        count += edit.changes.count();
    }
    if (!edits.isEmpty())
        snapshot.pack = co_await workOnRules(
            count, [pack = std::move(snapshot.pack), edits, now = m_services.clock.now()] {
                return applyPendingChanges(pack, edits, now);
            });
    // Comes after the work on the pack and before the state is written, as the scope may have
    // ended in between.
    scope.ensureCurrent();
    // For the next time; of two that were made side by side, the one with more edits.
    EditableSnapshot& kept = m_services.state.rules(scope).snapshots[snapshot.subscription.id];
    // With equal digests, a kept snapshot with 3 edits survives a newcomer with 2, though the
    // caller still gets its own. With another digest the kept one is replaced, however many edits
    // it has.
    if (kept.subscription.sha256 != snapshot.subscription.sha256 ||
        kept.edits.size() <= snapshot.edits.size())
        kept = snapshot;
    co_return snapshot;
}

void RulePacks::setLocalError(const RuleScope& scope, const QString& subscriptionId,
                              std::optional<LocalRuleTrouble> trouble) {
    for (RuleSubscription& subscription : m_services.state.rules(scope).subscriptions) {
        // Trouble that is already noted sends no event, so loading again does not notify observers
        // for nothing.
        if (subscription.id != subscriptionId || subscription.localError == trouble)
            continue;
        subscription.localError = trouble;
        m_services.state.changes.emit({});
        return;
    }
}

// --- From the service ---

// A group that the user edits can also be read entry by entry.
Task<RoutingRulesPack> RulePacks::fetch(RuleScope scope, RuleSubscription subscription) {
    Task<RoutingRulesPack> fetching = fetchBlob(scope, subscription);
    const std::exception_ptr failure = co_await fetching.failure();
    if (!failure)
        co_return co_await std::move(fetching);
    scope.ensureCurrent();
    // Reading entry by entry is open to editable groups alone; for others the failure of the blob
    // is final.
    if (!subscription.isEditable())
        std::rethrow_exception(failure);
    try {
        RoutingRulesPack pack = co_await fetchAllEntries(scope, subscription.id);
        // encoded gets a copy, because the pack itself is still to be returned.
        co_await keep(scope, subscription, co_await encoded(pack));
        co_return pack;
    } catch (const std::exception&) {
        scope.ensureCurrent();
        log(QStringLiteral("editable materialization failed for %1: blob=%2 entries=%3")
                .arg(subscription.id, errorText(failure), errorText(std::current_exception())));
        // The caller gets the failure of the entries; that of the blob stands in the log line
        // alone.
        throw;
    }
}

Task<RoutingRulesPack> RulePacks::fetchBlob(RuleScope scope, RuleSubscription subscription) {
    const QByteArray bytes = co_await download(scope, subscription);
    scope.ensureCurrent();
    std::optional<RoutingRulesPack> pack = co_await decodeRuleBlob(bytes);
    // Decoding comes before keep, so that bytes that are no rule pack do not replace the one on
    // the disk.
    if (!pack)
        throw FormatError(QStringLiteral("RLRB materialization returned null"));
    scope.ensureCurrent();
    co_await keep(scope, subscription, bytes);
    co_return *std::move(pack);
}

Task<QByteArray> RulePacks::download(RuleScope scope, RuleSubscription subscription) {
    if (!m_services.isLegacy)
        co_return (
            co_await m_services.downloads.fetchSubscriptionBlob(scope.airportId(), subscription.sha256))
            .bytes;
    const QByteArray bytes =
        (co_await m_services.downloads.fetchRoutingRulesBinaryBody(subscription.packUrl, {})).bytes;
    // fetchRoutingRulesBinaryBody does not compare digests, so it happens here. On the other path
    // fetchSubscriptionBlob has already done it.
    const QString digest = co_await onWorker([bytes] { return CryptoService::sha256Text(bytes); });
    if (digest != subscription.sha256) {
        log(QStringLiteral("sha256 mismatch for %1: expected=%2 actual=%3 size=%4 — refusing to use blob")
                .arg(subscription.id, subscription.sha256, digest)
                .arg(bytes.size()));
        throw RuleBlobDigestMismatch(QStringLiteral("not the announced rules"));
    }
    co_return bytes;
}

Task<RoutingRulesPack> RulePacks::fetchAllEntries(RuleScope scope, QString subscriptionId) {
    QList<RuleEntry> entries;
    QSet<QString> seen;
    std::optional<QString> cursor;
    do {
        const RuleEntryPage page =
            co_await m_services.api.listRuleEntries({.id = subscriptionId, .cursor = cursor, .limit = 500});
        scope.ensureCurrent();
        entries += page.entries;
        if (entries.size() > largestRuleGroup)
            throw FormatError(QStringLiteral("Editable rule subscription exceeds the 200,000 entry limit"));
        cursor = page.nextCursor;
        // This and the next test make sure that the loop ends: a page brings entries or is the
        // last one, and a cursor cannot come round again.
        if (cursor && page.entries.isEmpty())
            throw StateError(QStringLiteral("Rule entry pagination returned an empty page with cursor: ") +
                             *cursor);
        if (cursor && seen.contains(*cursor))
            throw StateError(QStringLiteral("Rule entry pagination repeated cursor: ") + *cursor);
        seen.insert(cursor.value_or(QString()));
    } while (cursor);
    co_return co_await materializeEntries(scope, std::move(entries));
}

Task<RoutingRulesPack> RulePacks::materializeEntries(RuleScope scope, QList<RuleEntry> entries) {
    // Taken first, since the entries are moved into the job within the call that needs the count.
    const qsizetype count = entries.size();
    co_return co_await workOnRules(count, [airport = scope.airportId(), entries = std::move(entries),
                                           now = m_services.clock.now()] {
        // The entries are laid as additions over an empty pack. One time serves for both steps.
        return applyLocalChanges(RoutingRulesPack::emptyLocalFile(airport, now), {.add = entries}, now).rules;
    });
}

// --- On the disk ---

Task<> RulePacks::keep(RuleScope scope, RuleSubscription subscription, QByteArray bytes) {
    // If the pack was not saved, the confirmed edits stay, because the disk has them nowhere else.
    if (co_await m_services.storage.savePack(scope, subscription, std::move(bytes)))
        co_await dropConfirmedEdits(scope, subscription);
}

// The pack on the disk has them, unless the service has confirmed another one since.
Task<> RulePacks::dropConfirmedEdits(RuleScope scope, RuleSubscription subscription) {
    AirportRules& rules = m_services.state.rules(scope);
    const auto isKept = [&subscription](const PendingRuleMutation& edit) {
        return edit.isConfirmed && edit.subscriptionId == subscription.id;
    };
    // Edits confirmed for a newer pack may be missing from this one, so nothing is dropped then.
    // Unconfirmed edits stay in either case, and the state is saved only when something was
    // removed.
    if (!newerOf(rules, subscription) && rules.mutations.removeIf(isKept) > 0)
        co_await m_services.storage.save(scope);
}

Task<> RulePacks::keepOwn(RuleScope scope, QString localId, QString subscriptionId) {
    if (const EditableSnapshot* known = snapshotOf(scope, localId)) {
        // The copy takes the new identifier; the snapshot under the local one stays in memory
        // until forget is called for it.
        EditableSnapshot own = *known;
        own.subscription.id = subscriptionId;
        co_await m_services.storage.savePack(scope, own.subscription, co_await encoded(own.pack));
    }
}

void RulePacks::forget(const RuleScope& scope, const QString& subscriptionId) {
    m_services.state.rules(scope).snapshots.erase(subscriptionId);
    // Not awaited: the snapshot leaves memory at once, while the removal from the disk runs on by
    // itself.
    m_services.storage.removePack(scope, subscriptionId).detach();
}

} // namespace vossik

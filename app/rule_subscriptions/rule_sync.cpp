/*
 * Carries the user's rule edits and imported files from this device to the service. Both add
 * methods first have the change kept on the disk and then hand back a second task, which ends when
 * sending has come to a result. Sending runs detached and under the airport's lock, with one
 * sender per subscription, held by a mark in the state's sending set. Edits go out one after
 * another until none is left or one fails; an import is first narrowed to what the service will
 * store, then created there and moved to the service's identifier. The state may change at each
 * wait, so rows, edits and imports are looked up again afterwards.
 */
#include "rule_subscriptions/rule_sync.h"

#include "base/error_as.h"
#include "base/regex.h"
#include "foundation/refusals.h"

#include <QUrl>

namespace vossik {

namespace {

// Sorts failures for display. Neither value stops a later try, since sendAll goes by what still
// waits and does not look at this state.
CreationSyncState classifyCreationFailure(const std::exception_ptr& failure) {
    return errorAs<RuleCloudUnsupported>(failure) || isUnknownActionError(failure)
               ? CreationSyncState::cloudUnsupported
               : CreationSyncState::syncing;
}

// The client trusts an answer only when it has all that is needed to find the rules again.
void check(const RuleSubscription& answer, const PendingRuleCreation& creation) {
    // Exactly 64 lowercase hexadecimal digits; an answer with 63, or with capitals, counts as
    // incomplete metadata.
    static const QRegularExpression digest = regex(u"^[0-9a-f]{64}$");
    // With 120 entries sent and 118 stored this throws, and the import ends up as
    // cloudUnsupported. A group whose identifier is in seenWhole is exempt, because it was once
    // listed with the full number and may have been edited since.
    if (!creation.seenWhole.contains(answer.id) && answer.entryCount != creation.entries.size())
        throw RuleCloudUnsupported(
            QStringLiteral("create_rule_subscription_from_entries stored %1/%2 entries")
                .arg(answer.entryCount)
                .arg(creation.entries.size()));
    const QUrl packUrl(answer.packUrl);
    if (answer.id.isEmpty() || isLocalRuleFile(answer.id) ||
        answer.source != RuleSubscriptionSource::user_managed || !digest.match(answer.sha256).hasMatch() ||
        packUrl.scheme() != u"https" || packUrl.host().isEmpty())
        throw StateError(
            QStringLiteral("create_rule_subscription_from_entries returned incomplete metadata"));
}

// What the service did not get of an import: rules that are sent once more, and those that stay here.
QList<PendingRuleMutation> remainderOf(const PendingRuleCreation& creation, const QString& subscriptionId) {
    // Works on the narrowed import and changes nothing itself, so a repeated import can compute it
    // again.
    QList<PendingRuleMutation> rest;
    // Collects what the service gets, either with the import or with the geosite follow-up, so
    // that the local edit below does not hold the same rule a second time.
    QList<RuleEntry> sent = creation.entries;
    if (const auto geosite = creation.geositeFollowUp(subscriptionId)) {
        sent += geosite->changes.add;
        rest += *geosite;
    }
    // Takes the import's local identifier as its operation identifier. That is the same at each
    // try, so keep replaces the edit from an earlier try instead of adding a second one.
    PendingRuleMutation local{.operationId = creation.localId,
                              .subscriptionId = subscriptionId,
                              .createdAt = creation.createdAt,
                              .isLocal = true};
    local.changes.add = RuleNormalization::dedupByServiceForm(creation.localEntries, sent);
    if (!local.changes.add.isEmpty())
        rest += local;
    return rest;
}

// Detaches a row from the list, whose pointers do not outlive a change to it. Null becomes an
// empty result.
std::optional<RuleSubscription> copyOf(const RuleSubscription* subscription) {
    return subscription ? std::optional(*subscription) : std::nullopt;
}

} // namespace

// The callback reads the scope from the state at the moment of the call, not from the import being
// negotiated. So negotiateCreation has to check its own scope right before it asks.
RuleSync::RuleSync(Services services)
    : m_services(std::move(services))
    , m_normalization(
          [this](QStringList hosts) {
              return m_services.api.previewRuleEntries(m_services.state.scope(), std::move(hosts));
          },
          m_services.log) {}

// --- What waits ---

Task<OperationOutcome> RuleSync::outcomeOf(const QString& operationId) {
    // Looking up the identifier creates the waiter when there is none yet. Hence the callers take
    // the task before they save, and whatever settles the operation later finds somebody to tell.
    return m_services.state.waiting[operationId].task();
}

// The outer task ends once the disk has the edit, and fails if it does not take it. The inner one
// carries the outcome at the service; it is empty when the service does not have the edit for now
// or the subscription has gone.
Task<Task<OperationOutcome>> RuleSync::add(RuleScope scope, PendingRuleMutation queued,
                                           PendingRuleMutation local, QList<PendingRuleMutation> earlier) {
    const QString id = queued.subscriptionId;
    const auto put = [id, queued, local, earlier](AirportRules& rules) {
        if (!findSubscription(rules.subscriptions, id))
            return; // removed meanwhile
        // Drops former local edits that the new ones stand in for. They are compared whole, so one
        // that has changed since the caller looked is kept.
        rules.mutations.removeIf([&earlier](const PendingRuleMutation& former) {
            return former.isLocal && earlier.contains(former);
        });
        // Either of the two may be empty and is then left out. If all rules of an edit stay on
        // this device, just the local one is queued.
        for (const PendingRuleMutation& edit : {queued, local})
            if (edit.changes.count() > 0)
                rules.mutations += edit;
    };
    Task<OperationOutcome> outcome = outcomeOf(queued.operationId);
    // The change is handed to the storage together with the save, and the waiter is released when
    // the save fails, so that nobody waits for an edit that was not accepted.
    if (!co_await m_services.storage.save(scope, put)) {
        m_services.state.settle(queued.operationId, std::nullopt);
        throw SystemError(QStringLiteral("the disk does not take the change"));
    }
    // With nothing for the service to do, the waiter is settled at once with the present row, or
    // with nothing if the subscription was removed during the save.
    const RuleSubscription* subscription = findSubscription(m_services.state.rules(scope).subscriptions, id);
    if (subscription && queued.changes.count() > 0)
        send(scope, id);
    else
        m_services.state.settle(queued.operationId, copyOf(subscription));
    co_return outcome;
}

// The import, its row and its snapshot go in by one save, so the rules are usable under the local
// identifier before the service knows of them.
Task<Task<OperationOutcome>> RuleSync::add(RuleScope scope, PendingRuleCreation creation,
                                           EditableSnapshot snapshot) {
    const auto put = [creation, snapshot](AirportRules& rules) {
        rules.creations += creation;
        rules.put(snapshot.subscription);
        rules.snapshots[creation.localId] = snapshot;
    };
    Task<OperationOutcome> outcome = outcomeOf(creation.operationId);
    if (!co_await m_services.storage.save(scope, put)) {
        m_services.state.settle(creation.operationId, std::nullopt);
        throw SystemError(QStringLiteral("the disk does not take the rules"));
    }
    scope.ensureCurrent();
    send(scope, creation.localId);
    co_return outcome;
}

// An import must still be waiting under this identifier, as the lookup is used without a check. It
// is struck from memory before the first wait, so a create that is under way finds it missing at
// its next look and clears up at the service.
Task<> RuleSync::remove(RuleScope scope, QString localId) {
    AirportRules& rules = m_services.state.rules(scope);
    const PendingRuleCreation creation = *rules.pendingCreationFor(localId);
    // Copied before removeCreation, to be put back if the disk refuses.
    const std::optional<RuleSubscription> removed = copyOf(findSubscription(rules.subscriptions, localId));
    rules.removeCreation(localId);
    if (!co_await m_services.storage.save(scope)) {
        AirportRules& present = m_services.state.rules(scope);
        present.creations += creation;
        if (removed)
            present.put(*removed);
        throw SystemError(QStringLiteral("the disk does not take the change"));
    }
    m_services.state.settle(creation.operationId, std::nullopt);
}

// Gives up all edits of one subscription and ends the wait for each with an empty outcome. create
// uses it when an import was removed after its remainder had been queued.
Task<> RuleSync::forget(RuleScope scope, QString subscriptionId) {
    AirportRules& rules = m_services.state.rules(scope);
    for (const PendingRuleMutation& edit : rules.mutationsOf(subscriptionId)) {
        m_services.state.settle(edit.operationId, std::nullopt);
        rules.removeMutation(edit.operationId);
    }
    co_await m_services.storage.save(scope);
}

// The answer to an import may have been lost. Whoever then finds its group listed may change it before the
// import is repeated, so its entries are counted now.
void RuleSync::noteListed(const RuleScope& scope, const RuleSubscription& subscription) {
    // Example: an import of 40 entries got lost on the way back, and the list shows a group with
    // 40. Its identifier is noted. If the user then adds a rule there, the repeated import answers
    // with 41, and check still accepts it. Other groups that happen to have 40 entries are noted
    // too, but check looks up just the identifier in the answer.
    for (PendingRuleCreation& creation : m_services.state.rules(scope).creations) {
        if (creation.entries.size() != subscription.entryCount)
            continue;
        creation.seenWhole += subscription.id;
        m_services.storage.rewrite(scope, creation).detach();
    }
}

// --- Sending ---

void RuleSync::sendAll(const RuleScope& scope) {
    // Imports are found here as well, since they have a row under their local identifier from the
    // start.
    const AirportRules& rules = m_services.state.rules(scope);
    for (const RuleSubscription& subscription : rules.subscriptions)
        if (rules.pendingCreationFor(subscription.id) || rules.firstMutationOf(subscription.id))
            send(scope, subscription.id);
}

void RuleSync::send(const RuleScope& scope, const QString& subscriptionId) {
    QSet<QString>& sending = m_services.state.rules(scope).sending;
    if (sending.contains(subscriptionId))
        return; // and whatever was added is sent as well
    // The mark has to be set before the sender starts, because the sender takes it off again when
    // it is done.
    sending.insert(subscriptionId);
    sendNow(scope, subscriptionId).detach();
}

// Nobody awaits this task, so a failure has to end here. The kind of identifier decides whether an
// import or edits are replayed.
Task<> RuleSync::sendNow(RuleScope scope, QString subscriptionId) {
    try {
        // If the mark stayed after a failure, send would turn away later tries for this
        // subscription. It is removed by way of the airport's identifier, as the scope no longer
        // holds.
        co_await m_services.state.withAirportLock(scope, [this, scope, subscriptionId] {
            return isLocalRuleFile(subscriptionId) ? replayCreation(scope, subscriptionId)
                                                   : replayMutations(scope, subscriptionId);
        });
    } catch (const std::exception&) {
        // Only when the account or the airport has gone. Whoever comes back to it tries again.
        m_services.state.airports[scope.airportId()].sending.remove(subscriptionId);
    }
}

// --- Edits ---

Task<> RuleSync::replayMutations(RuleScope scope, QString subscriptionId) {
    // Sends the edits in their order, reading the queue anew each time, so that edits made while a
    // request runs go out too. A successful edit is marked as confirmed by settleMutation, which
    // lets the loop move on to the next.
    std::exception_ptr failure;
    QString operationId;
    bool isDelivered = false;
    while (const PendingRuleMutation* next = m_services.state.rules(scope).firstMutationOf(subscriptionId)) {
        // A copy, because the queue may change while the service is asked.
        const PendingRuleMutation mutation = *next;
        operationId = mutation.operationId;
        failure = nullptr;
        try {
            co_await settleMutation(scope, mutation,
                                    co_await m_services.api.updateRuleEntries(scope, mutation));
            isDelivered = true;
        } catch (const std::exception&) {
            // The language allows no co_await inside a handler, so the failure is kept and
            // joinEdits is awaited after it.
            failure = std::current_exception();
        }
        if (failure &&
            !(errorAs<RuleSubscriptionException>(failure) && co_await joinEdits(scope, subscriptionId)))
            break;
    }
    AirportRules& rules = m_services.state.rules(scope);
    rules.sending.remove(subscriptionId);
    // The edits stay queued for a later try, but the waiters are told now, with an empty outcome,
    // instead of being held until the service can be reached.
    if (failure) {
        log(QStringLiteral("local rule operation %1 remains pending: %2")
                .arg(operationId, errorText(failure)));
        for (const PendingRuleMutation& mutation : rules.pendingMutationsOf(subscriptionId))
            m_services.state.settle(mutation.operationId, std::nullopt);
    }
    m_services.state.changes.emit({});
    // One accepted edit is enough, even if a later one failed.
    if (isDelivered)
        m_services.delivered();
}

// The service may refuse an edit until the user has taken a rule back or made room, and that stands in a
// later one, which waits for this. Then all go out as one.
Task<bool> RuleSync::joinEdits(RuleScope scope, QString subscriptionId) {
    // Example: the first edit adds three rules and is refused for lack of room, the second removes
    // five. Joined, they go out as one. If the second merely adds, nothing is put right and false
    // ends the sending. After joining, the whole stands alone unless new edits have come, so a
    // second refusal finds no later edit and the loop ends.
    QList<PendingRuleMutation> edits = m_services.state.rules(scope).pendingMutationsOf(subscriptionId);
    // Local edits do not go to the service, so they neither count as a remedy nor enter the joined
    // edit.
    edits.removeIf([](const PendingRuleMutation& edit) { return edit.isLocal; });
    const bool isPutRight = std::ranges::any_of(edits.mid(1), [](const PendingRuleMutation& edit) {
        return edit.changes.remove.size() + edit.changes.update.size() > 0;
    });
    if (!isPutRight)
        co_return false;
    qsizetype count = 0;
    for (const PendingRuleMutation& edit : edits)
        count += edit.changes.count();
    // Joined from the oldest to the newest, as a later edit builds on the rules that the earlier
    // ones left. The result gets its own operation identifier.
    const PendingRuleMutation whole = co_await workOnRules(
        count, [airport = scope.airportId(), subscriptionId, edits, now = m_services.clock.now()] {
            RuleEntryMutation changes;
            for (const PendingRuleMutation& edit : edits)
                changes = joined(changes, edit.changes);
            return PendingRuleMutation::make(airport, subscriptionId, changes, now);
        });
    AirportRules& rules = m_services.state.rules(scope);
    // Who waits for the last of them waits for the whole.
    if (auto waiter = m_services.state.waiting.extract(edits.last().operationId)) {
        waiter.key() = whole.operationId;
        m_services.state.waiting.insert(std::move(waiter));
    }
    // Before what was edited meanwhile, and after what the service has.
    rules.mutations.insert(rules.mutations.indexOf(edits.first()), whole);
    // The waiter of the last edit has already moved to the whole, so the empty outcome here goes
    // to those of the earlier edits.
    for (const PendingRuleMutation& edit : edits) {
        rules.removeMutation(edit.operationId);
        m_services.state.settle(edit.operationId, std::nullopt);
    }
    // If the disk keeps the single ones, they lead to the same rules.
    co_await m_services.storage.save(scope);
    co_return true;
}

Task<> RuleSync::settleMutation(RuleScope scope, PendingRuleMutation mutation, RuleSubscription answer) {
    co_await m_services.packs.layEditsOver(scope, mutation.subscriptionId, answer.sha256);
    AirportRules& rules = m_services.state.rules(scope);
    // Stays empty when the subscription was removed while the service worked; the waiter is
    // settled all the same.
    OperationOutcome outcome;
    if (const auto* known = findSubscription(rules.subscriptions, mutation.subscriptionId)) {
        // The row keeps the identifier by which this device knows it, whatever the answer carries.
        outcome = known->updatedBy(answer);
        outcome->id = mutation.subscriptionId;
        outcome->sha256 = answer.sha256; // the former pack does not have the edit, also when this is empty
        rules.put(*outcome);
    }
    // The edit is marked, not removed. If it has left the queue meanwhile, the replacement below
    // finds no match and does not bring it back.
    mutation.isConfirmed = true;
    std::ranges::replace(rules.mutations, mutation.operationId, mutation, &PendingRuleMutation::operationId);
    // The disk learns first that its pack is not the newest. If it does not learn of the edit, this is sent
    // again, and the service knows it by its identifier.
    if (co_await m_services.storage.save(scope) && m_services.state.rules(scope).mutations.contains(mutation))
        co_await m_services.storage.rewrite(scope, mutation);
    m_services.state.settle(mutation.operationId, std::move(outcome));
    m_services.state.changes.emit({});
}

// --- Imported files ---

Task<> RuleSync::replayCreation(RuleScope scope, QString localId) {
    std::exception_ptr failure;
    const PendingRuleCreation* pending = m_services.state.rules(scope).pendingCreationFor(localId);
    // An import that was removed before its turn leaves an empty one here, and nothing is sent.
    const PendingRuleCreation creation = pending ? *pending : PendingRuleCreation();
    // The failure is taken as a value, so that the sending mark is removed and the waiter settled
    // in either case.
    if (pending)
        failure = co_await create(scope, creation).failure();
    AirportRules& rules = m_services.state.rules(scope);
    rules.sending.remove(localId);
    if (failure) {
        const CreationSyncState state = classifyCreationFailure(failure);
        // An import removed during the request must not get a state again.
        if (rules.pendingCreationFor(localId))
            rules.syncStates[localId] = state;
        log(QStringLiteral("local file import %1 remains pending (%2): %3")
                .arg(creation.operationId, name(state), errorText(failure)));
    }
    m_services.state.settle(creation.operationId, std::nullopt); // unless the service has it
    m_services.state.changes.emit({});
}

Task<> RuleSync::create(RuleScope scope, PendingRuleCreation creation) {
    const std::optional<PendingRuleCreation> accepted = co_await negotiateCreation(scope, creation);
    if (!accepted)
        co_return;
    Task<RuleSubscription> creating = m_services.api.createRuleSubscriptionFromEntries(scope, *accepted);
    const std::exception_ptr failure = co_await creating.failure();
    // One that was removed meanwhile has to go from the service too: the same operation again tells its name.
    if (failure && isUncertainOutcome(failure) &&
        !m_services.state.rules(scope).pendingCreationFor(creation.localId))
        creating = m_services.api.createRuleSubscriptionFromEntries(scope, *accepted);
    // Throws the failure of the first request here, unless the request was repeated; then the
    // second one decides.
    const RuleSubscription answer = co_await creating;
    check(answer, *accepted);
    noteListed(scope, answer); // a crash before the import is struck off repeats it
    const QList<PendingRuleMutation> rest =
        co_await workOnRules(creation.localEntries.size(),
                             [creation = *accepted, id = answer.id] { return remainderOf(creation, id); });
    // Has to come before settleCreation, which strikes off the import and with it the source of
    // these rules.
    co_await keep(scope, rest);
    if (!findSubscription(m_services.state.rules(scope).subscriptions, answer.id))
        co_await m_services.packs.keepOwn(scope, creation.localId, answer.id);
    // Asked after the last of the waits above, as the user may have removed the import during each
    // of them. Then the remainder just queued is dropped and the new group is taken off the
    // service.
    if (m_services.state.rules(scope).pendingCreationFor(creation.localId)) {
        co_await settleCreation(scope, *accepted, answer, rest);
    } else {
        co_await forget(scope, answer.id);
        // The removal is called with an identifier and no scope, so the account and airport are
        // checked before it.
        scope.ensureCurrent();
        co_await removeLateResult(answer.id);
    }
}

// Until here only the import knows these rules, so it stays when the disk refuses them.
Task<> RuleSync::keep(RuleScope scope, QList<PendingRuleMutation> edits) {
    if (edits.isEmpty())
        co_return;
    const auto put = [edits](AirportRules& rules) {
        for (const PendingRuleMutation& edit : edits) {
            rules.removeMutation(edit.operationId); // an earlier try may have come so far
            rules.mutations += edit;
        }
    };
    if (!co_await m_services.storage.save(scope, put))
        throw SystemError(QStringLiteral("the disk does not take the rest of the import"));
}

// None when the user has removed the import meanwhile.
Task<std::optional<PendingRuleCreation>> RuleSync::negotiateCreation(RuleScope scope,
                                                                     PendingRuleCreation creation) {
    // Asks which hosts the service would reject or fold into others, and narrows the import to the
    // rest. Otherwise 120 entries, two of them folded, would be stored as 118, and check would
    // refuse the answer.
    QStringList hosts = co_await workOnRules(creation.entries.size(), [entries = creation.entries] {
        QStringList hosts;
        hosts.reserve(entries.size());
        for (const RuleEntry& entry : entries)
            hosts += entry.host;
        return hosts;
    });
    scope.ensureCurrent();
    const std::optional<NormalizationPlan> plan = co_await m_normalization.negotiate(std::move(hosts));
    AirportRules* rules = &m_services.state.rules(scope);
    if (!rules->pendingCreationFor(creation.localId))
        co_return std::nullopt;
    // Without a plan, or with one that changes nothing, the import goes out as it is.
    if (!plan || plan->rejectedCount() + plan->foldedCount() == 0)
        co_return creation;

    const qsizetype before = creation.entries.size();
    const QString tail = QStringLiteral(" (rejected=%1 folded=%2) draft=%3")
                             .arg(plan->rejectedCount())
                             .arg(plan->foldedCount())
                             .arg(creation.localId);
    creation.entries = m_normalization.applyPlan(creation.entries, plan);
    // Thrown before the stored import is touched: this method works on its own copy, so the import
    // keeps its entries and stays on this device.
    if (creation.entries.isEmpty()) {
        log(QStringLiteral("归一化协商把上行集合收窄到 0,判为永久失败") + tail);
        throw RuleCloudUnsupported(QStringLiteral("这些规则只能在本机生效，无法创建云端规则组"));
    }
    log(QStringLiteral("归一化协商收敛上行集合 %1 → %2").arg(before).arg(creation.entries.size()) + tail);

    // The entries have changed, so the row is built anew from them and replaces the old one in the
    // list and in the snapshot.
    RuleSubscription subscription =
        co_await workOnRules(creation.entries.size(), [creation] { return creation.localSubscription(); });
    rules = &m_services.state.rules(scope);
    // The import may have been removed while the row was built; putting the row in then would
    // bring it back.
    const auto known = std::ranges::find(rules->creations, creation.localId, &PendingRuleCreation::localId);
    if (known == rules->creations.end())
        co_return std::nullopt;
    *known = creation;
    // The rebuilt row does not know the place that the present one has in the list, so it is
    // carried over.
    if (const auto* row = findSubscription(rules->subscriptions, creation.localId))
        subscription.priority = row->priority;
    if (const auto snapshot = rules->snapshots.find(creation.localId); snapshot != rules->snapshots.end())
        snapshot->second.subscription = subscription;
    rules->put(subscription);
    co_await m_services.storage.rewrite(scope, creation);
    scope.ensureCurrent();
    co_return creation;
}

Task<> RuleSync::settleCreation(RuleScope scope, PendingRuleCreation creation, RuleSubscription answer,
                                QList<PendingRuleMutation> rest) {
    AirportRules& rules = m_services.state.rules(scope);
    const auto* known = findSubscription(rules.subscriptions, answer.id);
    const auto* local = findSubscription(rules.subscriptions, creation.localId);
    // A refresh may have listed the group already, and then that row is taken. Otherwise the local
    // row takes over the answer, so the import must still have its row here.
    RuleSubscription subscription = known ? *known : local->replacedBy(answer);
    // A place above zero on the local row wins. With 3 here and 7 in the answer the row gets 3,
    // and the service is told 3 after the save.
    if (local && local->priority > 0)
        subscription.priority = local->priority;
    rules.put(subscription, creation.localId);
    if (auto snapshot = rules.snapshots.extract(creation.localId)) {
        snapshot.key() = answer.id;
        // It still counts as older than what the service has, which therefore is fetched and kept.
        snapshot.mapped().subscription.id = answer.id;
        // These edits come out of the same import as the snapshot, which therefore notes them as
        // its own.
        for (const PendingRuleMutation& edit : rest)
            snapshot.mapped().edits.insert(edit.operationId);
        rules.snapshots.insert(std::move(snapshot));
    }
    rules.removeCreation(creation.localId);
    // Lets whoever still holds the local identifier find the group under its new one.
    rules.imported[creation.localId] = answer.id;

    // Until then a crash repeats the import, which changes nothing.
    co_await m_services.storage.save(scope);
    // The user may have given it a place in his order before the service knew of it.
    if (subscription.priority > 0 && subscription.priority != answer.priority)
        if (const std::exception_ptr failure =
                co_await m_services.api.setPriority(answer.id, subscription.priority).failure())
            log(QStringLiteral("the service has an import in another place than the user: ") +
                errorText(failure));
    if (m_services.state.rules(scope).firstMutationOf(answer.id))
        send(scope, answer.id);
    else
        m_services.state.settle(creation.operationId, subscription);
    m_services.delivered();
}

// Failure is just logged. The import has already gone from this device, so there is nothing left
// to restore and nobody waiting for it.
Task<> RuleSync::removeLateResult(QString subscriptionId) {
    try {
        co_await m_services.api.removeRuleSubscription(subscriptionId);
    } catch (const std::exception&) {
        log(QStringLiteral("failed to remove late file-import result %1: %2")
                .arg(subscriptionId, errorText(std::current_exception())));
    }
}

} // namespace vossik

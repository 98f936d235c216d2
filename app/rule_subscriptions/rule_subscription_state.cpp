/*
 * Keeps what the client knows of rule subscriptions and decides whether work begun earlier still
 * counts. RuleSubscriptionState hands out a RuleScope, which remembers the count of resets, the
 * session and the airport of that moment; later steps compare it with the present and fail with a
 * RuleScopeChanged. AirportRules holds the service's lists beside the user's unsent wishes, and
 * the shown lists lay the second over a copy of the first. Whoever waits for an operation is
 * answered by settle() or reset().
 */
#include "rule_subscriptions/rule_subscription_state.h"

#include <algorithm>

namespace vossik {

// --- RuleScope ---

RuleScopeChanged::RuleScopeChanged()
    : RequestScopeChanged(
          QStringLiteral("Rule subscription operation discarded because its account or airport changed.")) {}

// The pointers let the scope see later changes, while m_resets and m_request keep the values of
// now.
RuleScope::RuleScope(const std::uint64_t& resets, QString accountId, const SessionGeneration& session,
                     const AirportConfig& airport)
    : m_currentResets(&resets)
    , m_resets(resets)
    , m_accountId(std::move(accountId))
    , m_session(&session)
    , m_request(session, airport) {}

// The account id is not compared: scope() raises the counter when it sees another account.
bool RuleScope::operator==(const RuleScope& other) const {
    return m_resets == other.m_resets && airportId() == other.airportId() &&
           m_request.sessionGeneration() == other.m_request.sessionGeneration();
}

void RuleScope::ensureCurrent() const {
    if (!isCurrent())
        throw RuleScopeChanged();
}

void RuleScope::ensureSameAccount() const {
    if (*m_currentResets != m_resets || m_session->current() != m_request.sessionGeneration())
        throw RuleScopeChanged();
}

// --- AirportRules ---

RuleSubscriptionList AirportRules::shownSubscriptions() const {
    RuleSubscriptionList shown = subscriptions;
    for (RuleSubscription& subscription : shown) {
        if (const auto wanted = switches.find(subscription.id); wanted != switches.end())
            subscription.isEnabled = wanted->second.isOn;
        // A place in order becomes a priority that counts from 1, so index 0 gives 1. A
        // subscription outside order keeps its own.
        if (const qsizetype place = order.indexOf(subscription.id); place >= 0)
            subscription.priority = place + 1;
        for (const PendingRuleMutation& edit : pendingMutationsOf(subscription.id)) {
            // What the service never had, it does not count either.
            const qsizetype removed = edit.isLocal ? 0 : edit.changes.remove.size();
            // The count runs on from edit to edit: 10 entries with 2 added and 3 removed show 9,
            // and the next edit starts from 9. It does not fall below 0, and updates leave it
            // alone.
            subscription.localEntryCount =
                std::max<std::int64_t>(subscription.localEntryCount.value_or(subscription.entryCount) +
                                           edit.changes.add.size() - removed,
                                       0);
        }
    }
    // Equal priorities are settled by updatedAt and then by id, so the list does not jump between
    // two calls.
    std::ranges::sort(shown, [](const RuleSubscription& a, const RuleSubscription& b) {
        return std::tie(a.priority, a.updatedAt, a.id) < std::tie(b.priority, b.updatedAt, b.id);
    });
    return shown;
}

RuleSubscriptionList AirportRules::shownDefaultGroups() const {
    RuleSubscriptionList shown = defaultGroups.value_or(RuleSubscriptionList());
    for (RuleSubscription& group : shown)
        if (const auto wanted = switches.find(group.id); wanted != switches.end())
            group.isEnabled = wanted->second.isOn;
    return shown;
}

QList<PendingRuleMutation> AirportRules::mutationsOf(const QString& subscriptionId) const {
    QList<PendingRuleMutation> edits;
    for (const PendingRuleMutation& mutation : mutations)
        if (mutation.subscriptionId == subscriptionId)
            edits += mutation;
    return edits;
}

// A confirmed edit is part of what the service has, so it would be counted twice here.
QList<PendingRuleMutation> AirportRules::pendingMutationsOf(const QString& subscriptionId) const {
    QList<PendingRuleMutation> edits = mutationsOf(subscriptionId);
    edits.removeIf([](const PendingRuleMutation& edit) { return edit.isConfirmed; });
    return edits;
}

const PendingRuleCreation* AirportRules::pendingCreationFor(const QString& localId) const {
    const auto found = std::ranges::find(creations, localId, &PendingRuleCreation::localId);
    return found == creations.end() ? nullptr : &*found;
}

QString AirportRules::presentId(const QString& id) const {
    const auto group = imported.find(id);
    return group == imported.end() ? id : group->second;
}

const PendingRuleMutation* AirportRules::firstMutationOf(const QString& subscriptionId) const {
    // The list has the oldest first, so the search yields the oldest edit that still has to be
    // sent.
    const auto found = std::ranges::find_if(mutations, [&](const PendingRuleMutation& mutation) {
        return mutation.subscriptionId == subscriptionId && !mutation.isLocal && !mutation.isConfirmed;
    });
    return found == mutations.end() ? nullptr : &*found;
}

void AirportRules::put(RuleSubscription subscription, const QString& formerId) {
    // With a new id, an entry already known under it goes first, or the list would hold it twice:
    // in a list of local and g5, putting g5 in the place of local leaves g5 alone.
    if (subscription.id != formerId)
        removeSubscription(subscription.id);
    const auto former = std::ranges::find(subscriptions, formerId, &RuleSubscription::id);
    if (former == subscriptions.end())
        subscriptions += std::move(subscription);
    else
        *former = std::move(subscription);
}

void AirportRules::removeSubscription(const QString& id) {
    subscriptions.removeIf([&id](const RuleSubscription& known) { return known.id == id; });
}

void AirportRules::removeMutation(const QString& operationId) {
    mutations.removeIf(
        [&operationId](const PendingRuleMutation& known) { return known.operationId == operationId; });
}

// The entry in imported stays, so presentId() still leads from the local id to the group.
void AirportRules::removeCreation(const QString& localId) {
    creations.removeIf([&localId](const PendingRuleCreation& known) { return known.localId == localId; });
    syncStates.erase(localId);
    snapshots.erase(localId);
    removeSubscription(localId);
}

// --- RuleSubscriptionState ---

RuleScope RuleSubscriptionState::scope() {
    if (account() != m_account)
        reset();
    return RuleScope(m_resets, m_account.id, m_session, m_airport);
}

void RuleSubscriptionState::reset() {
    // Raised first, so that whoever is resumed below finds the old scope out of date.
    ++m_resets;
    m_account = account();
    m_turns.clear();
    airports.clear();
    isLoaded = false;
    // The map is emptied before the first waiter is completed, so one that adds a new wait does
    // not disturb the loop.
    for (const auto& [operation, waiter] : std::exchange(waiting, {}))
        waiter.complete(std::nullopt);
    changes.emit({});
}

void RuleSubscriptionState::settle(const QString& operationId, OperationOutcome outcome) {
    // Taken out before it is completed, so a second outcome for the same operation finds nobody.
    if (const auto waiter = waiting.extract(operationId))
        waiter.mapped().complete(std::move(outcome));
}

} // namespace vossik

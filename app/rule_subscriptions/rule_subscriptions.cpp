/*
 * Keeps the rule subscriptions, default groups and entry edits of the signed-in account and
 * carries out what the user and a connection ask of them. A typical change starts with ready(),
 * which loads the disk if that has not happened and gives the scope to check after each wait. The
 * change then runs under the airport lock, and when its answer is lost, the service's list is read
 * again to see what has happened. The result goes into m_state, to the listeners and to the disk,
 * and applyRules() prepares the packs again. Edits and imports go to m_sync instead, which tells
 * later how they ended.
 */
#include "rule_subscriptions/rule_subscriptions.h"

#include "base/error_as.h"
#include "base/text.h"
#include "foundation/refusals.h"
#include "routing_rules/rule_refusal.h"
#include "rule_subscriptions/rule_preparation.h"

namespace vossik {

using namespace std::chrono_literals;

// The base is initialised before any member, so services.accountBound is read before services is
// moved away. Whatever follows must read m_services, not the parameter.
RuleSubscriptions::RuleSubscriptions(Services services)
    : AccountBound(services.accountBound)
    , m_services(std::move(services))
    , m_state(m_services.session, m_services.airport, m_services.accountId)
    , m_storage(m_services.preferences, m_services.secureStorage, m_services.random, m_state,
                m_services.supportFolder, m_services.log)
    , m_api(m_services.calls)
    , m_packs({.state = m_state,
               .storage = m_storage,
               .api = m_api,
               .downloads = m_services.downloads,
               .isLegacy = m_services.isLegacy,
               .clock = m_services.clock,
               .log = m_services.log})
    , m_sync({.state = m_state,
              .storage = m_storage,
              .api = m_api,
              .packs = m_packs,
              .delivered = [this] { applyRules(); },
              .clock = m_services.clock,
              .log = m_services.log}) {}

// --- What there is ---

RuleSubscriptions::Shown RuleSubscriptions::shown() {
    const AirportRules& rules = m_state.rules(m_state.scope());
    Shown shown{.subscriptions = rules.shownSubscriptions(), .defaultGroups = rules.shownDefaultGroups()};
    if (rules.quota)
        shown.quota = rules.quota->countedFrom(shown.subscriptions);
    return shown;
}

// An airport counts as offering rules until a refresh has shown that its service does not know
// them. Even then the feature stays visible while there are subscriptions to show.
bool RuleSubscriptions::areOffered() {
    return !m_withoutRules.contains(m_state.scope().airportId()) || !shown().subscriptions.isEmpty();
}

// An id that an import had on this device is first turned into its present one. The user's
// subscriptions go before the airport's groups, and a group answers to its id as well as to its
// key.
std::optional<RuleSubscription> RuleSubscriptions::findRuleSubscription(const QString& id) {
    const Shown all = shown();
    const QString present = m_state.rules(m_state.scope()).presentId(id);
    if (const RuleSubscription* subscription = findSubscription(all.subscriptions, present))
        return *subscription;
    for (const RuleSubscription& group : all.defaultGroups)
        if (group.id == id || group.ruleGroupKey() == id)
            return group;
    return std::nullopt;
}

// An id without a recorded state counts as syncing.
CreationSyncState RuleSubscriptions::syncStateOf(const QString& localId) {
    const AirportRules& rules = m_state.rules(m_state.scope());
    const auto state = rules.syncStates.find(localId);
    return state == rules.syncStates.end() ? CreationSyncState::syncing : state->second;
}

// Only edits that still have to reach the service are counted: neither those that stay on this
// device nor those already confirmed.
qsizetype RuleSubscriptions::pendingEdits(const QString& subscriptionId) {
    return std::ranges::count_if(m_state.rules(m_state.scope()).mutations, [&](const auto& edit) {
        return edit.subscriptionId == subscriptionId && !edit.isLocal && !edit.isConfirmed;
    });
}

// --- Loading and asking ---

Task<RuleScope> RuleSubscriptions::ready() {
    // Callers that come while the disk is being read share one task. A load that failed is
    // finished but leaves isLoaded false, so the next caller begins a new one.
    const RuleScope scope = m_state.scope();
    if (!m_state.isLoaded) {
        // One that was begun for another airport ends without a result.
        if (!m_loading || !(m_loading->scope == scope) || m_loading->task.isFinished())
            m_loading = Running{scope, loadFromDisk(scope)};
        // A copy, because another caller may replace m_loading while this one waits.
        const Task<> loading = m_loading->task;
        co_await loading;
        scope.ensureCurrent();
    }
    co_return scope;
}

// isLoaded is set only after the load has succeeded; a failure leaves it false, and with it the
// chance to try again.
Task<> RuleSubscriptions::loadFromDisk(RuleScope scope) {
    m_state.airports = co_await m_storage.load(scope);
    m_state.isLoaded = true;
    m_state.changes.emit({});
}

Task<> RuleSubscriptions::refresh() {
    const RuleScope scope = co_await ready();
    if (!m_refresh || !(m_refresh->scope == scope) || m_refresh->task.isFinished())
        m_refresh = Running{scope, refreshNow(scope)};
    const Task<> refreshing = m_refresh->task;
    co_await refreshing;
}

// Ends when nothing is being sent any more, which does not mean that everything was delivered.
Task<> RuleSubscriptions::sendRest() {
    const RuleScope scope = co_await ready();
    m_sync.sendAll(scope);
    // Each under this lock, in its turn; one may bring another.
    while (!m_state.rules(scope).sending.isEmpty())
        co_await m_state.withAirportLock(scope, [] { return afterOthers(); });
}

Task<> RuleSubscriptions::refreshNow(RuleScope scope) {
    // The time is taken at the start and also stands for a refresh that fails, so enabledRules()
    // does not ask again on each call while the service is out of reach.
    m_refreshedAt = m_services.clock.steady();
    // failure() hands the exception over as a value. A left airport is thus noticed first, and its
    // error is neither logged nor recorded.
    const std::exception_ptr failure =
        co_await m_state.withAirportLock(scope, [this, scope] { return refreshMetadata(scope); }).failure();
    scope.ensureCurrent();
    if (failure && !isUnknownActionError(failure)) {
        log(QStringLiteral("refresh failed for airport=%1: %2").arg(scope.airportId(), errorText(failure)));
        std::rethrow_exception(failure);
    }
    if (failure) {
        if (!m_withoutRules.contains(scope.airportId()))
            log(QStringLiteral("airport=%1 middleware does not support rule subscriptions yet (1004 unknown "
                               "action); feature degrades to 0 subs. This is expected during the Phase F "
                               "rollout window.")
                    .arg(scope.airportId()));
        m_withoutRules.insert(scope.airportId());
        // An empty list, not none: ensureReadyForConnect() takes a present list as an answer and
        // would otherwise refresh before each connection. The user's own subscriptions are left as
        // they are.
        m_state.rules(scope).defaultGroups = RuleSubscriptionList();
        m_state.changes.emit({});
        co_await m_storage.saveDefaultGroups(scope);
        scope.ensureCurrent();
    } else if (m_withoutRules.remove(scope.airportId())) {
        // remove() tells whether the airport was in the set, so this is signalled only when a
        // service has begun to know rule subscriptions.
        m_state.changes.emit({});
    }
    m_sync.sendAll(scope);
    applyRules();
}

// Each caller here holds the airport lock already, so this must not take it itself.
Task<> RuleSubscriptions::refreshMetadata(RuleScope scope) {
    co_await adopt(scope, co_await m_api.listRuleSubscriptions());
}

// Merges the service's list into what this device knows. Say the device has A, B with an unsent
// edit, and a waiting import P, and the service lists A and C: the result is A, C, P, and the name
// of B is announced as lost. There is no await between reading the old lists and replacing them,
// so no other change can fall in between.
Task<> RuleSubscriptions::adopt(RuleScope scope, RuleMetadataResponse metadata) {
    AirportRules& rules = m_state.rules(scope);
    if (const qsizetype dropped = dropEmptyIdRows(metadata.subscriptions); dropped > 0)
        log(QStringLiteral("dropped %1 corrupt empty-id metadata row(s) for airport=%2")
                .arg(dropped)
                .arg(scope.airportId()));
    // The service knows nothing of localError. It is carried over only while sha256 is the same,
    // because an error found in the old content says nothing about new content.
    for (RuleSubscription& subscription : metadata.subscriptions) {
        const RuleSubscription* known = findSubscription(rules.subscriptions, subscription.id);
        if (!known)
            m_sync.noteListed(scope, subscription);
        else if (known->sha256 == subscription.sha256)
            subscription.localError = known->localError;
    }
    // A waiting import is not in the service's list yet, and an unreadable row is no proof of a
    // removal, so both keep their old record. Others vanish silently unless edits were waiting for
    // them.
    QStringList lost;
    for (const RuleSubscription& known : rules.subscriptions)
        if (rules.pendingCreationFor(known.id) || metadata.unreadable.contains(known.id))
            metadata.subscriptions += known;
        else if (!findSubscription(metadata.subscriptions, known.id) && rules.firstMutationOf(known.id))
            lost += known.name;
    // The unreadable rows may name a group by its id or by its key, so both are tried. The last
    // condition keeps a group from being listed twice.
    for (const RuleSubscription& known : rules.defaultGroups.value_or(RuleSubscriptionList()))
        if ((metadata.unreadable.contains(known.id) || metadata.unreadable.contains(known.ruleGroupKey())) &&
            !findSubscription(metadata.defaultGroups, known.id))
            metadata.defaultGroups += known;
    rules.subscriptions = std::move(metadata.subscriptions);
    rules.defaultGroups = std::move(metadata.defaultGroups);
    rules.quota =
        RuleQuotaStats{.maxEntries = metadata.maxEntries, .maxSubscriptions = metadata.maxSubscriptions};
    // Whether the saves reached the disk is not looked at: what was adopted holds in memory either
    // way.
    const Task<bool> saved = m_storage.saveDefaultGroups(scope);
    co_await keepSubscriptions(scope);
    co_await saved;
    scope.ensureCurrent();
    // Announced last, when the new lists are in place and the scope is known to be current still.
    for (const QString& name : lost)
        m_groupLost.emit(name);
}

// Listeners hear of the change before the disk is written, so the list does not wait for it. Code
// after this call can rely on the scope being current.
Task<> RuleSubscriptions::keepSubscriptions(RuleScope scope) {
    m_state.changes.emit({});
    co_await m_storage.save(scope);
    scope.ensureCurrent();
}

// --- For connections ---

Task<> RuleSubscriptions::ensureReadyForConnect() {
    // Known groups, even an empty list, let a connection go on without asking the service. Without
    // them, or after an earlier refusal, a refresh is awaited. If that fails because the service
    // refuses or its answer does not fit the contract, the connection goes on; another failure,
    // such as a broken network, stops it unless the airport was refusing already.
    const RuleScope scope = co_await ready();
    const bool isRefusing = m_refusing.contains(scope.airportId());
    if (m_state.rules(scope).defaultGroups && !isRefusing)
        co_return;
    const std::exception_ptr failure = co_await refresh().failure();
    scope.ensureCurrent();
    if (!failure)
        m_refusing.remove(scope.airportId());
    else if (isRefusing || errorAs<RuleSubscriptionException>(failure) ||
             errorAs<ProviderV3ContractIncompatibility>(failure))
        markMetadataRefused(scope, failure);
    else
        std::rethrow_exception(failure);
}

// The connection goes on without the airport's groups unless they have become known meanwhile, and the next
// one asks again.
void RuleSubscriptions::markMetadataRefused(const RuleScope& scope, const std::exception_ptr& failure) {
    std::optional<RuleSubscriptionList>& groups = m_state.rules(scope).defaultGroups;
    // Groups that are known already stay in use; only an absent list becomes an empty one.
    if (!groups)
        groups.emplace();
    m_state.changes.emit({});
    // Logged and reported once for a row of refusals. ensureReadyForConnect() takes the airport
    // out after a refresh that succeeds, so a later refusal is reported again.
    if (m_refusing.contains(scope.airportId()))
        return;
    m_refusing.insert(scope.airportId());
    log(QStringLiteral("airport=%1 rule metadata refused by the service (%2); connecting with no airport "
                       "default groups for this session and retrying on the next connect")
            .arg(scope.airportId(), errorText(failure)));
    m_services.reportDegraded(failure);
}

Task<QList<EditableSnapshot>> RuleSubscriptions::enabledRules() {
    const RuleScope scope = co_await ready();
    m_sync.sendAll(scope);
    // The refresh is not awaited: this call answers with what is there, and refreshNow() applies
    // the news afterwards. Before the first refresh m_refreshedAt is empty and nothing is asked
    // here.
    if (m_refreshedAt && m_services.clock.steady() - *m_refreshedAt > 1h)
        refresh().ignoreFailure(); // other devices change them too
    co_return co_await m_packs.materializeAll(scope);
}

// Despite the name, the set holds the groups' keys, not their ids.
Task<QSet<QString>> RuleSubscriptions::disabledDefaultGroupIds() {
    const RuleScope scope = co_await ready();
    QSet<QString> groups;
    for (const RuleSubscription& group : m_state.rules(scope).shownDefaultGroups())
        if (!group.isEnabled)
            groups.insert(group.ruleGroupKey());
    co_return groups;
}

// Calls that come during a run only set the flag again. Three changes while the packs are being
// prepared thus cost one more round, not three.
void RuleSubscriptions::applyRules() {
    m_areRulesDue = true;
    m_applying.run([this] { return applyAll(); }).detach();
}

Task<> RuleSubscriptions::applyAll() {
    // The flag is cleared before the work. Cleared afterwards, it would swallow a change made
    // while materializeAll() was waiting. The scope is read anew in each round, so a switch of
    // airport is followed.
    while (std::exchange(m_areRulesDue, false)) {
        try {
            co_await m_packs.materializeAll(m_state.scope());
        } catch (const std::exception&) {
            // The list shows what is wrong, and a connection is refused where it must be.
        }
        // Also after a failure, since some of the packs may have changed before it.
        m_rulesChanged.emit({});
    }
    // No await lies between the last look at the flag and this line, so no change can slip in
    // between unseen.
    m_applying.forget(); // who changes something from now on needs another run
}

// --- Subscriptions ---

// After any other failure nobody knows whether the service has done what was asked.
static bool isRefusal(const std::exception_ptr& failure) {
    // True when the service itself has said no, which means that nothing was changed there.
    const auto* refusal = errorAs<EncryptedHttpException>(failure);
    return errorAs<RuleSubscriptionException>(failure) || (refusal && isSealedRefusal(*refusal));
}

template <class T>
Task<T> RuleSubscriptions::answerTo(RuleScope scope, Task<T> change) {
    // Awaits a change and hands on its result or its failure. After a failure that is no refusal
    // the service's list is read again, so that callers can see in m_state whether the change was
    // made after all. They still get the first failure, even when that reading succeeds, and must
    // judge for themselves.
    const std::exception_ptr failure = co_await change.failure();
    if (!failure)
        co_return co_await std::move(change);
    if (!isRefusal(failure)) {
        // A failure in here, also that of a left airport, must not hide the one of the change
        // itself.
        try {
            scope.ensureCurrent();
            co_await refreshMetadata(scope);
            applyRules();
        } catch (const std::exception&) {
            log(QStringLiteral("nobody knows whether a change was made: ") + errorText(failure));
        }
    }
    std::rethrow_exception(failure);
}

Task<QSet<QString>> RuleSubscriptions::refreshSelected(QStringList ids) {
    const RuleScope scope = co_await ready();
    co_return co_await m_state.withAirportLock(scope,
                                               [this, scope, ids] { return refreshSelectedNow(scope, ids); });
}

Task<QSet<QString>> RuleSubscriptions::refreshSelectedNow(RuleScope scope, QStringList ids) {
    RefreshedRules refreshed = co_await answerTo(scope, m_api.refreshRuleSubscriptions(ids));
    // The answer brings the whole list along, so no second request is needed.
    co_await adopt(scope, std::move(refreshed.metadata));
    applyRules();
    co_return refreshed.updated;
}

// Changes nothing in the state and needs no lock. The check keeps a preview from reaching a user
// who has moved to another airport.
Task<RulePreview> RuleSubscriptions::preview(QString url) {
    const RuleScope scope = co_await ready();
    const RulePreview preview = co_await m_api.previewRuleSubscription(url);
    scope.ensureCurrent();
    co_return preview;
}

Task<RuleSubscription> RuleSubscriptions::add(QString url, RuleAction defaultAction, QString name,
                                              QString previewId) {
    const RuleScope scope = co_await ready();
    co_return co_await m_state.withAirportLock(
        scope, [=, this] { return addNow(scope, url, defaultAction, name, previewId); });
}

Task<RuleSubscription> RuleSubscriptions::addNow(RuleScope scope, QString url, RuleAction defaultAction,
                                                 QString name, QString previewId) {
    // A copy on purpose: answerTo() may replace the list while this waits, and the old one is
    // needed to tell what is new.
    const RuleSubscriptionList known = m_state.rules(scope).subscriptions;
    const Task<RuleSubscription> answer =
        answerTo(scope, m_api.addRuleSubscription(url, defaultAction, name, previewId));
    const std::exception_ptr failure = co_await answer.failure();
    scope.ensureCurrent();
    // The service may have made it although its answer was lost.
    const RuleSubscriptionList& listed = m_state.rules(scope).subscriptions;
    // If X with the same url and name was there before and the list now has X and Y, only Y can be
    // the one just made. When there is such a one, the failure is dropped and the call succeeds.
    const auto made = std::ranges::find_if(listed, [&](const RuleSubscription& subscription) {
        return subscription.url == url && subscription.name == name &&
               !findSubscription(known, subscription.id);
    });
    if (failure && made == listed.end())
        std::rethrow_exception(failure);
    const RuleSubscription added = failure ? *made : co_await answer;
    // A record without an id could not be addressed again, and adopt() drops such rows, so it
    // never enters the state.
    if (added.id.isEmpty())
        throw StateError(QStringLiteral("add_rule_subscription returned empty id"));
    m_state.rules(scope).put(added);
    co_await keepSubscriptions(scope);
    // first() needs a length within the text, hence the minimum: a hash of 8 characters is logged
    // whole.
    log(QStringLiteral("added %1 (%2) for airport=%3 entries=%4 sha256=%5…")
            .arg(added.id, added.name, scope.airportId())
            .arg(added.entryCount)
            .arg(added.sha256.first(std::min<qsizetype>(16, added.sha256.size()))));
    applyRules();
    co_return added;
}

Task<> RuleSubscriptions::remove(QString id) {
    const RuleScope scope = co_await ready();
    id = m_state.rules(scope).presentId(id);
    // An import that still waits is dealt with by m_sync, without a removal request from here and
    // without the airport lock. Anything else is removed at the service under the lock.
    if (m_state.rules(scope).pendingCreationFor(id)) {
        co_await m_sync.remove(scope, id);
        co_await keepSubscriptions(scope);
    } else {
        co_await m_state.withAirportLock(scope, [this, scope, id] { return removeNow(scope, id); });
    }
    applyRules();
}

Task<> RuleSubscriptions::removeNow(RuleScope scope, QString id) {
    // When the answer was lost but the list read afterwards no longer has the subscription, the
    // removal has happened and goes on as a success. After a refusal the list is not read again,
    // so the row is still there and the failure is passed on.
    const std::exception_ptr failure = co_await answerTo(scope, m_api.removeRuleSubscription(id)).failure();
    if (failure && findSubscription(m_state.rules(scope).subscriptions, id))
        std::rethrow_exception(failure);
    m_state.rules(scope).removeSubscription(id);
    co_await m_sync.forget(scope, id);
    scope.ensureCurrent();
    m_packs.forget(scope, id);
    co_await keepSubscriptions(scope);
    log(QStringLiteral("removed %1 for airport=%2").arg(id, scope.airportId()));
}

Task<RuleSubscription> RuleSubscriptions::fork(QString id) {
    const RuleScope scope = co_await ready();
    co_return co_await m_state.withAirportLock(scope, [this, scope, id] { return forkNow(scope, id); });
}

Task<RuleSubscription> RuleSubscriptions::forkNow(RuleScope scope, QString id) {
    // An id found nowhere gives a record with only that id, and the service decides what to make
    // of it.
    const RuleSubscription original = findRuleSubscription(id).value_or(RuleSubscription{.id = id});
    RuleSubscription copy;
    // The two kinds have different requests: the user's own are named by id, the airport's groups
    // by key. The copy of a group is marked as the user's, because the state must treat it as
    // editable property from then on.
    if (findSubscription(m_state.rules(scope).subscriptions, id)) {
        copy = original.replacedBy(co_await answerTo(scope, m_api.forkRuleSubscription(id)));
    } else {
        copy = co_await answerTo(scope, m_api.forkDefaultRuleGroup(original.ruleGroupKey()));
        if (copy.id.isEmpty())
            throw StateError(QStringLiteral("fork_default_rule_group returned empty id"));
        copy.source = RuleSubscriptionSource::user_managed;
    }
    m_state.rules(scope).put(copy, id);
    co_await keepSubscriptions(scope);
    applyRules();
    co_return copy;
}

// The caller has put the wish into the state already, so it shows at once, before the lock is
// free. When the request ends, well or badly, the wish is taken out and the list shows what is
// really known. endWish must leave a newer wish alone.
Task<> RuleSubscriptions::fulfil(RuleScope scope, std::function<Task<>()> change,
                                 std::function<void(AirportRules&)> endWish) {
    m_state.changes.emit({});
    applyRules();
    const std::exception_ptr failure = co_await m_state.withAirportLock(scope, change).failure();
    endWish(m_state.airports[scope.airportId()]); // also when the user has left it meanwhile
    m_state.changes.emit({});
    applyRules();
    if (failure)
        std::rethrow_exception(failure);
}

Task<> RuleSubscriptions::reorder(QStringList ids) {
    const RuleScope scope = co_await ready();
    m_state.rules(scope).order = ids;
    co_await fulfil(
        scope, [this, scope, ids] { return reorderNow(scope, ids); },
        [ids](AirportRules& rules) {
            // If [a, b] is asked for and then [b, a], the end of the first finds [b, a] here and
            // leaves it for the second.
            if (rules.order == ids)
                rules.order.clear();
        });
}

Task<> RuleSubscriptions::reorderNow(RuleScope scope, QStringList ids) {
    for (QString& id : ids) // an import may have become a group while this waited
        id = m_state.rules(scope).presentId(id);
    // C++ allows no co_await inside a catch block, so the failure is carried out of it before the
    // list is read again.
    std::exception_ptr failure;
    try {
        // Places count from 1 over the whole list, with local files included though not sent. For
        // a, a local file and b, the service gets 1 for a and 3 for b, and the local file takes 2
        // below.
        for (qsizetype place = 0; place < ids.size(); ++place)
            if (!isLocalRuleFile(ids[place]))
                co_await m_api.setPriority(ids[place], place + 1);
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    if (failure) {
        try {
            co_await refreshMetadata(scope); // some of them may have their new places
        } catch (const std::exception&) {
            scope.ensureCurrent();
            log(QStringLiteral("reorder failed and authoritative refresh also failed: ") +
                errorText(std::current_exception()));
        }
        // Thrown even when the list could be read again: the user must learn that the order asked
        // for is not the one in force.
        throw RuleOrderNotSaved(QStringLiteral("Rule subscription order was not fully saved: ") +
                                errorText(failure));
    }
    // What is not among the ids keeps its priority, since indexOf() gives -1 for it.
    for (RuleSubscription& subscription : m_state.rules(scope).subscriptions)
        if (const qsizetype place = ids.indexOf(subscription.id); place >= 0)
            subscription.priority = place + 1;
    co_await keepSubscriptions(scope);
}

// The number of the request is compared, not the value. After on, off, on the first and third want
// the same, but only the third is the latest.
static bool isLatest(const AirportRules& rules, const QString& id, AirportRules::Switch wanted) {
    const auto latest = rules.switches.find(id);
    return latest != rules.switches.end() && latest->second.request == wanted.request;
}

Task<> RuleSubscriptions::setEnabled(QString id, bool isEnabled) {
    const RuleScope scope = co_await ready();
    // The number makes this wish distinct from each other one, also for the same id and value.
    const AirportRules::Switch wanted{isEnabled, ++m_switches};
    m_state.rules(scope).switches.insert_or_assign(id, wanted);
    const std::exception_ptr failure =
        co_await fulfil(
            scope, [this, scope, id, wanted] { return setEnabledNow(scope, id, wanted); },
            [id, wanted](AirportRules& rules) {
                if (isLatest(rules, id, wanted))
                    rules.switches.erase(id);
            })
            .failure();
    scope.ensureCurrent();
    const std::optional<RuleSubscription> present = findRuleSubscription(id);
    // A lost answer is forgiven when the list read afterwards shows the value that was wanted.
    // fulfil() has taken this wish out by now, so the comparison does not merely meet the wish
    // itself.
    if (failure && (isRefusal(failure) || !present || present->isEnabled != isEnabled))
        std::rethrow_exception(failure);
    // setEnabledNow() was left by the exception before it could ask for the airport's rules, so
    // that is made up for here.
    if (failure && present->isAirportDefault())
        m_services.refreshAirportRules().detach();
}

Task<> RuleSubscriptions::setEnabledNow(RuleScope scope, QString id, AirportRules::Switch wanted) {
    if (!isLatest(m_state.rules(scope), id, wanted))
        co_return; // the user has changed his mind
    const std::optional<RuleSubscription> known = findRuleSubscription(id);
    if (known && known->isAirportDefault()) {
        co_await answerTo(scope, m_api.setDefaultRuleGroupEnabled(known->ruleGroupKey(), wanted.isOn));
        RuleSubscriptionList& groups = *m_state.rules(scope).defaultGroups;
        for (RuleSubscription& group : groups)
            if (group.id == id)
                group.isEnabled = wanted.isOn;
        co_await m_storage.saveDefaultGroups(scope);
        m_services.refreshAirportRules().detach();
        co_return;
    }
    const RuleSubscription answer = co_await answerTo(scope, m_api.setEnabled(id, wanted.isOn));
    // Looked up again after the wait, because the list may have been replaced. A subscription that
    // has gone meanwhile is not put back.
    if (const auto* present = findSubscription(m_state.rules(scope).subscriptions, id)) {
        RuleSubscription updated = present->updatedBy(answer);
        updated.isEnabled = wanted.isOn;
        m_state.rules(scope).put(updated);
    }
    co_await keepSubscriptions(scope);
}

// --- Entries ---

Task<RuleEntryPage> RuleSubscriptions::listEntries(QString id, std::optional<QString> cursor,
                                                   std::optional<RuleAction> action) {
    const RuleScope scope = co_await ready();
    // An edit can reach the service while the page is on its way and would then be neither pending
    // nor in the page. With 1 and 2 pending before, and 2 and 3 afterwards, the overlay uses 1, 2
    // and 3.
    const QList<PendingRuleMutation> before = m_state.rules(scope).pendingMutationsOf(id);
    RuleEntryPage page = co_await m_api.listRuleEntries({.id = id, .cursor = cursor, .action = action});
    // What has reached the service since may be missing in the page.
    QList<PendingRuleMutation> edits = before;
    qsizetype count = page.entries.size();
    for (const PendingRuleMutation& edit : m_state.rules(scope).pendingMutationsOf(id))
        if (!before.contains(edit))
            edits += edit;
    for (const PendingRuleMutation& edit : edits)
        count += edit.changes.count();
    // Added entries go only into the first page, the one without a cursor; otherwise they would
    // turn up again in each page. The filter comes after the overlay, because an edit may have
    // changed an entry's action.
    page.entries = co_await workOnRules(
        count, [entries = std::move(page.entries), edits, addsNew = !cursor || cursor->isEmpty(), action] {
            QList<RuleEntry> shown = overlayPendingMutations(entries, edits, addsNew);
            if (action)
                shown.removeIf([action](const RuleEntry& entry) { return entry.action != *action; });
            return shown;
        });
    scope.ensureCurrent();
    co_return page;
}

// Waits for neither the disk nor the service: it works on the edits the state holds at this
// moment.
Task<QList<RuleEntry>> RuleSubscriptions::editedEntries(QString id) {
    const QList<PendingRuleMutation> edits = m_state.rules(m_state.scope()).pendingMutationsOf(id);
    qsizetype count = 0;
    for (const PendingRuleMutation& edit : edits)
        count += edit.changes.count();
    co_return co_await workOnRules(count, [edits] { return overlayPendingMutations({}, edits); });
}

// An edit is divided against the earlier ones, with waits in between. They go through m_edits so
// that a second edit does not start from a list that lacks the first.
Task<LocalMutationResult> RuleSubscriptions::mutateLocalEntries(QString subscriptionId,
                                                                RuleEntryMutation changes) {
    const RuleScope scope = co_await ready();
    co_return co_await m_edits.add([this, scope, subscriptionId, changes] {
        return mutateLocalEntriesNow(scope, subscriptionId, changes);
    });
}

static void ensureEditable(const AirportRules& rules, const QString& id) {
    const RuleSubscription* known = findSubscription(rules.subscriptions, id);
    if (!known || !known->isEditable())
        throw RuleRefusal(u"此规则订阅在本机不可用，请刷新后重试",
                          u"Routing rule subscription is not available locally");
}

// The lambda gets copies only, as the state may change while the work is under way. For that
// reason editability is checked before it and again after it.
Task<LocalMutationResult> RuleSubscriptions::mutateLocalEntriesNow(RuleScope scope, QString subscriptionId,
                                                                   RuleEntryMutation changes) {
    if (m_state.rules(scope).pendingCreationFor(subscriptionId))
        throw RuleRefusal(u"此本地文件正在同步到云端，完成后才能编辑",
                          u"Cloud sync must finish before editing this local file");
    ensureEditable(m_state.rules(scope), subscriptionId);
    const QList<PendingRuleMutation> earlier = m_state.rules(scope).mutationsOf(subscriptionId);
    qsizetype count = changes.count();
    for (const PendingRuleMutation& edit : earlier)
        count += edit.changes.count();
    const DividedEdit edit = co_await workOnRules(
        count, [airport = scope.airportId(), subscriptionId, changes, earlier, now = m_services.clock.now()] {
            return divideEdit(airport, subscriptionId, changes, earlier, now);
        });
    // The outer await ends when m_sync has taken the edit. The task it yields ends later, with the
    // outcome at the service, and goes to the caller as syncDone.
    const Task<OperationOutcome> synced = co_await m_sync.add(scope, edit.queued, edit.local, earlier);
    ensureEditable(m_state.rules(scope), subscriptionId); // it may have been removed meanwhile
    m_state.changes.emit({});
    applyRules();
    // cloudCount leaves out removals; merge() compares it with surviving entries, which are
    // additions and updates too.
    co_return LocalMutationResult{.syncDone = synced,
                                  .report = edit.report,
                                  .cloudCount =
                                      edit.queued.changes.add.size() + edit.queued.changes.update.size()};
}

Task<RuleSubscriptions::Merged> RuleSubscriptions::merge(QString subscriptionId, QList<RuleEntry> added,
                                                         QList<RuleEntry> changed) {
    // Both lists advance together. With 2500 added and 300 changed the parts are 1000 and 300,
    // 1000 and 0, 500 and 0, as mid() past the end gives an empty list. If a part fails, the ones
    // before it stay applied.
    constexpr qsizetype atOnce = 1000;
    Merged merged;
    for (qsizetype i = 0; i < added.size() || i < changed.size(); i += atOnce) {
        const RuleEntryMutation changes{.add = added.mid(i, atOnce), .update = changed.mid(i, atOnce)};
        const LocalMutationResult part = co_await mutateLocalEntries(subscriptionId, changes);
        // Of 1300 changes, 1290 may survive and 1200 go to the service: that is 10 skipped and 90
        // on this device only.
        const qsizetype applied = part.report.survivingEntries(changes.add + changes.update).size();
        merged.applied += applied;
        merged.skipped += changes.count() - applied;
        merged.localOnly += applied - part.cloudCount;
        merged.syncDone.push_back(part.syncDone);
    }
    co_return merged;
}

Task<RuleFileImportResult> RuleSubscriptions::importRuleFile(QString name, RuleAction defaultAction,
                                                             QList<RuleEntry> entries) {
    const RuleScope scope = co_await ready();
    // Trimmed before it is measured, so a name of spaces alone is refused as empty. The limits
    // include their ends: 64 is still accepted, and so is a file with exactly largestRuleGroup
    // entries.
    name = trimmed(name);
    if (name.isEmpty() || name.size() > 64)
        throw RuleRefusal(u"名称须为 1-64 个字符", u"Rule file name must be 1-64 characters");
    if (entries.isEmpty())
        throw RuleRefusal(u"规则文件里没有规则", u"Rule file does not contain any rules");
    if (entries.size() > largestRuleGroup)
        throw RuleRefusal(u"规则文件超过 200,000 条规则", u"Rule file exceeds the 200,000 entry limit");
    PreparedImport prepared =
        co_await workOnRules(entries.size(), [airport = scope.airportId(), name, defaultAction, entries,
                                              now = m_services.clock.now()] {
            return prepareImport(airport, name, defaultAction, entries, now);
        });
    // The preparation may have outlasted the airport; the import must not be kept for one the user
    // has left.
    scope.ensureCurrent();
    // Both sizes are read before the creation is moved away below. With 500 local entries and 480
    // for the service, the result reports 500 enabled and 20 local only.
    const qsizetype enabled = prepared.creation.localEntries.size();
    const qsizetype sent = prepared.creation.entries.size();
    Task<OperationOutcome> synced =
        co_await m_sync.add(scope, std::move(prepared.creation), std::move(prepared.snapshot));
    m_state.changes.emit({});
    applyRules();
    co_return RuleFileImportResult{std::move(synced), enabled, enabled - sent};
}

// Memory is emptied before the first wait, so nothing of the account is shown while the disk is
// being cleared. A failure to clear it reaches the caller.
Task<> RuleSubscriptions::leaveAccount() {
    m_state.reset();
    m_withoutRules.clear();
    co_await m_storage.clear();
}

} // namespace vossik

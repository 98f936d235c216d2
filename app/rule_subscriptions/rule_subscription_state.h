// What the client knows of the rule subscriptions of the signed-in account, for each airport.
#pragma once

#include "base/async/flow.h"
#include "base/async/notifier.h"
#include "foundation/failures.h"
#include "identity/request_scope.h"
#include "routing_rules/routing_rules_pack.h"
#include "rule_subscriptions/pending_rule_changes.h"
#include "rule_subscriptions/rule_metadata.h"

#include <QSet>
#include <map>

namespace vossik {

class RuleScopeChanged : public RequestScopeChanged {
public:
    RuleScopeChanged();
    QString typeName() const override { return QStringLiteral("RuleScopeChanged"); }
};

// For whom something is done. All of it is out of date once another account or airport is there.
class RuleScope {
public:
    // The counter outlives the scope.
    RuleScope(const std::uint64_t& resets, QString accountId, const SessionGeneration& session,
              const AirportConfig& airport);

    const QString& airportId() const { return m_request.airportId(); }
    // Empty while nobody knows it.
    const QString& accountId() const { return m_accountId; }
    bool operator==(const RuleScope& other) const;

    bool isCurrent() const { return *m_currentResets == m_resets && m_request.isCurrent(); }
    // Fails with a RuleScopeChanged.
    void ensureCurrent() const;
    // The same for the account alone: what the user did may be written although he is at another airport now.
    void ensureSameAccount() const;

private:
    const std::uint64_t* m_currentResets;
    std::uint64_t m_resets;
    QString m_accountId;
    const SessionGeneration* m_session;
    RequestScope m_request;
};

// The rules of one subscription, ready for the core.
struct EditableSnapshot {
    RuleSubscription subscription;
    RoutingRulesPack pack;
    QSet<QString> edits; // the operations that the pack has
    QString successor;   // the digest of the service's pack once it had confirmed the latest of them

    bool isBlocking() const {
        return subscription.isBlocking() || !pack.blockDomains.isEmpty() || !pack.blockIps.isEmpty();
    }
};

struct AirportRules {
    // As the service has them, in its order, and the imports that it does not have yet.
    RuleSubscriptionList subscriptions;
    std::optional<RuleSubscriptionList> defaultGroups; // none while nothing has told of them
    std::optional<RuleQuotaStats> quota;
    // The oldest first. Those that the service has confirmed stay until the disk has its new pack.
    QList<PendingRuleMutation> mutations;
    QList<PendingRuleCreation> creations;

    // The rest is known in memory alone.
    std::map<QString, CreationSyncState> syncStates; // of creations that were tried, by their local ids
    std::map<QString, QString> imported; // the groups that imports have become, by their local ids
    QSet<QString> sending;               // the subscriptions and imports that are on their way to the service
    std::map<QString, EditableSnapshot> snapshots; // by the subscriptions' ids
    // What the user wants and the service has not confirmed yet
    struct Switch {
        bool isOn;
        std::uint64_t request;
    };
    std::map<QString, Switch> switches; // by the ids of subscriptions and default groups
    QStringList order;

    // As the user wants them, the first in force first.
    RuleSubscriptionList shownSubscriptions() const;
    RuleSubscriptionList shownDefaultGroups() const;
    QList<PendingRuleMutation> mutationsOf(const QString& subscriptionId) const;
    // All that is to be laid over the rules that the service has for a subscription.
    QList<PendingRuleMutation> pendingMutationsOf(const QString& subscriptionId) const;
    const PendingRuleCreation* pendingCreationFor(const QString& localId) const;
    // That of the group, also for the one that it had as an import.
    QString presentId(const QString& id) const;
    // The next one to send. Null when there is none.
    const PendingRuleMutation* firstMutationOf(const QString& subscriptionId) const;

    // Puts it in the place of the one that it follows.
    void put(RuleSubscription subscription, const QString& formerId);
    void put(const RuleSubscription& subscription) { put(subscription, subscription.id); }
    void removeSubscription(const QString& id);
    void removeMutation(const QString& operationId);
    // And what stands for it in the list.
    void removeCreation(const QString& localId);
};

// What has become of an edit or an import at the service: the subscription as it is there. None: the
// operation stays where it is and is tried again.
using OperationOutcome = std::optional<RuleSubscription>;

class RuleSubscriptionState {
public:
    RuleSubscriptionState(const SessionGeneration& session, const AirportConfig& airport,
                          std::function<QString()> accountId)
        : m_session(session)
        , m_airport(airport)
        , m_accountId(std::move(accountId)) {}

    // That of now. Forgets everything when another account is there.
    RuleScope scope();
    void reset();
    void settle(const QString& operationId, OperationOutcome outcome);

    AirportRules& rules(const RuleScope& scope) {
        scope.ensureCurrent();
        return airports[scope.airportId()];
    }
    // Runs what changes something at the service one after the other, and not for a scope that has gone.
    template <class Step>
    std::invoke_result_t<Step> withAirportLock(const RuleScope& scope, Step step) {
        return m_turns[scope.airportId()].add([scope, step = std::move(step)] {
            scope.ensureCurrent();
            return step();
        });
    }

    std::map<QString, AirportRules> airports;
    bool isLoaded = false; // from the disk, for this account
    // Who waits for an operation to reach the service.
    std::map<QString, Completer<OperationOutcome>> waiting;
    Stream<std::monostate> changes; // of anything that is shown

private:
    struct Account {
        std::uint64_t session = 0;
        QString id;

        bool operator==(const Account&) const = default;
    };
    Account account() const { return {m_session.current(), m_accountId()}; }

    const SessionGeneration& m_session;
    const AirportConfig& m_airport;
    const std::function<QString()> m_accountId;
    Account m_account; // as last seen
    std::uint64_t m_resets = 0;
    std::map<QString, Serial> m_turns; // a slow airport does not hold up the next one
};

} // namespace vossik

// Brings the user's edits and imported files to the service: in their order, once each, and however long it
// takes. Until then they lie on the disk and are in force on this device.
#pragma once

#include "routing_rules/rule_normalization.h"
#include "rule_subscriptions/rule_packs.h"
#include "rule_subscriptions/rule_subscription_storage.h"

namespace vossik {

// The service cannot keep these rules.
class RuleCloudUnsupported : public Error {
public:
    using Error::Error;
    QString typeName() const override { return QStringLiteral("RuleCloudUnsupported"); }
};

class RuleSync {
public:
    struct Services {
        RuleSubscriptionState& state;
        RuleSubscriptionStorage& storage;
        RuleSubscriptionApi& api;
        RulePacks& packs;
        std::function<void()> delivered; // the service has something new
        Clock& clock;
        LogLine log;
    };
    explicit RuleSync(Services services);

    // These end when the disk has it, and give when the service has it. They fail when the disk refuses, and
    // then nothing has changed.
    // An edit in two parts, each of which may be empty. What is local takes the place of the earlier ones
    // that are.
    Task<Task<OperationOutcome>> add(RuleScope scope, PendingRuleMutation queued, PendingRuleMutation local,
                                     QList<PendingRuleMutation> earlier);
    Task<Task<OperationOutcome>> add(RuleScope scope, PendingRuleCreation creation,
                                     EditableSnapshot snapshot);
    // An import that the service does not have yet. Fails when the disk refuses, and then it stays.
    Task<> remove(RuleScope scope, QString localId);

    // The service has a group that this device has not seen before.
    void noteListed(const RuleScope& scope, const RuleSubscription& subscription);
    // Tries all that waits.
    void sendAll(const RuleScope& scope);
    // The edits of a subscription that is gone.
    Task<> forget(RuleScope scope, QString subscriptionId);

private:
    Task<OperationOutcome> outcomeOf(const QString& operationId);
    void send(const RuleScope& scope, const QString& subscriptionId);
    Task<> sendNow(RuleScope scope, QString subscriptionId);

    Task<> replayMutations(RuleScope scope, QString subscriptionId);
    // False when no later edit can put right what the service refuses.
    Task<bool> joinEdits(RuleScope scope, QString subscriptionId);
    Task<> settleMutation(RuleScope scope, PendingRuleMutation mutation, RuleSubscription answer);

    Task<> replayCreation(RuleScope scope, QString localId);
    Task<> create(RuleScope scope, PendingRuleCreation creation);
    Task<std::optional<PendingRuleCreation>> negotiateCreation(RuleScope scope, PendingRuleCreation creation);
    Task<> keep(RuleScope scope, QList<PendingRuleMutation> edits);
    Task<> settleCreation(RuleScope scope, PendingRuleCreation creation, RuleSubscription answer,
                          QList<PendingRuleMutation> rest);
    Task<> removeLateResult(QString subscriptionId);

    void log(const QString& line) const { m_services.log(QStringLiteral("[RuleSubscriptions] ") + line); }

    const Services m_services;
    RuleNormalization m_normalization;
};

} // namespace vossik

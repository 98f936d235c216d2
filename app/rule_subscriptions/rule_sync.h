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
        LogLine log;
    };
    explicit RuleSync(Services services);

    using Outcome = Task<std::optional<RuleSubscription>>;
    // These end when the disk has it, and give when the service has it. They fail when the disk refuses, and
    // then nothing has changed.
    Task<Outcome> add(RuleScope scope, PendingRuleMutation mutation);
    Task<Outcome> add(RuleScope scope, PendingRuleCreation creation, RuleSnapshot snapshot);

    // Tries all that waits.
    void sendAll(const RuleScope& scope);
    // What waits for a subscription that is gone.
    Task<> forget(RuleScope scope, QString subscriptionId);

private:
    Outcome outcomeOf(const QString& operationId);
    void send(const RuleScope& scope, const QString& subscriptionId);
    Task<> sendNow(RuleScope scope, QString subscriptionId);

    Task<> sendMutations(RuleScope scope, QString subscriptionId);
    Task<> settleMutation(RuleScope scope, PendingRuleMutation mutation, RuleSubscription answer);

    Task<> sendCreation(RuleScope scope, QString localId);
    Task<> create(RuleScope scope, PendingRuleCreation creation);
    Task<std::optional<PendingRuleCreation>> negotiate(RuleScope scope, PendingRuleCreation creation);
    // What the service did not get of an import, and what still is in force on this device.
    struct Remainder {
        std::optional<PendingRuleMutation> geosite; // to be sent once more
        PendingRuleMutation local;
    };
    static Remainder remainderOf(const PendingRuleCreation& creation, const QString& subscriptionId);
    Task<> settleCreation(RuleScope scope, PendingRuleCreation creation, RuleSubscription answer,
                          Remainder rest);
    Task<> removeLateResult(QString subscriptionId);

    void log(const QString& line) const { m_services.log(QStringLiteral("[RuleSubscriptions] ") + line); }

    const Services m_services;
    RuleNormalization m_normalization;
};

} // namespace vossik

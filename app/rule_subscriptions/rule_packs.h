// Makes the rules of the subscriptions ready for the core: the service's packs with the user's edits in them.
#pragma once

#include "base/async/worker.h"
#include "routing_rules/local_rule_changes.h"
#include "rule_subscriptions/rule_blob_downloads.h"
#include "rule_subscriptions/rule_subscription_api.h"
#include "rule_subscriptions/rule_subscription_storage.h"

namespace vossik {

// A connection must not be made as the rules stand; the message is for the user.
class RuleConnectBlocked : public Error {
public:
    using Error::Error;
    QString typeName() const override { return QStringLiteral("RuleConnectBlocked"); }
};

// Work on few rules is done at once, that on many by a worker.
template <class Work>
Task<std::invoke_result_t<Work>> workOnRules(qsizetype count, Work work) {
    constexpr qsizetype many = 2000;
    if (count >= many)
        co_return co_await onWorker([work = std::move(work)]() mutable {
            const Work own = std::move(work); // what it was given is freed there too
            return own();
        });
    co_return work();
}

constexpr qsizetype largestRuleGroup = 200'000; // entries

class RulePacks {
public:
    struct Services {
        RuleSubscriptionState& state;
        RuleSubscriptionStorage& storage;
        RuleSubscriptionApi& api;
        RuleBlobDownloads& downloads;
        bool isLegacy; // the service names addresses for its packs
        Clock& clock;
        LogLine log;
    };
    explicit RulePacks(Services services)
        : m_services(std::move(services)) {}

    // The rules of all enabled subscriptions, the first in force first. Fails with a RuleConnectBlocked when
    // traffic would get through that one of them should hold back, or when it takes too long.
    Task<QList<EditableSnapshot>> materializeAll(RuleScope scope);

    // Puts all waiting edits into the rules that are ready for this subscription, if any are. The service's
    // pack with this digest has them too.
    Task<> layEditsOver(RuleScope scope, QString subscriptionId, QString successor);

    // Has the rules of an import on the disk for the group that it becomes, until the service's pack takes
    // their place.
    Task<> keepOwn(RuleScope scope, QString localId, QString subscriptionId);

    // Of a subscription that is gone.
    void forget(const RuleScope& scope, const QString& subscriptionId);

private:
    struct Batch {
        RuleSubscriptionList subscriptions;
        std::chrono::nanoseconds end; // of all fetching, on the steady clock
        std::vector<std::optional<EditableSnapshot>> snapshots;
        std::size_t next = 0;
    };

    Task<> loadNext(RuleScope scope, std::shared_ptr<Batch> batch);
    Task<std::optional<EditableSnapshot>>
    materializeForConnect(RuleScope scope, RuleSubscription subscription, std::chrono::nanoseconds end);
    Task<EditableSnapshot> loadCurrent(RuleScope scope, RuleSubscription subscription,
                                       std::chrono::nanoseconds end);
    Task<std::optional<EditableSnapshot>> fallBack(RuleScope scope, RuleSubscription subscription,
                                                   std::exception_ptr failure);
    Task<EditableSnapshot> applyPendingMutations(RuleScope scope, EditableSnapshot snapshot);

    Task<RoutingRulesPack> load(RuleScope scope, RuleSubscription subscription, std::chrono::nanoseconds end);
    Task<RoutingRulesPack> fetch(RuleScope scope, RuleSubscription subscription);
    Task<RoutingRulesPack> fetchBlob(RuleScope scope, RuleSubscription subscription);
    Task<QByteArray> download(RuleScope scope, RuleSubscription subscription);
    Task<> keep(RuleScope scope, RuleSubscription subscription, QByteArray bytes);
    Task<> dropConfirmedEdits(RuleScope scope, RuleSubscription subscription);
    Task<RoutingRulesPack> fetchAllEntries(RuleScope scope, QString subscriptionId);
    Task<RoutingRulesPack> materializeEntries(RuleScope scope, QList<RuleEntry> entries);

    const EditableSnapshot* snapshotOf(const RuleScope& scope, const QString& subscriptionId) const;
    void setLocalError(const RuleScope& scope, const QString& subscriptionId,
                       std::optional<LocalRuleTrouble> trouble);
    void log(const QString& line) const { m_services.log(QStringLiteral("[RuleSubscriptions] ") + line); }

    const Services m_services;
};

} // namespace vossik

#include "rule_subscriptions/rule_metadata.h"

#include "base/error.h"
#include "base/record_members.h"

namespace vossik {

// A record that cannot be read costs only itself.
static RuleSubscriptionList readList(const Json* list, RuleSubscription (*read)(const Json&)) {
    RuleSubscriptionList subscriptions;
    if (!list || !list->is_array())
        return subscriptions;
    for (const Json& record : *list)
        try {
            subscriptions += read(record);
        } catch (const TypeError&) {
            continue;
        }
    return subscriptions;
}

RuleQuotaStats RuleQuotaStats::countedFrom(const RuleSubscriptionList& subscriptions) const {
    RuleQuotaStats counted{.maxEntries = maxEntries, .maxSubscriptions = maxSubscriptions};
    for (const RuleSubscription& subscription : subscriptions) {
        counted.totalEntries += subscription.entryCount;
        if (!subscription.isEnabled)
            continue;
        counted.enabledEntries += subscription.entryCount;
        ++counted.enabledSubscriptions;
    }
    return counted;
}

RuleMetadataResponse RuleMetadataResponse::fromJson(const Json& answer) {
    const RecordMembers members(answer);
    RuleMetadataResponse metadata;
    metadata.subscriptions = readList(member(answer, "subscriptions"), &RuleSubscription::fromJson);
    metadata.defaultGroups =
        readList(member(answer, "default_groups"), &RuleSubscription::fromDefaultGroupJson);
    // Some services name them among the subscriptions as well.
    metadata.subscriptions.removeIf([&metadata](const RuleSubscription& subscription) {
        if (!subscription.isAirportDefault())
            return false;
        if (!findSubscription(metadata.defaultGroups, subscription.id))
            metadata.defaultGroups += subscription;
        return true;
    });
    metadata.maxEntries = members.integer("quota_entry_count", metadata.maxEntries);
    metadata.maxSubscriptions = members.integer("quota_subscriptions", metadata.maxSubscriptions);
    return metadata;
}

} // namespace vossik

/*
 * Turns the service's JSON answer into subscriptions, default groups and limits, and counts what a
 * set of subscriptions takes of those limits. Both lists go through readList, which collects the
 * identifiers of records it cannot read. fromJson then sorts misplaced default groups into their
 * own list.
 */
#include "rule_subscriptions/rule_metadata.h"

#include "base/error.h"

namespace vossik {

// A record that cannot be read costs only itself.
static RuleSubscriptionList readList(const Json* list, RuleSubscription (*read)(const Json&),
                                     QStringList& unreadable) {
    RuleSubscriptionList subscriptions;
    if (!list || !list->is_array())
        return subscriptions;
    for (const Json& record : *list)
        try {
            subscriptions += read(record);
        } catch (const TypeError&) {
            // Each identifier that is present is noted, up to three for one record.
            for (const char* id : {"id", "group_id", "default_group_id"})
                if (const auto text = readOptionalText(member(record, id)))
                    unreadable += *text;
        }
    return subscriptions;
}

RuleQuotaStats RuleQuotaStats::countedFrom(const RuleSubscriptionList& subscriptions) const {
    RuleQuotaStats counted{.maxEntries = maxEntries, .maxSubscriptions = maxSubscriptions};
    for (const RuleSubscription& subscription : subscriptions) {
        // Disabled ones count towards the total: 300 entries enabled and 200 disabled give 500 in
        // total and 300 enabled.
        counted.totalEntries += subscription.entryCount;
        if (!subscription.isEnabled)
            continue;
        counted.enabledEntries += subscription.entryCount;
        ++counted.enabledSubscriptions;
    }
    return counted;
}

RuleMetadataResponse RuleMetadataResponse::fromJson(const Json& answer) {
    RuleMetadataResponse metadata;
    metadata.subscriptions =
        readList(member(answer, "subscriptions"), &RuleSubscription::fromJson, metadata.unreadable);
    metadata.defaultGroups = readList(member(answer, "default_groups"),
                                      &RuleSubscription::fromDefaultGroupJson, metadata.unreadable);
    // Some services name them among the subscriptions as well.
    metadata.subscriptions.removeIf([&metadata](const RuleSubscription& subscription) {
        if (!subscription.isAirportDefault())
            return false;
        // A group named in both lists keeps its record from default_groups.
        if (!findSubscription(metadata.defaultGroups, subscription.id))
            metadata.defaultGroups += subscription;
        return true;
    });
    // metadata still holds its defaults here, 500,000 entries and 5 subscriptions, which remain
    // when the answer gives no number.
    metadata.maxEntries = asInt(member(answer, "quota_entry_count")).value_or(metadata.maxEntries);
    metadata.maxSubscriptions =
        asInt(member(answer, "quota_subscriptions")).value_or(metadata.maxSubscriptions);
    return metadata;
}

} // namespace vossik

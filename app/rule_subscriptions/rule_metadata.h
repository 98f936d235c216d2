// What the service answers when it is asked for the rule subscriptions of an airport.
#pragma once

#include "rule_subscriptions/rule_subscription.h"

namespace vossik {

struct RuleQuotaStats {
    std::int64_t totalEntries = 0;
    std::int64_t maxEntries = 0;
    std::int64_t maxSubscriptions = 0;
    std::int64_t enabledEntries = 0;
    std::int64_t enabledSubscriptions = 0;

    bool operator==(const RuleQuotaStats&) const = default;

    // The same limits with what these subscriptions take of them.
    RuleQuotaStats countedFrom(const RuleSubscriptionList& subscriptions) const;
};

struct RuleMetadataResponse {
    RuleSubscriptionList subscriptions;
    RuleSubscriptionList defaultGroups;
    // The identifiers in records that make no sense: what is known of those groups still holds.
    QStringList unreadable;
    std::int64_t maxEntries = 500'000;
    std::int64_t maxSubscriptions = 5;

    static RuleMetadataResponse fromJson(const Json& answer);
};

} // namespace vossik

// One group of rules that the service keeps for the account, as it tells of it and as the client stores it.
#pragma once

#include "base/enumeration.h"
#include "routing_rules/rule_action.h"

namespace vossik {

// Names as the service writes them.
VOSSIK_ENUMERATION(RuleSubscriptionSource, upstream, user_managed, airport_default, unknown);
VOSSIK_ENUMERATION(RuleSourceFormat, clash_full, clash_provider, surge, quantumult, shadowrocket,
                   v2ray_plaintext, autoproxy, domain_list, unknown);

// What is wrong with its rules on this device: those of an older version are in force, or none.
VOSSIK_ENUMERATION(LocalRuleTrouble, olderVersion, notInForce);

// The word for what becomes of entries without an action of their own: "DIRECT", "PROXY" or "REJECT".
QString defaultActionWord(RuleAction action);
// `direct` for anything that is no such word.
RuleAction defaultActionOf(const QString& word);

// How many entries have which action.
struct ActionBreakdown {
    std::int64_t direct = 0;
    std::int64_t proxy = 0;
    std::int64_t block = 0;
    std::int64_t unspecified = 0;

    bool operator==(const ActionBreakdown&) const = default;

    std::int64_t withAction() const { return direct + proxy + block; }
    std::int64_t total() const { return withAction() + unspecified; }

    static ActionBreakdown single(RuleAction action, std::int64_t count);
    static ActionBreakdown fromJson(const Json* map);
    Json toJson() const;
};

struct RuleSubscription {
    QString id;
    QString url;
    QString name;
    RuleAction defaultAction = RuleAction::direct;
    bool isEnabled = true;
    std::int64_t entryCount = 0;
    std::int64_t undeliverableEntries = 0; // kept by the service, but nothing the core could use
    std::int64_t size = 0;                 // bytes
    QString sha256;                        // of its pack; both are empty while there is none
    QString packUrl;
    std::int64_t updatedAt = 0; // Unix seconds
    std::optional<QString> lastError;
    std::optional<std::int64_t> nextRefreshAt;
    bool isTruncated = false;
    std::int64_t priority = 0; // the smallest comes first
    RuleSourceFormat format = RuleSourceFormat::unknown;
    ActionBreakdown actions;
    RuleSubscriptionSource source = RuleSubscriptionSource::upstream;
    std::optional<std::int64_t> forkedAt;
    std::optional<QString> forkedFromSha;
    std::optional<QString> defaultGroupId;
    std::optional<QString> category;
    std::optional<QString> description;
    // What the service allows, where it says so.
    std::optional<bool> editable;
    std::optional<bool> deletable;
    std::optional<bool> copyable;
    std::optional<bool> toggleable;
    std::optional<bool> quotaExempt;
    // Known on this device alone and never stored
    std::optional<LocalRuleTrouble> localError;
    std::optional<std::int64_t> localEntryCount;
    std::optional<std::int64_t> localEntriesSize;

    bool operator==(const RuleSubscription&) const = default;

    // Fails with a TypeError when a member has another type than it should have.
    static RuleSubscription fromJson(const Json& map);
    // A group that the airport gives to all: a whole record, or a bare description.
    static RuleSubscription fromDefaultGroupJson(const Json& map);
    Json toJson() const;

    // What the service tells now of this subscription: what it leaves out stays, and so does what the user
    // has chosen (default action, switch, priority) and the source.
    RuleSubscription updatedBy(const RuleSubscription& answer) const;

    // The editable copy that takes its place.
    RuleSubscription replacedBy(const RuleSubscription& copy) const;

    bool isAirportDefault() const { return source == RuleSubscriptionSource::airport_default; }
    // The identifier that the service has for a default group.
    QString ruleGroupKey() const;
    bool isEditable() const;
    // Into an editable copy.
    bool isConvertible() const;
    bool isDeletable() const;
    bool isToggleable() const;
    // Whether traffic would get through that it should hold back, if its rules were missing.
    bool isBlocking() const { return defaultAction == RuleAction::block || actions.block > 0; }
};

using RuleSubscriptionList = QList<RuleSubscription>;

// Null when there is none.
const RuleSubscription* findSubscription(const RuleSubscriptionList& subscriptions [[clang::lifetimebound]],
                                         const QString& id);

// Takes out those without an identifier, which nothing can be done with; gives how many there were.
qsizetype dropEmptyIdRows(RuleSubscriptionList& subscriptions);

} // namespace vossik

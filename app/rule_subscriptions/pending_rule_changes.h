// Changes of the user's rules that hold on this device and that the service does not have yet. With hundreds
// of thousands of entries they are made and read on a worker.
#pragma once

#include "base/async/clock.h"
#include "routing_rules/rule_entry.h"
#include "rule_subscriptions/rule_subscription.h"

namespace vossik {

// An edit of one subscription's entries.
struct PendingRuleMutation {
    QString operationId;
    QString subscriptionId;
    RuleEntryMutation changes;
    std::int64_t createdAt = 0; // milliseconds since 1970
    bool isLocal = false;       // never sent: the service would not keep these rules
    bool isConfirmed = false;   // the service has it, but the disk does not have the service's new pack yet

    bool operator==(const PendingRuleMutation&) const = default;

    // Fail with a FormatError or TypeError for what is no such record.
    static PendingRuleMutation fromJson(const Json& map);
    Json toJson() const;

    static PendingRuleMutation make(const QString& airportId, const QString& subscriptionId,
                                    const RuleEntryMutation& changes,
                                    std::chrono::system_clock::time_point now);
};

// A rule file that was imported and is to become a subscription of its own.
struct PendingRuleCreation {
    QString operationId;
    QString localId; // stands for the subscription until the service has named it
    QString name;
    RuleAction defaultAction = RuleAction::direct;
    QList<RuleEntry> entries;      // to send
    QList<RuleEntry> localEntries; // in force on this device
    std::int64_t createdAt = 0;    // milliseconds since 1970
    // Groups that the service listed with so many entries before this device could change them
    QStringList seenWhole;

    bool operator==(const PendingRuleCreation&) const = default;

    static PendingRuleCreation fromJson(const Json& map);
    Json toJson() const;

    static PendingRuleCreation make(const QString& airportId, const QString& name, RuleAction defaultAction,
                                    const QList<RuleEntry>& entries, const QList<RuleEntry>& localEntries,
                                    std::chrono::system_clock::time_point now);

    bool isReplayable() const;
    // The subscription as this device has it until the service does.
    RuleSubscription localSubscription() const;
    // An edit that sends the GeoSite rules once more which the service did not take with the others; none
    // when there are none.
    std::optional<PendingRuleMutation> geositeFollowUp(const QString& subscriptionId) const;
};

// Whether the subscription exists on this device alone.
bool isLocalRuleFile(const QString& subscriptionId);

// How a creation stands that was tried and still waits.
VOSSIK_ENUMERATION(CreationSyncState, syncing, cloudUnsupported);

Json entriesToJson(const QList<RuleEntry>& entries);
// An empty list for anything but a list.
QList<RuleEntry> entriesFromJson(const Json* list);

// What is left of an edit after a later one, and both as one.
RuleEntryMutation withoutRulesOf(RuleEntryMutation earlier, const RuleEntryMutation& later);
RuleEntryMutation joined(const RuleEntryMutation& earlier, const RuleEntryMutation& later);

// The entries as they will be once the service has the changes. New ones go to the end, or are left out
// unless `addsNew`.
QList<RuleEntry> overlayPendingMutations(const QList<RuleEntry>& entries,
                                         const QList<PendingRuleMutation>& mutations, bool addsNew = true);

} // namespace vossik

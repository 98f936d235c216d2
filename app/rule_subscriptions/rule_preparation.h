// What the user changes or imports, made ready for this device and for the service. For workers: there may be
// hundreds of thousands of rules.
#pragma once

#include "routing_rules/local_rule_changes.h"
#include "rule_subscriptions/rule_subscription_state.h"

namespace vossik {

// An edit, divided into what the service gets and what stays on this device.
struct DividedEdit {
    LocalChangeReport report;
    PendingRuleMutation queued;
    PendingRuleMutation local; // with what earlier edits have left there
};
// Fails with a RuleRefusal when this device can use nothing of it.
DividedEdit divideEdit(const QString& airportId, const QString& subscriptionId,
                       const RuleEntryMutation& changes, const QList<PendingRuleMutation>& earlier,
                       SystemTime now);

// A file that becomes a group.
struct PreparedImport {
    PendingRuleCreation creation;
    EditableSnapshot snapshot;
};
// Fails with a RuleRefusal that says why there is no such group.
PreparedImport prepareImport(const QString& airportId, const QString& name, RuleAction defaultAction,
                             const QList<RuleEntry>& entries, SystemTime now);

} // namespace vossik

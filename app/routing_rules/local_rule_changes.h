// Folds the user's own rule entries into a pack, so that they take effect on this device at once, and tells
// what became of each entry. All values here are plain data that workers can take and give.
#pragma once

#include "routing_rules/routing_rules_pack.h"
#include "routing_rules/rule_entry.h"
#include "routing_rules/rule_entry_validator.h"

namespace vossik {

// Why some hosts were refused, in the order in which they were found.
class HostReasons {
public:
    void add(const QString& host, const LocalOnlyReason& reason);
    bool contains(const QString& host) const { return m_hosts.contains(host); }
    const QList<LocalOnlyRule>& all() const { return m_reasons; }

private:
    QList<LocalOnlyRule> m_reasons;
    QSet<QString> m_hosts;
};

struct LocalChangeReport {
    QSet<QString> unsupportedHosts;  // no rules at all
    QSet<QString> skippedDirectives; // lines such as MATCH, which have no match form
    HostReasons serverRejectedHosts; // filled by those who ask the service
    HostReasons localOnlyHosts;      // applied, but the service would not keep them

    // The entries that take effect on this device.
    QList<RuleEntry> survivingEntries(const QList<RuleEntry>& entries) const;
    // Those of them to send to the service, without the ones it would merge.
    QList<RuleEntry> syncableEntries(const QList<RuleEntry>& entries) const;
};

struct MaterializeResult {
    RoutingRulesPack rules;
    LocalChangeReport report;
};

// An entry replaces what the pack holds under the same key, in whatever list.
MaterializeResult applyLocalChanges(const RoutingRulesPack& pack, const RuleEntryMutation& changes,
                                    SystemTime now);
// One after another.
RoutingRulesPack applyPendingChanges(RoutingRulesPack pack, const QList<RuleEntryMutation>& changes,
                                     SystemTime now);

// The hosts that can be removed from the service's groups, because it could keep them.
QStringList removableHosts(const QStringList& hosts);

} // namespace vossik

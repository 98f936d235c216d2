// Folds the user's own rule entries into a pack, so that they take effect on this device at once, and tells
// what became of each entry.
#pragma once

#include "routing_rules/routing_rules_pack.h"
#include "routing_rules/rule_entry.h"

namespace vossik {

// Why some hosts were refused, in the order in which they were found.
class HostReasons {
public:
    void add(const QString& host, const QString& reason);
    bool contains(const QString& host) const { return m_hosts.contains(host); }

    // Each host followed by its reason in full-width brackets.
    QStringList summaries() const;

    Json toWorkerMap() const;
    static HostReasons fromWorkerMap(const Json* value);

private:
    QList<std::pair<QString, QString>> m_reasons;
    QSet<QString> m_hosts;
};

struct LocalChangeReport {
    QSet<QString> unsupportedHosts;  // no rules at all
    QSet<QString> skippedDirectives; // lines such as MATCH, which are no match forms
    HostReasons serverRejectedHosts; // filled by those who ask the service
    HostReasons localOnlyHosts;      // applied, but the service would not keep them

    // The entries that take effect on this device.
    QList<RuleEntry> survivingEntries(const QList<RuleEntry>& entries) const;
    // Those of them to send to the service, without the ones it would merge.
    QList<RuleEntry> syncableEntries(const QList<RuleEntry>& entries) const;
};

// An entry replaces what the pack holds under the same key, in whatever list.
RoutingRulesPack applyLocalChanges(const RoutingRulesPack& pack, const RuleEntryMutation& changes,
                                   SystemTime now, LocalChangeReport* report = nullptr);
// One after another.
RoutingRulesPack applyPendingChanges(RoutingRulesPack pack, const QList<RuleEntryMutation>& changes,
                                     SystemTime now);

// The hosts that can be removed from the service's groups, because it could keep them.
QStringList removableHosts(const QStringList& hosts);

// Entry points for background workers: plain data in, plain data out.
Json applyEntryMutationInWorker(const Json& request, SystemTime now);
Json applyEntryMutationBatchInWorker(const Json& request, SystemTime now);

// What applyEntryMutationInWorker answers.
struct MaterializeResult {
    RoutingRulesPack rules;
    LocalChangeReport report;

    static MaterializeResult fromWorkerMap(const Json& answer);
};

} // namespace vossik

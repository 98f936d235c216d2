/*
 * Sorts the rules of an edit or an import into those that go to the service and those that stay on
 * this device. Both functions run the changes through applyLocalChanges on an empty pack and let
 * its report do the sorting. Neither stores or sends anything: the caller gets finished records or
 * a RuleRefusal.
 */
#include "rule_subscriptions/rule_preparation.h"

#include "routing_rules/rule_normalization.h"
#include "routing_rules/rule_refusal.h"

namespace vossik {

DividedEdit divideEdit(const QString& airportId, const QString& subscriptionId,
                       const RuleEntryMutation& changes, const QList<PendingRuleMutation>& earlier,
                       SystemTime now) {
    DividedEdit edit{.report = applyLocalChanges({}, changes, now).report};
    const QList<RuleEntry> added = edit.report.survivingEntries(changes.add);
    const QList<RuleEntry> updated = edit.report.survivingEntries(changes.update);
    // Removals alone are enough to go on, as they need no entry that this device supports.
    if (added.isEmpty() && updated.isEmpty() && changes.remove.isEmpty())
        throw RuleRefusal(u"这些规则本机都不支持，未做改动",
                          u"This device supports none of these rules. Nothing was changed.");
    const RuleEntryMutation queued{.add = edit.report.syncableEntries(changes.add),
                                   .remove = removableHosts(changes.remove),
                                   .update = edit.report.syncableEntries(changes.update)};
    RuleEntryMutation local;
    for (const PendingRuleMutation& former : earlier) // a late import leaves one of its own
        if (former.isLocal)
            local = joined(local, former.changes);
    // Must come before the additions below, or it would take out the very rules that this edit
    // leaves here.
    local = withoutRulesOf(std::move(local), changes);
    // What is left of the updates is stored as additions too; this edit puts nothing into
    // local.update.
    local.add += RuleNormalization::dedupByServiceForm(added, queued.add) +
                 RuleNormalization::dedupByServiceForm(updated, queued.update);
    // If the user removes a, b and c and removableHosts gives a and b, only c goes into the local
    // removals.
    const QSet<QString> sentRemovals(queued.remove.begin(), queued.remove.end());
    for (const QString& host : changes.remove)
        if (!sentRemovals.contains(host))
            local.remove += host;
    edit.queued = PendingRuleMutation::make(airportId, subscriptionId, queued, now);
    edit.local = PendingRuleMutation::make(airportId, subscriptionId, local, now);
    // By this mark the loop above finds the mutation again when it comes back among the earlier
    // ones.
    edit.local.isLocal = true;
    return edit;
}

PreparedImport prepareImport(const QString& airportId, const QString& name, RuleAction defaultAction,
                             const QList<RuleEntry>& entries, SystemTime now) {
    const auto [pack, report] =
        applyLocalChanges(RoutingRulesPack::emptyLocalFile(airportId, now), {.add = entries}, now);
    const QList<RuleEntry> usable = report.survivingEntries(entries);
    if (usable.isEmpty())
        throw RuleRefusal(u"文件里没有本机支持的规则", u"The file holds no rule that this device supports");
    const QList<RuleEntry> sent = report.syncableEntries(entries);
    // The file has usable rules here, but none to send. With no host to name, the general refusal
    // is thrown; otherwise the next one names up to three.
    if (sent.isEmpty() && report.localOnlyHosts.all().isEmpty())
        throw RuleRefusal(u"文件里没有可同步到云端的规则",
                          u"The file holds no rule that could be synced to the cloud");
    if (sent.isEmpty())
        throw RuleRefusal(u"文件里的规则只能在本机生效，无法创建云端规则组：",
                          u"The rules of this file work on this device alone, so that the cloud can have no "
                          u"group of them: ",
                          report.localOnlyHosts.all().mid(0, 3));
    const PendingRuleCreation creation =
        PendingRuleCreation::make(airportId, name, defaultAction, sent, usable, now);
    return {creation, {creation.localSubscription(), pack}};
}

} // namespace vossik

#include "routing_rules/local_rule_changes.h"

#include "routing_rules/rule_normalization.h"

#include <QStringBuilder>
#include <algorithm>

namespace vossik {

namespace {

template <class List, class Condition>
List filtered(const List& list, Condition condition) {
    List kept;
    std::copy_if(list.begin(), list.end(), std::back_inserter(kept), condition);
    return kept;
}

} // namespace

void HostReasons::add(const QString& host, const LocalOnlyReason& reason) {
    if (m_hosts.contains(host))
        return;
    m_hosts.insert(host);
    m_reasons += {host, reason};
}

QList<RuleEntry> LocalChangeReport::survivingEntries(const QList<RuleEntry>& entries) const {
    return filtered(entries, [this](const RuleEntry& entry) {
        return !unsupportedHosts.contains(entry.host) && !skippedDirectives.contains(entry.host) &&
               !serverRejectedHosts.contains(entry.host);
    });
}

QList<RuleEntry> LocalChangeReport::syncableEntries(const QList<RuleEntry>& entries) const {
    return RuleNormalization::dedupByServiceForm(
        filtered(survivingEntries(entries),
                 [this](const RuleEntry& entry) { return !localOnlyHosts.contains(entry.host); }));
}

MaterializeResult applyLocalChanges(const RoutingRulesPack& pack, const RuleEntryMutation& changes,
                                    SystemTime now) {
    LocalChangeReport report;
    struct Addition {
        RuleAction action;
        ParsedRule rule;
    };
    QList<Addition> additions;
    additions.reserve(changes.add.size() + changes.update.size());
    QSet<QString> replacedKeys;
    replacedKeys.reserve(changes.count());
    for (const QString& host : changes.remove)
        replacedKeys.insert(RoutingRulesParse::entryKey(host));
    for (const QList<RuleEntry>& entries : {changes.update, changes.add}) {
        for (const RuleEntry& entry : entries) {
            ParseStats stats;
            auto rule = RoutingRulesParse::parseLine(entry.host, stats);
            if (!rule || !RoutingRulesParse::isFitForCore(*rule)) {
                (stats.directives > 0 ? report.skippedDirectives : report.unsupportedHosts)
                    .insert(entry.host);
                continue;
            }
            const UploadCheck check = RuleEntryValidator::checkUploadable(rule->text, entry.host);
            if (!check.isUploadable())
                report.localOnlyHosts.add(entry.host, check.reason);
            replacedKeys.insert(RoutingRulesParse::matchFormKey(rule->text));
            additions.append({entry.action, *std::move(rule)});
        }
    }

    RoutingRulesPack changed = pack;
    changed.fetchedAt = std::chrono::floor<std::chrono::microseconds>(now);
    changed.version = u"local-" % QString::number(changed.fetchedAt.time_since_epoch().count());
    for (const RuleAction action : {RuleAction::direct, RuleAction::proxy, RuleAction::block}) {
        for (const RuleKind kind : {RuleKind::domain, RuleKind::ip}) {
            RuleTextList& rules = changed.listOf(action, kind);
            rules = filtered(rules, [&replacedKeys](std::string_view rule) {
                return !replacedKeys.contains(RoutingRulesParse::entryKey(QString::fromUtf8(rule)));
            });
        }
    }
    // What is left in the lists has other keys, so only the additions can repeat each other.
    QSet<std::pair<int, QString>> added;
    added.reserve(additions.size());
    for (const auto& [action, rule] : additions) {
        const std::pair place(int(action), rule.text);
        if (added.contains(place))
            continue;
        added.insert(place);
        changed.listOf(action, rule.kind).push_back(rule.text.toUtf8());
    }
    return {changed, report};
}

RoutingRulesPack applyPendingChanges(RoutingRulesPack pack, const QList<RuleEntryMutation>& changes,
                                     SystemTime now) {
    for (const RuleEntryMutation& change : changes)
        pack = applyLocalChanges(pack, change, now).rules;
    return pack;
}

QStringList removableHosts(const QStringList& hosts) {
    return filtered(hosts,
                    [](const QString& host) { return RuleEntryValidator::checkHost(host).isUploadable(); });
}

} // namespace vossik

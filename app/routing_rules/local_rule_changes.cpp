#include "routing_rules/local_rule_changes.h"

#include "base/error.h"
#include "routing_rules/rule_entry_validator.h"
#include "routing_rules/rule_normalization.h"
#include "routing_rules/worker_values.h"

#include <QStringBuilder>

namespace vossik {

namespace {

template <class List, class Condition>
List filtered(const List& list, Condition condition) {
    List kept;
    std::copy_if(list.begin(), list.end(), std::back_inserter(kept), condition);
    return kept;
}

Json workerList(const QSet<QString>& texts) {
    return QStringList(texts.begin(), texts.end());
}

QSet<QString> readWorkerSet(const Json* value) {
    const QStringList texts = readWorkerStringList(value);
    return {texts.begin(), texts.end()};
}

} // namespace

void HostReasons::add(const QString& host, const QString& reason) {
    if (m_hosts.contains(host))
        return;
    m_hosts.insert(host);
    m_reasons.emplaceBack(host, reason);
}

QStringList HostReasons::summaries() const {
    QStringList texts;
    for (const auto& [host, reason] : m_reasons)
        texts += host % u"（" % reason % u"）";
    return texts;
}

Json HostReasons::toWorkerMap() const {
    // The hosts are known to differ, and searching each among the others takes too long.
    Json::object_t map;
    for (const auto& [host, reason] : m_reasons)
        map.Json::object_t::Container::emplace_back(key(host), reason);
    return map;
}

HostReasons HostReasons::fromWorkerMap(const Json* value) {
    HostReasons reasons;
    for (const auto& [host, reason] : readWorkerMap(value).items())
        reasons.add(QString::fromStdString(host), textForm(reason));
    return reasons;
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

RoutingRulesPack applyLocalChanges(const RoutingRulesPack& pack, const RuleEntryMutation& changes,
                                   SystemTime now, LocalChangeReport* report) {
    struct Addition {
        RuleAction action;
        ParsedRule rule;
    };
    QList<Addition> additions;
    QSet<QString> replacedKeys;
    for (const QString& host : changes.remove)
        replacedKeys.insert(RoutingRulesParse::entryKey(host));
    for (const QList<RuleEntry>& entries : {changes.update, changes.add}) {
        for (const RuleEntry& entry : entries) {
            ParseStats stats;
            auto rule = RoutingRulesParse::parseLine(entry.host, stats);
            if (!rule) {
                if (report)
                    (stats.directives > 0 ? report->skippedDirectives : report->unsupportedHosts)
                        .insert(entry.host);
                continue;
            }
            if (report) {
                const auto check = RuleEntryValidator::checkUploadable(rule->text, entry.host);
                if (!check.isUploadable())
                    report->localOnlyHosts.add(entry.host, check.reason);
            }
            replacedKeys.insert(RoutingRulesParse::matchFormKey(rule->text));
            additions.append({entry.action, *std::move(rule)});
        }
    }

    RoutingRulesPack changed = pack;
    changed.fetchedAt = std::chrono::floor<std::chrono::microseconds>(now);
    changed.version = u"local-" % QString::number(changed.fetchedAt.time_since_epoch().count());
    for (const RuleAction action : {RuleAction::direct, RuleAction::proxy, RuleAction::block}) {
        for (const RuleKind kind : {RuleKind::domain, RuleKind::ip}) {
            changed.listOf(action, kind).removeIf([&replacedKeys](const QString& rule) {
                return replacedKeys.contains(RoutingRulesParse::entryKey(rule));
            });
        }
    }
    // What is left in the lists has other keys, so only the additions can repeat each other.
    QSet<std::pair<int, QString>> added;
    for (const auto& [action, rule] : additions) {
        const std::pair place(int(action), rule.text);
        if (added.contains(place))
            continue;
        added.insert(place);
        changed.listOf(action, rule.kind) += rule.text;
    }
    return changed;
}

RoutingRulesPack applyPendingChanges(RoutingRulesPack pack, const QList<RuleEntryMutation>& changes,
                                     SystemTime now) {
    for (const RuleEntryMutation& change : changes)
        pack = applyLocalChanges(pack, change, now);
    return pack;
}

QStringList removableHosts(const QStringList& hosts) {
    return filtered(hosts,
                    [](const QString& host) { return RuleEntryValidator::checkHost(host).isUploadable(); });
}

Json applyEntryMutationInWorker(const Json& request, SystemTime now) {
    const auto current = RoutingRulesPack::fromWorkerPayload(readWorkerMap(member(request, "current")));
    LocalChangeReport report;
    const RoutingRulesPack changed =
        applyLocalChanges(current, RuleEntryMutation::fromWorkerMap(request), now, &report);
    return {{"rules", changed.toWorkerPayload()},
            {"unsupported_hosts", workerList(report.unsupportedHosts)},
            {"skipped_directives", workerList(report.skippedDirectives)},
            {"server_rejected_hosts", report.serverRejectedHosts.toWorkerMap()},
            {"local_only_hosts", report.localOnlyHosts.toWorkerMap()}};
}

Json applyEntryMutationBatchInWorker(const Json& request, SystemTime now) {
    auto pack = RoutingRulesPack::fromWorkerPayload(readWorkerMap(member(request, "current")));
    const Json* mutations = member(request, "mutations");
    if (!mutations || !mutations->is_array())
        throw FormatError(QStringLiteral("Invalid rule entry mutation batch"));
    for (const Json& mutation : *mutations)
        pack = applyLocalChanges(pack, RuleEntryMutation::fromWorkerMap(mutation), now);
    return pack.toWorkerPayload();
}

MaterializeResult MaterializeResult::fromWorkerMap(const Json& answer) {
    return {
        .rules = RoutingRulesPack::fromWorkerPayload(readWorkerMap(member(answer, "rules"))),
        .report = {.unsupportedHosts = readWorkerSet(member(answer, "unsupported_hosts")),
                   .skippedDirectives = readWorkerSet(member(answer, "skipped_directives")),
                   .serverRejectedHosts = HostReasons::fromWorkerMap(member(answer, "server_rejected_hosts")),
                   .localOnlyHosts = HostReasons::fromWorkerMap(member(answer, "local_only_hosts"))}};
}

} // namespace vossik

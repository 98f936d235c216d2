#include "routing_rules/rule_entry.h"

#include "base/error.h"
#include "base/text.h"
#include "routing_rules/worker_values.h"

namespace vossik {

namespace {

Json workerMaps(const QList<RuleEntry>& entries) {
    Json maps = Json::array();
    for (const RuleEntry& entry : entries)
        maps.push_back(entry.toWorkerMap());
    return maps;
}

QList<RuleEntry> readWorkerEntryList(const Json* value) {
    if (!value || !value->is_array())
        throw FormatError(QStringLiteral("Invalid rule entry worker list"));
    QList<RuleEntry> entries;
    entries.reserve(qsizetype(value->size()));
    for (const Json& element : *value)
        entries += RuleEntry::fromWorkerMap(element);
    return entries;
}

} // namespace

Json RuleEntry::toJson() const {
    return {{"host", host}, {"action", wireText(action)}};
}

RuleEntry RuleEntry::fromJson(const Json& map) {
    return {.host = trimmed(asText(member(map, "host")).value_or(QString())),
            .action = parseRuleAction(member(map, "action")),
            .deliverable = boolOf(member(map, "deliverable")).value_or(true)};
}

Json RuleEntry::toWorkerMap() const {
    return {{"host", host}, {"action", int(action)}, {"deliverable", deliverable}};
}

RuleEntry RuleEntry::fromWorkerMap(const Json& value) {
    const Json& map = readWorkerMap(&value);
    const auto host = textOf(member(map, "host"));
    const auto action = intOf(member(map, "action"));
    if (!host || !action)
        throw FormatError(QStringLiteral("Invalid rule entry worker payload"));
    return {*host, ruleActionAt(*action), boolOf(member(map, "deliverable")).value_or(false)};
}

Json RuleEntryMutation::toWorkerMap() const {
    return {{"add", workerMaps(add)}, {"remove", remove}, {"update", workerMaps(update)}};
}

RuleEntryMutation RuleEntryMutation::fromWorkerMap(const Json& map) {
    readWorkerMap(&map);
    return {.add = readWorkerEntryList(member(map, "add")),
            .remove = readWorkerStringList(member(map, "remove")),
            .update = readWorkerEntryList(member(map, "update"))};
}

} // namespace vossik

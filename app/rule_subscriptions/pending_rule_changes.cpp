/*
 * Makes records of edits and imported rule files that the service lacks, converts them to and from
 * JSON and lays edits over known entries. Rules are matched by RoutingRulesParse::entryKey, not by
 * the plain text of the host. An edit starts in PendingRuleMutation::make, may be merged with a
 * later one by joined, and is shown through overlayPendingMutations. An imported file starts in
 * PendingRuleCreation::make, is presented by localSubscription under a local id, and can leave a
 * second edit through geositeFollowUp.
 */
#include "rule_subscriptions/pending_rule_changes.h"

#include "base/error.h"
#include "base/record_members.h"
#include "base/text.h"
#include "foundation/crypto.h"
#include "routing_rules/rule_text.h"

#include <QHash>
#include <QSet>

namespace vossik {

namespace {

// Stored records carry this prefix and isLocalRuleFile() goes by it, so with another value ids
// saved earlier would no longer count as local.
const QString localIdPrefix = QStringLiteral("local-file-");

std::int64_t microseconds(std::chrono::system_clock::time_point time) {
    return std::chrono::floor<std::chrono::microseconds>(time.time_since_epoch()).count();
}

// A missing list is an empty one, but a value of another type throws, so a damaged removal list is
// not taken for no removals. Elements that give no text are left out.
QStringList textsOf(const Json* list) {
    QStringList hosts;
    if (!list)
        return hosts;
    if (!list->is_array())
        throw TypeError(QStringLiteral("no list of texts"));
    for (const Json& host : *list)
        if (const auto text = readOptionalText(&host))
            hosts += *text;
    return hosts;
}

} // namespace

Json entriesToJson(const QList<RuleEntry>& entries) {
    Json list = Json::array();
    for (const RuleEntry& entry : entries)
        list.push_back(entry.toJson());
    return list;
}

QList<RuleEntry> entriesFromJson(const Json* list) {
    QList<RuleEntry> entries;
    if (!list || !list->is_array())
        return entries;
    entries.reserve(qsizetype(list->size()));
    for (const Json& entry : *list) {
        if (!entry.is_object())
            throw TypeError(QStringLiteral("a rule entry is no object"));
        entries += RuleEntry::fromJson(entry);
    }
    return entries;
}

// --- Edits after each other ---

RuleEntryMutation withoutRulesOf(RuleEntryMutation earlier, const RuleEntryMutation& later) {
    // Any mention in the later edit counts, whether it adds, removes or updates the rule. If the
    // earlier edit adds a rule and the later one removes it, the earlier one keeps nothing of it.
    QSet<QString> keys;
    for (const QString& host : later.remove)
        keys.insert(RoutingRulesParse::entryKey(host));
    for (const QList<RuleEntry>& list : {later.add, later.update})
        for (const RuleEntry& entry : list)
            keys.insert(RoutingRulesParse::entryKey(entry.host));
    const auto isNamed = [&keys](const QString& host) {
        return keys.contains(RoutingRulesParse::entryKey(host));
    };
    earlier.remove.removeIf(isNamed);
    for (QList<RuleEntry>* list : {&earlier.add, &earlier.update})
        list->removeIf([&isNamed](const RuleEntry& entry) { return isNamed(entry.host); });
    return earlier;
}

RuleEntryMutation joined(const RuleEntryMutation& earlier, const RuleEntryMutation& later) {
    // Taken from the earlier edit as it was, because withoutRulesOf() strips the added rules that
    // the later one updates. If the earlier edit adds a rule as direct and the later one updates
    // it to proxy, the result has one add with proxy and no update.
    QSet<QString> added;
    for (const RuleEntry& entry : earlier.add)
        added.insert(RoutingRulesParse::entryKey(entry.host));
    RuleEntryMutation both = withoutRulesOf(earlier, later);
    both.add += later.add;
    both.remove += later.remove;
    // The service has nothing to update yet where the earlier one adds the rule.
    for (const RuleEntry& entry : later.update)
        (added.contains(RoutingRulesParse::entryKey(entry.host)) ? both.add : both.update) += entry;
    return both;
}

// --- PendingRuleMutation ---

PendingRuleMutation PendingRuleMutation::fromJson(const Json& map) {
    const RecordMembers members(map);
    return {.operationId = members.text("operation_id"),
            .subscriptionId = members.text("subscription_id"),
            .changes = {.add = entriesFromJson(member(map, "add")),
                        .remove = textsOf(firstMember(map, {"remove"})),
                        .update = entriesFromJson(member(map, "update"))},
            .createdAt = members.integer("created_at"),
            .isLocal = members.flag("local_only", false),
            .isConfirmed = members.flag("confirmed", false)};
}

Json PendingRuleMutation::toJson() const {
    return {{"operation_id", operationId},
            {"subscription_id", subscriptionId},
            {"add", entriesToJson(changes.add)},
            {"remove", changes.remove},
            {"update", entriesToJson(changes.update)},
            {"created_at", createdAt},
            {"local_only", isLocal},
            {"confirmed", isConfirmed}};
}

PendingRuleMutation PendingRuleMutation::make(const QString& airportId, const QString& subscriptionId,
                                              const RuleEntryMutation& changes,
                                              std::chrono::system_clock::time_point now) {
    // The time goes in by the microsecond, so the same edit made twice gets two ids unless both
    // fall into one microsecond.
    const Json identity = {{"airport_id", airportId},         {"subscription_id", subscriptionId},
                           {"created_at", microseconds(now)}, {"add", entriesToJson(changes.add)},
                           {"remove", changes.remove},        {"update", entriesToJson(changes.update)}};
    // Microseconds become milliseconds here: 1700000000123456 is kept as 1700000000123. Both flags
    // start out false.
    return {.operationId = CryptoService::sha256Text(jsonBytes(identity)).first(24),
            .subscriptionId = subscriptionId,
            .changes = changes,
            .createdAt = microseconds(now) / 1000};
}

// --- PendingRuleCreation ---

PendingRuleCreation PendingRuleCreation::fromJson(const Json& map) {
    const RecordMembers members(map);
    PendingRuleCreation creation{.operationId = members.text("operation_id"),
                                 .localId = members.text("local_id"),
                                 .name = members.text("name"),
                                 .defaultAction = defaultActionOf(members.text("default_action")),
                                 .entries = entriesFromJson(member(map, "entries")),
                                 .localEntries = entriesFromJson(member(map, "local_entries")),
                                 .createdAt = members.integer("created_at"),
                                 .seenWhole = textsOf(firstMember(map, {"seen_whole"}))};
    // An absent or empty local list means that the entries to send are also those in force, so a
    // creation saved with an empty one reads back with a copy of entries.
    if (creation.localEntries.isEmpty())
        creation.localEntries = creation.entries;
    return creation;
}

Json PendingRuleCreation::toJson() const {
    return {{"operation_id", operationId},
            {"local_id", localId},
            {"name", name},
            {"default_action", defaultActionWord(defaultAction)},
            {"entries", entriesToJson(entries)},
            {"local_entries", entriesToJson(localEntries)},
            {"created_at", createdAt},
            {"seen_whole", seenWhole}};
}

PendingRuleCreation PendingRuleCreation::make(const QString& airportId, const QString& name,
                                              RuleAction defaultAction, const QList<RuleEntry>& entries,
                                              const QList<RuleEntry>& localEntries,
                                              std::chrono::system_clock::time_point now) {
    // The default action and the local entries are not part of the id. The local id takes the
    // first 24 characters of the hash, the operation id all of it.
    const QString operationId = CryptoService::sha256Text(jsonBytes({{"airport_id", airportId},
                                                                     {"name", name},
                                                                     {"created_at", microseconds(now)},
                                                                     {"entries", entriesToJson(entries)}}));
    return {.operationId = operationId,
            .localId = localIdPrefix + operationId.first(24),
            .name = name,
            .defaultAction = defaultAction,
            .entries = entries,
            .localEntries = localEntries,
            .createdAt = microseconds(now) / 1000};
}

// Needs something to send: a creation that has rules in localEntries alone is not replayable.
bool PendingRuleCreation::isReplayable() const {
    return !operationId.isEmpty() && isLocalRuleFile(localId) && !name.isEmpty() && !entries.isEmpty();
}

RuleSubscription PendingRuleCreation::localSubscription() const {
    const QByteArray text = jsonBytes(entriesToJson(entries));
    ActionBreakdown actions;
    for (const RuleEntry& entry : entries)
        ++(entry.action == RuleAction::direct  ? actions.direct
           : entry.action == RuleAction::proxy ? actions.proxy
                                               : actions.block);
    // updatedAt is in seconds, so the milliseconds are divided by 1000. entryCount counts what is
    // to be sent and localEntryCount what is in force, which may differ.
    return {.id = localId,
            .name = name,
            .defaultAction = defaultAction,
            .entryCount = entries.size(),
            .size = text.size(),
            .sha256 = CryptoService::sha256Text(text),
            .updatedAt = createdAt / 1000,
            .format = RuleSourceFormat::domain_list,
            .actions = actions,
            .source = RuleSubscriptionSource::user_managed,
            .editable = false,
            .deletable = true,
            .copyable = false,
            .toggleable = false,
            .localEntryCount = localEntries.size(),
            .localEntriesSize = jsonBytes(entriesToJson(localEntries)).size()};
}

std::optional<PendingRuleMutation> PendingRuleCreation::geositeFollowUp(const QString& subscriptionId) const {
    const auto keyOf = [](const RuleEntry& entry) { return RoutingRulesParse::entryKey(entry.host); };
    QSet<QString> sent;
    sent.reserve(entries.size());
    for (const RuleEntry& entry : entries)
        sent.insert(keyOf(entry));
    // Derived from the creation's own id, so repeated calls for one creation give the same id and
    // not a new edit each time.
    PendingRuleMutation followUp{.operationId = CryptoService::sha256Text(
                                     QByteArray("geosite-draft-upgrade-v1:") + operationId.toUtf8()),
                                 .subscriptionId = subscriptionId,
                                 .createdAt = createdAt};
    // With example.com to send and example.com, geosite:cn and geoip:cn in force, the edit adds
    // geosite:cn alone.
    for (const RuleEntry& entry : localEntries)
        if (const QString key = keyOf(entry); key.startsWith(u"geosite:") && !sent.contains(key))
            followUp.changes.add += entry;
    return followUp.changes.add.isEmpty() ? std::nullopt : std::optional(followUp);
}

bool isLocalRuleFile(const QString& subscriptionId) {
    return subscriptionId.startsWith(localIdPrefix);
}

// --- Pending edits in a list ---

QList<RuleEntry> overlayPendingMutations(const QList<RuleEntry>& entries,
                                         const QList<PendingRuleMutation>& mutations, bool addsNew) {
    // Returned as they are, repeated keys included. With at least one mutation, entries of the
    // same key merge into one, at the place of the first and with the content of the last.
    if (mutations.isEmpty())
        return entries;
    // A removed entry leaves an empty slot, because places holds indexes into this list that would
    // shift if the slot were taken out.
    QList<std::optional<RuleEntry>> shown;
    QHash<QString, qsizetype> places;
    const auto put = [&](const RuleEntry& entry, bool mayBeNew) {
        const QString key = RoutingRulesParse::entryKey(entry.host);
        if (const auto place = places.constFind(key); place != places.cend()) {
            shown[*place] = entry;
        } else if (mayBeNew) {
            places.insert(key, shown.size());
            shown += entry;
        }
    };
    for (const RuleEntry& entry : entries)
        put(entry, true);
    // Later mutations see the result of earlier ones, and in each one removals go first. With A
    // and B known, a mutation that removes A and adds A and C gives B, A, C, or B alone without
    // addsNew.
    for (const PendingRuleMutation& mutation : mutations) {
        for (const QString& host : mutation.changes.remove)
            if (const auto place = places.constFind(RoutingRulesParse::entryKey(host));
                place != places.cend()) {
                shown[*place].reset();
                places.erase(place);
            }
        // Adds come after updates, so an add wins if both name the same rule. An update of a rule
        // that is not in the list is appended like an add when addsNew is set.
        for (const auto& list : {mutation.changes.update, mutation.changes.add})
            for (const RuleEntry& entry : list)
                put(entry, addsNew);
    }
    QList<RuleEntry> result;
    result.reserve(shown.size());
    for (const std::optional<RuleEntry>& entry : shown)
        if (entry)
            result += *entry;
    return result;
}

} // namespace vossik

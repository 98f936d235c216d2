/*
 * Turns the service's JSON into subscription records and back, and merges newer answers into
 * records that are already held. Default groups come as whole records or as bare descriptions;
 * both end as a RuleSubscription whose id is marked with a prefix. Reading is lenient: unreadable
 * figures become 0 and unknown words become a fallback value, so the merge has to tell a real zero
 * from a missing one. Permissions stay optional through reading, storing and merging, and only the
 * is... methods settle them, with the source as the fallback.
 */
#include "rule_subscriptions/rule_subscription.h"

#include "base/error.h"
#include "base/record_members.h"
#include "base/text.h"

#include <algorithm>

namespace vossik {

namespace {

// Marks the ids of default groups within the common list. It is put in front when a group is read,
// and ruleGroupKey takes it off again.
const QString defaultGroupPrefix = QStringLiteral("default:");
// Stands in place of the digest where the service has none.
const QString noDigest = QStringLiteral("0000000000000000");

// A number that is only shown. It costs nothing but itself when it cannot be read.
std::int64_t figure(const Json& map, std::string_view name) {
    return asInt(member(map, name)).value_or(0);
}

// Gives an empty text for a missing value, so callers need to test for emptiness only.
QString lowerCased(const Json* value) {
    return readOptionalText(value).value_or(QString()).toLower();
}

// No word at all means upstream, but a word that is not known means unknown, for which all four
// permission methods answer no.
RuleSubscriptionSource sourceOf(const QString& word) {
    QString name = trimmed(word).toLower();
    if (name.isEmpty())
        return RuleSubscriptionSource::upstream;
    // Has to precede the comparisons: "Default-Group" is "default_group" by now and so counts as a
    // default group.
    name.replace(u'-', u'_');
    if (name == u"default" || name == u"default_group")
        return RuleSubscriptionSource::airport_default;
    return valueNamed<RuleSubscriptionSource>(name).value_or(RuleSubscriptionSource::unknown);
}

// The error may be a plain text or an object. Of an object the message is preferred, then "error "
// with its code; with neither, or with a value of another type, there is no error to show.
std::optional<QString> readLastError(const Json* value) {
    if (!value)
        return std::nullopt;
    if (value->is_string())
        return readOptionalText(value);
    if (!value->is_object())
        return std::nullopt;
    if (const QString message = RecordMembers(*value).text("message"); !message.isEmpty())
        return message;
    const Json* code = firstMember(*value, {"code"});
    return code ? std::optional(QStringLiteral("error ") + textForm(*code)) : std::nullopt;
}

// A category that names no action, such as the "unknown" filled in for a bare group, leads to
// direct.
RuleAction defaultActionOfCategory(const QString& category) {
    return ruleActionOf(category).value_or(RuleAction::direct);
}

QString groupIdIn(const Json& map, std::initializer_list<std::string_view> names) {
    return readOptionalText(firstMember(map, names)).value_or(QString());
}

// For a bare description, which tells nothing of a pack: packUrl stays empty and the digest is the
// placeholder. All entries are counted under the one action that the category gives, so 120
// entries of a blocking category make block 120, and isBlocking holds.
RuleSubscription fromDefaultGroup(const Json& map) {
    QString group = groupIdIn(map, {"group_id", "default_group_id"});
    // A plain "id" counts only when neither of the more exact names gives anything.
    if (group.isEmpty())
        group = groupIdIn(map, {"id"});
    QString category = lowerCased(member(map, "category"));
    if (category.isEmpty())
        category = QStringLiteral("unknown");
    const RecordMembers members(map);
    const RuleAction action = defaultActionOfCategory(category);
    const std::int64_t count = figure(map, "entry_count");
    // Both "ads" and "default:ads" give the id "default:ads", so the prefix is not doubled.
    return {.id = group.startsWith(defaultGroupPrefix) ? group : defaultGroupPrefix + group,
            .name = readOptionalText(member(map, "name")).value_or(QString()),
            .defaultAction = action,
            .isEnabled = members.flag("enabled", true),
            .entryCount = count,
            .size = figure(map, "size_bytes"),
            .sha256 = noDigest,
            .actions = ActionBreakdown::single(action, count),
            .source = RuleSubscriptionSource::airport_default,
            .defaultGroupId = group,
            .category = category,
            .description = readOptionalText(member(map, "description")),
            .editable = false,
            .deletable = false,
            .copyable = true,
            .toggleable = true,
            .quotaExempt = true};
}

} // namespace

// Since toJson stores these words, defaultActionOf has to be able to read each of them back;
// otherwise a stored action would return as direct.
QString defaultActionWord(RuleAction action) {
    return action == RuleAction::block ? QStringLiteral("REJECT") : wireText(action).toUpper();
}

RuleAction defaultActionOf(const QString& word) {
    return ruleActionOf(word).value_or(RuleAction::direct);
}

// --- ActionBreakdown ---

ActionBreakdown ActionBreakdown::single(RuleAction action, std::int64_t count) {
    // For block and 40 this gives direct 0, proxy 0, block 40 and a total of 40; unspecified stays
    // 0.
    return {.direct = action == RuleAction::direct ? count : 0,
            .proxy = action == RuleAction::proxy ? count : 0,
            .block = action == RuleAction::block ? count : 0};
}

// A null map stands for a record without a breakdown and gives zeros throughout.
ActionBreakdown ActionBreakdown::fromJson(const Json* map) {
    if (!map)
        return {};
    return {.direct = figure(*map, "direct"),
            .proxy = figure(*map, "proxy"),
            .block = figure(*map, "block"),
            .unspecified = figure(*map, "unspecified")};
}

Json ActionBreakdown::toJson() const {
    return {{"direct", direct}, {"proxy", proxy}, {"block", block}, {"unspecified", unspecified}};
}

// --- RuleSubscription ---

RuleSubscription RuleSubscription::fromJson(const Json& map) {
    if (!map.is_object())
        throw TypeError(QStringLiteral("a rule subscription is no object"));
    const RecordMembers members(map);
    // "source_format" is read only when there is no "format". A word that is not in the
    // enumeration ends as unknown, which updatedBy takes for not told.
    const QString format = members.text(firstMember(map, {"format"}) ? "format" : "source_format").toLower();
    return {.id = members.text("id"),
            .url = members.text("url"),
            .name = members.text("name"),
            .defaultAction = defaultActionOf(members.text("default_action")),
            .isEnabled = members.flag("enabled", true),
            .entryCount = figure(map, "entry_count"),
            .undeliverableEntries = figure(map, "undeliverable_entries"),
            .size = figure(map, "size_bytes"),
            .sha256 = members.text("sha256").toLower(),
            .packUrl = members.text("rlrb_url"),
            .updatedAt = figure(map, "updated_at"),
            .lastError = readLastError(member(map, "last_error")),
            .nextRefreshAt = asInt(member(map, "next_refresh_at")),
            .isTruncated = members.flag("truncated", false),
            .priority = figure(map, "priority"),
            .format = valueNamed<RuleSourceFormat>(format).value_or(RuleSourceFormat::unknown),
            .actions = ActionBreakdown::fromJson(member(map, "action_breakdown")),
            .source = sourceOf(members.text("source")),
            .forkedAt = asInt(member(map, "forked_at")),
            .forkedFromSha = unlessEmpty(members.text("forked_from_sha").toLower()),
            .defaultGroupId = readOptionalText(firstMember(map, {"default_group_id", "group_id"})),
            .category = unlessEmpty(lowerCased(member(map, "category"))),
            .description = readOptionalText(member(map, "description")),
            .editable = readFlexibleFlag(map, {"editable", "can_edit"}),
            .deletable = readFlexibleFlag(map, {"deletable", "can_delete"}),
            .copyable = readFlexibleFlag(map, {"copyable", "can_copy"}),
            .toggleable = readFlexibleFlag(map, {"toggleable", "can_toggle"}),
            .quotaExempt = readFlexibleFlag(map, {"quota_exempt", "quotaExempt"})};
}

// Fills the gaps of a whole record with what holds for default groups and leaves the rest to
// fromJson, so that both kinds of record are read by the same rules.
RuleSubscription RuleSubscription::fromDefaultGroupJson(const Json& map) {
    // One of these members is enough to take the map for a whole record; a bare description has
    // none of them.
    constexpr auto ofRecords = std::to_array<std::string_view>(
        {"source", "rlrb_url", "sha256", "default_action", "format", "action_breakdown"});
    if (std::ranges::none_of(ofRecords, [&map](std::string_view name) { return member(map, name); }))
        return fromDefaultGroup(map);

    const QString group = groupIdIn(map, {"default_group_id", "group_id", "id"});
    Json record = map;
    // Works on the copy and leaves alone what the record already has under that name, so these
    // values are defaults and not overrides.
    const auto fill = [&record](std::string_view name, Json value) {
        if (!firstMember(record, {name}))
            record[name] = std::move(value);
    };
    // Qualified because plain `name` would mean the field of this class; toJson does the same.
    fill("source", vossik::name(RuleSubscriptionSource::airport_default));
    // Without any group identifier the id stays empty and gets no bare prefix, so that
    // dropEmptyIdRows can find the row.
    fill("id", group.isEmpty() ? QString() : defaultGroupPrefix + group);
    fill("default_group_id", group);
    fill("name", group);
    fill("sha256", noDigest);
    for (const char* denied : {"deletable", "editable"})
        fill(denied, false);
    for (const char* granted : {"copyable", "toggleable", "quota_exempt"})
        fill(granted, true);
    // Without a category neither the action nor the breakdown is derived, and fromJson falls back
    // to its own defaults.
    if (const QString category = lowerCased(member(map, "category")); !category.isEmpty()) {
        if (!member(record, "default_action"))
            record["default_action"] = defaultActionWord(defaultActionOfCategory(category));
        // Read after the action has been filled in, because the breakdown follows the action of
        // the record and not the category: with "PROXY" and 50 entries, proxy is 50 whatever the
        // category says.
        const RecordMembers members(record);
        if (!member(record, "action_breakdown"))
            record["action_breakdown"] =
                ActionBreakdown::single(defaultActionOf(members.text("default_action")),
                                        figure(map, "entry_count"))
                    .toJson();
    }
    return fromJson(record);
}

// The three local fields are left out, as they hold for this device and this run alone. A new
// field that is to outlast a restart has to be added both here and in fromJson.
Json RuleSubscription::toJson() const {
    Json map = {{"id", id},
                {"url", url},
                {"name", name},
                {"default_action", defaultActionWord(defaultAction)},
                {"enabled", isEnabled},
                {"entry_count", entryCount},
                {"undeliverable_entries", undeliverableEntries},
                {"size_bytes", size},
                {"sha256", sha256},
                {"rlrb_url", packUrl},
                {"updated_at", updatedAt}};
    // Absent optionals are not written. A permission that the service never mentioned thus comes
    // back as absent and not as false, and the fallback by source still works.
    const auto add = [&map](const char* name, const auto& value) {
        if (value)
            map[name] = *value;
    };
    add("last_error", lastError);
    add("next_refresh_at", nextRefreshAt);
    // Written only when true, since fromJson takes a missing member for false.
    if (isTruncated)
        map["truncated"] = true;
    map["priority"] = priority;
    map["format"] = vossik::name(format);
    map["action_breakdown"] = actions.toJson();
    map["source"] = vossik::name(source);
    add("forked_at", forkedAt);
    add("forked_from_sha", forkedFromSha);
    add("default_group_id", defaultGroupId);
    add("category", category);
    add("description", description);
    add("editable", editable);
    add("deletable", deletable);
    add("copyable", copyable);
    add("toggleable", toggleable);
    add("quota_exempt", quotaExempt);
    return map;
}

// Starts from the answer and puts back the old values where the answer is silent. For a field
// added to the struct the answer wins unless it is handled here.
RuleSubscription RuleSubscription::updatedBy(const RuleSubscription& answer) const {
    RuleSubscription updated = answer;
    const auto keepIfEmpty = [&](QString RuleSubscription::* field) {
        if ((updated.*field).isEmpty())
            updated.*field = this->*field;
    };
    keepIfEmpty(&RuleSubscription::id);
    keepIfEmpty(&RuleSubscription::url);
    keepIfEmpty(&RuleSubscription::name);
    keepIfEmpty(&RuleSubscription::sha256);
    keepIfEmpty(&RuleSubscription::packUrl);
    // Runs through the given fields and copies the old value into each that the answer lacks. An
    // answer therefore cannot unset one of them by leaving it out.
    const auto keepIfAbsent = [&](auto... fields) {
        ((updated.*fields ? void() : void(updated.*fields = this->*fields)), ...);
    };
    keepIfAbsent(&RuleSubscription::lastError, &RuleSubscription::nextRefreshAt, &RuleSubscription::forkedAt,
                 &RuleSubscription::forkedFromSha, &RuleSubscription::defaultGroupId,
                 &RuleSubscription::category, &RuleSubscription::description, &RuleSubscription::editable,
                 &RuleSubscription::deletable, &RuleSubscription::copyable, &RuleSubscription::toggleable,
                 &RuleSubscription::quotaExempt);

    // A figure that is missing reads as 0, so zeros count only if something else shows that the
    // answer describes a pack. An answer with just id and name keeps 300 entries at 300; one with
    // a digest and no entries sets them to 0.
    const bool hasCounts = !answer.sha256.isEmpty() || !answer.packUrl.isEmpty() || answer.entryCount > 0 ||
                           answer.size > 0 || answer.actions.total() > 0;
    if (!hasCounts) {
        updated.entryCount = entryCount;
        updated.size = size;
        updated.isTruncated = isTruncated;
        updated.actions = actions;
    }
    updated.undeliverableEntries = 0;
    if (answer.updatedAt < 1)
        updated.updatedAt = updatedAt;
    if (answer.format == RuleSourceFormat::unknown)
        updated.format = format;
    // The trouble belongs to one pack and ends with a new digest. The comparison relies on the
    // empty digest having been filled in above: an answer without one counts as the same pack.
    if (updated.sha256 == sha256)
        updated.localError = localError;

    // These are put back whatever the answer says. For the source this matters even when the
    // answer is silent, since fromJson reads a missing one as upstream.
    updated.defaultAction = defaultAction;
    updated.isEnabled = isEnabled;
    updated.priority = priority;
    updated.source = source;
    return updated;
}

// Built on updatedBy, which holds on to the old source and to permissions that the copy does not
// mention; both would describe the group that is being replaced.
RuleSubscription RuleSubscription::replacedBy(const RuleSubscription& copy) const {
    RuleSubscription replaced = updatedBy(copy);
    replaced.source = RuleSubscriptionSource::user_managed;
    // Taken over even when absent. If a default group had editable false and the copy says
    // nothing, the absent value lets isEditable go by the new source and answer yes.
    replaced.editable = copy.editable;
    replaced.deletable = copy.deletable;
    replaced.copyable = copy.copyable;
    replaced.toggleable = copy.toggleable;
    return replaced;
}

// Both "default:ads" and "ads" give "ads". The id serves when the group identifier is missing or
// empty.
QString RuleSubscription::ruleGroupKey() const {
    const QString key = defaultGroupId && !defaultGroupId->isEmpty() ? *defaultGroupId : id;
    return key.startsWith(defaultGroupPrefix) ? key.mid(defaultGroupPrefix.size()) : key;
}

// An unknown source refuses even what the service expressly allows. Otherwise the word of the
// service decides, and without one only user-managed groups can be edited.
bool RuleSubscription::isEditable() const {
    return source != RuleSubscriptionSource::unknown &&
           editable.value_or(source == RuleSubscriptionSource::user_managed);
}

// The reverse fallback of isEditable: when the service says nothing, a group can be either edited
// or converted, not both.
bool RuleSubscription::isConvertible() const {
    return source != RuleSubscriptionSource::unknown &&
           copyable.value_or(source != RuleSubscriptionSource::user_managed);
}

// Without word from the service, everything but an airport's default group can be deleted.
bool RuleSubscription::isDeletable() const {
    return source != RuleSubscriptionSource::unknown && deletable.value_or(!isAirportDefault());
}

bool RuleSubscription::isToggleable() const {
    return source != RuleSubscriptionSource::unknown && toggleable.value_or(true);
}

// The pointer leads into the list itself, so it must not be used after the list has changed or
// gone. With duplicate ids the first one is found.
const RuleSubscription* findSubscription(const RuleSubscriptionList& subscriptions, const QString& id) {
    const auto found = std::ranges::find(subscriptions, id, &RuleSubscription::id);
    return found == subscriptions.end() ? nullptr : &*found;
}

// Changes the list in place, so pointers from findSubscription must be fetched anew afterwards.
qsizetype dropEmptyIdRows(RuleSubscriptionList& subscriptions) {
    return subscriptions.removeIf(
        [](const RuleSubscription& subscription) { return subscription.id.isEmpty(); });
}

} // namespace vossik

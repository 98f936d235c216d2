#include "rule_groups.h"
#include "crypto.h"
#include "rule_pack.h"
#include <algorithm>
#include <map>

namespace standin {

namespace {
constexpr int64_t previewLife = 600; // seconds

struct DefaultGroup {
    const char* id;
    const char* name;
    const char* category;
    const char* list; // of the airport's rules
};
constexpr DefaultGroup theDefaultGroups[] = {{"airport_direct", "国内直连", "direct", "direct"},
                                             {"airport_block", "广告拦截", "block", "block"}};

Json entriesOf(const Json& airportRules, const DefaultGroup& group) {
    Json entries = Json::array();
    for (const char* kind : {"_domains", "_ips"}) {
        for (const Json& host : airportRules.value(group.list + std::string(kind), Json::array())) {
            entries.push_back({{"host", host}, {"action", group.category}});
        }
    }
    return entries;
}

Json breakdown(const Json& entries) {
    Json counts = {{"direct", 0}, {"proxy", 0}, {"block", 0}, {"unspecified", 0}};
    for (const Json& entry : entries) {
        Json& count = counts[entry.value("action", "unspecified")];
        count = count.get<int>() + 1;
    }
    return counts;
}

std::string defaultActionOf(const Json& group) {
    const std::string action = lowerCase(textOf(group, "default_action"));
    return action == "reject" ? "block" : action;
}

std::string formOf(const std::string& host) {
    const Json check = checkRule(host);
    if (check.contains("reason")) {
        throw Failure(host + ": " + textOf(check, "reason"), 4201);
    }
    return textOf(check, "form");
}
} // namespace

RuleGroups::RuleGroups(Json& state, Surroundings around)
    : m_state(state)
    , m_around(std::move(around)) {
    if (!m_state.is_object()) {
        m_state = {{"groups", Json::array()},
                   {"disabled_defaults", Json::array()},
                   {"previews", Json::object()},
                   {"made", 0}};
    }
}

Json RuleGroups::perform(const std::string& action, const Json& parameters) {
    static const std::map<std::string, Json (RuleGroups::*)(const Json&)> actions = {
        {"user.list_rule_subscriptions", &RuleGroups::list},
        {"user.preview_rule_subscription", &RuleGroups::preview},
        {"user.add_rule_subscription", &RuleGroups::add},
        {"user.create_rule_subscription_from_entries", &RuleGroups::create},
        {"user.update_rule_subscription", &RuleGroups::change},
        {"user.update_rule_entries", &RuleGroups::changeEntries},
        {"user.remove_rule_subscription", &RuleGroups::remove},
        {"user.refresh_rule_subscriptions", &RuleGroups::refresh},
        {"user.fork_rule_subscription", &RuleGroups::fork},
        {"user.fork_default_rule_group", &RuleGroups::forkDefault},
        {"user.set_default_rule_group_enabled", &RuleGroups::switchDefault},
        {"user.list_rule_entries", &RuleGroups::listEntries},
        {"user.preview_rule_entries", &RuleGroups::previewEntries}};
    const auto found = actions.find(action);
    if (found == actions.end()) {
        throw Failure("未知的 Action", 1004);
    }
    return (this->*found->second)(parameters);
}

// --- Groups ---

Json& RuleGroups::find(const std::string& id) {
    for (Json& group : m_state["groups"]) {
        if (group["id"] == id) {
            return group;
        }
    }
    throw Failure("没有这个规则订阅", 4207);
}

void RuleGroups::ensureRoom() const {
    if (std::ranges::count(m_state["groups"], Json(true),
                           [](const Json& group) { return group["enabled"]; }) >= m_around.maxSubscriptions) {
        throw Failure("订阅数量已达上限", 4208);
    }
}

Json& RuleGroups::insert(Json group) {
    ensureRoom();
    const int64_t number = numberOf(m_state, "made") + 1;
    m_state["made"] = number;
    group["id"] = "rs-" + std::to_string(number);
    group["enabled"] = true;
    group["priority"] = number;
    entriesChanged(group);
    m_state["groups"].push_back(std::move(group));
    return m_state["groups"].back();
}

void RuleGroups::entriesChanged(Json& group) {
    group["updated_at"] = m_around.now;
    const std::string pack = packOf(group);
    group["sha256"] = toHex(sha256(pack));
    group["size_bytes"] = pack.size();
}

std::string RuleGroups::packOf(const Json& group) const {
    return encodeRuleEntries(group["entries"], defaultActionOf(group), m_around.airport,
                             numberOf(group, "updated_at"));
}

std::string RuleGroups::pack(const std::string& sha256) const {
    for (const Json& group : m_state["groups"]) {
        if (group["sha256"] == sha256) {
            return packOf(group);
        }
    }
    return {};
}

Json RuleGroups::recordOf(const Json& group) const {
    Json record = group;
    record.erase("entries");
    record.erase("operations");
    record["entry_count"] = group["entries"].size();
    record["action_breakdown"] = breakdown(group["entries"]);
    record["rlrb_url"] =
        m_around.origin + "/api/v3/client/rules/subscription/" + textOf(group, "sha256") + ".rlrb";
    return record;
}

Json RuleGroups::defaultGroups() const {
    Json groups = Json::array();
    for (const DefaultGroup& group : theDefaultGroups) {
        const Json entries = entriesOf(m_around.airportRules, group);
        const Json& disabled = m_state["disabled_defaults"];
        groups.push_back({{"group_id", group.id},
                          {"id", std::string("default:") + group.id},
                          {"name", group.name},
                          {"category", group.category},
                          {"source", "airport_default"},
                          {"entry_count", entries.size()},
                          {"size_bytes", entries.dump().size()},
                          {"enabled", std::ranges::find(disabled, Json(group.id)) == disabled.end()}});
    }
    return groups;
}

Json RuleGroups::list(const Json&) {
    Json answer = {{"subscriptions", Json::array()},
                   {"default_groups", defaultGroups()},
                   {"quota_entry_count", 500'000},
                   {"quota_subscriptions", m_around.maxSubscriptions}};
    for (const Json& group : m_state["groups"]) {
        answer["subscriptions"].push_back(recordOf(group));
    }
    return answer;
}

// --- From an address ---

Json RuleGroups::read(const std::string& address) const {
    if (!address.starts_with("https://")) {
        throw Failure("URL 格式错误", 4201);
    }
    if (!m_around.sources.contains(address)) {
        throw Failure("无法连接到规则源", 4203);
    }
    const Json entries = readRuleFile(textOf(m_around.sources, address.c_str()));
    if (entries.empty()) {
        throw Failure("没有规则", 4205);
    }
    return entries;
}

Json RuleGroups::preview(const Json& parameters) {
    const std::string url = textOf(parameters, "url");
    const Json entries = read(url);
    const std::string id = randomHex(8);
    m_state["previews"][id] = {{"url", url}, {"until", m_around.now + previewLife}};
    return {{"preview_id", id},
            {"format", "domain_list"},
            {"total_entries", entries.size()},
            {"action_breakdown", breakdown(entries)},
            {"size_bytes", textOf(m_around.sources, url.c_str()).size()}};
}

Json RuleGroups::add(const Json& parameters) {
    const std::string url = textOf(parameters, "url");
    if (parameters.contains("preview_id")) {
        const Json preview = m_state["previews"].value(textOf(parameters, "preview_id"), Json());
        if (textOf(preview, "url") != url || numberOf(preview, "until") < m_around.now) {
            throw Failure("预览已过期", 4210);
        }
    }
    return recordOf(insert({{"url", url},
                            {"name", textOf(parameters, "name")},
                            {"default_action", textOf(parameters, "default_action")},
                            {"source", "upstream"},
                            {"format", "domain_list"},
                            {"entries", read(url)}}));
}

Json RuleGroups::refresh(const Json& parameters) {
    const Json ids = parameters.value("ids", Json::array());
    std::map<std::string, bool> updated;
    for (Json& group : m_state["groups"]) {
        const bool isMeant = ids.empty() || std::ranges::find(ids, group["id"]) != ids.end();
        if (!isMeant || textOf(group, "source") != "upstream") {
            continue;
        }
        const Json entries = read(textOf(group, "url"));
        if (entries != group["entries"]) {
            group["entries"] = entries;
            entriesChanged(group);
            updated[textOf(group, "id")] = true;
        }
    }
    Json answer = list(parameters);
    for (Json& record : answer["subscriptions"]) {
        record["was_updated"] = updated[textOf(record, "id")];
    }
    return answer;
}

// --- The user's own ---

// One repetition refuses them all.
Json RuleGroups::create(const Json& parameters) {
    const std::string operation = textOf(parameters, "operation_id");
    for (const Json& group : m_state["groups"]) {
        if (textOf(group, "created_by") == operation) {
            return {{"subscription", recordOf(group)}};
        }
    }
    std::map<std::string, bool> forms;
    for (const Json& entry : parameters.at("entries")) {
        if (std::exchange(forms[formOf(textOf(entry, "host"))], true)) {
            throw Failure("重复的规则", 4201);
        }
    }
    return {{"subscription", recordOf(insert({{"name", textOf(parameters, "name")},
                                              {"default_action", textOf(parameters, "default_action")},
                                              {"source", "user_managed"},
                                              {"format", "domain_list"},
                                              {"created_by", operation},
                                              {"entries", parameters["entries"]}}))}};
}

Json RuleGroups::changeEntries(const Json& parameters) {
    Json& group = find(textOf(parameters, "id"));
    if (textOf(group, "source") != "user_managed") {
        throw Failure("此订阅不可编辑", 4209);
    }
    const std::string operation = textOf(parameters, "operation_id");
    if (std::exchange(group["operations"][operation], true) == Json(true)) {
        return {{"subscription", recordOf(group)}};
    }
    Json& entries = group["entries"];
    std::map<std::string, size_t> places;
    for (size_t i = 0; i < entries.size(); ++i) {
        places[formOf(textOf(entries[i], "host"))] = i;
    }
    for (const Json& host : parameters.value("remove", Json::array())) {
        if (const auto place = places.find(formOf(host)); place != places.end()) {
            entries[place->second] = nullptr;
            places.erase(place);
        }
    }
    for (const char* list : {"update", "add"}) {
        for (const Json& entry : parameters.value(list, Json::array())) {
            const std::string form = formOf(textOf(entry, "host"));
            if (const auto place = places.find(form); place != places.end()) {
                entries[place->second] = entry;
            } else {
                places[form] = entries.size();
                entries.push_back(entry);
            }
        }
    }
    entries.erase(std::remove(entries.begin(), entries.end(), Json(nullptr)), entries.end());
    entriesChanged(group);
    return {{"subscription", recordOf(group)}};
}

Json RuleGroups::change(const Json& parameters) {
    Json& group = find(textOf(parameters, "id"));
    if (flagOf(parameters, "enabled") && !flagOf(group, "enabled")) {
        ensureRoom();
    }
    for (const char* member : {"enabled", "priority"}) {
        if (parameters.contains(member)) {
            group[member] = parameters[member];
        }
    }
    return recordOf(group);
}

Json RuleGroups::remove(const Json& parameters) {
    Json& groups = m_state["groups"];
    const std::string id = textOf(parameters, "id");
    groups.erase(
        std::remove_if(groups.begin(), groups.end(), [&](const Json& group) { return group["id"] == id; }),
        groups.end());
    return Json::object();
}

Json RuleGroups::fork(const Json& parameters) {
    Json& group = find(textOf(parameters, "id"));
    group["forked_at"] = m_around.now;
    group["forked_from_sha"] = group["sha256"];
    group["source"] = "user_managed";
    for (Json& entry : group["entries"]) {
        entry["action"] = entry.value("action", defaultActionOf(group));
    }
    entriesChanged(group);
    return recordOf(group);
}

Json RuleGroups::forkDefault(const Json& parameters) {
    for (const DefaultGroup& group : theDefaultGroups) {
        if (parameters.at("group_id") == group.id) {
            return recordOf(insert({{"name", group.name},
                                    {"default_action", "DIRECT"},
                                    {"source", "user_managed"},
                                    {"forked_at", m_around.now},
                                    {"entries", entriesOf(m_around.airportRules, group)}}));
        }
    }
    throw Failure("此默认规则组不存在", 4211);
}

Json RuleGroups::switchDefault(const Json& parameters) {
    Json& disabled = m_state["disabled_defaults"];
    const Json& id = parameters.at("group_id");
    disabled.erase(std::remove(disabled.begin(), disabled.end(), id), disabled.end());
    if (!flagOf(parameters, "enabled")) {
        disabled.push_back(id);
    }
    return Json::object();
}

// --- Entries ---

Json RuleGroups::listEntries(const Json& parameters) {
    const Json& group = find(textOf(parameters, "id"));
    const std::string action = textOf(parameters, "action");
    Json entries = Json::array();
    for (Json entry : group["entries"]) {
        entry["action"] = entry.value("action", defaultActionOf(group));
        if (action.empty() || entry["action"] == action) {
            entries.push_back(std::move(entry));
        }
    }
    const std::string cursor = textOf(parameters, "cursor");
    const size_t first = cursor.empty() ? 0 : std::min(size_t(std::stoul(cursor)), entries.size());
    const size_t last = std::min(first + size_t(numberOf(parameters, "limit", 200)), entries.size());
    return {
        {"entries", Json(entries.begin() + std::ptrdiff_t(first), entries.begin() + std::ptrdiff_t(last))},
        {"total_entries", entries.size()},
        {"next_cursor", last < entries.size() ? Json(std::to_string(last)) : Json()}};
}

Json RuleGroups::previewEntries(const Json& parameters) {
    const Json& hosts = parameters.at("entries");
    std::map<std::string, Json> folds; // the places of the same rule
    Json rejected = Json::array();
    for (size_t i = 0; i < hosts.size(); ++i) {
        const Json check = checkRule(hosts[i]);
        if (check.contains("reason")) {
            rejected.push_back({{"indexes", {i}}, {"code", 4201}, {"message", check["reason"]}});
        } else {
            folds[textOf(check, "form")].push_back(i);
        }
    }
    Json answer = {{"entry_count", hosts.size()}, {"accepted_count", folds.size()}, {"reject", rejected}};
    answer["fold"] = Json::array();
    for (auto& [form, places] : folds) {
        if (places.size() > 1) {
            const Json into = places.front();
            places.erase(size_t(0));
            answer["fold"].push_back({{"into", into}, {"indexes", places}});
        }
    }
    return answer;
}

} // namespace standin

#include "bundles.h"

namespace standin {

namespace {
constexpr size_t largestLoad = 5'242'880;

// The kinds whose active bundles the status lists, with the list's key.
constexpr std::pair<const char*, const char*> listedKinds[] = {{"protocol_template", "protocol_templates"},
                                                               {"packet_template", "packet_templates"},
                                                               {"flow_persona", "flow_personas"},
                                                               {"scenario_policy", "scenario_policies"}};
} // namespace

int Bundles::loadMany(const std::string& text) {
    if (text.size() > largestLoad) {
        throw Failure("the envelopes exceed 5 MiB");
    }
    const Json envelopes = decode(text);
    if (!envelopes.is_array()) {
        throw Failure("the envelopes are no list");
    }
    for (const Json& envelope : envelopes) {
        if (textOf(envelope, "bundle_id").empty() || textOf(envelope, "payload_kind").empty()) {
            throw Failure("an envelope lacks its bundle_id or payload_kind");
        }
    }
    const std::scoped_lock lock(m_mutex);
    for (const Json& envelope : envelopes) {
        m_staged[textOf(envelope, "bundle_id")] = envelope;
    }
    return static_cast<int>(envelopes.size());
}

void Bundles::activate(const std::string& bundle) {
    const std::scoped_lock lock(m_mutex);
    const auto staged = m_staged.find(bundle);
    if (staged == m_staged.end()) {
        m_lastResult = "Unknown";
        throw Failure("bundle \"" + bundle + "\" is not staged");
    }
    const Json& envelope = staged->second;
    const std::string kind = textOf(envelope, "payload_kind");
    Json payload = envelope.value("payload", Json::object());
    payload["sequence"] = numberOf(envelope, "sequence");
    const int64_t now = unixMilliseconds() / 1000;
    if (kind == "kill_switch") {
        const std::string switchId =
            textOf(payload, "switch_id").empty() ? bundle : textOf(payload, "switch_id");
        m_killSwitches.erase(switchId);
        if (flagOf(payload, "engaged")) {
            payload["switch_id"] = switchId;
            payload["sequence"] = std::max<int64_t>(1, numberOf(payload, "sequence"));
            payload["scope"] = textOf(payload, "scope").empty() ? "global" : textOf(payload, "scope");
            payload["engaged_at"] = numberOf(payload, "engaged_at", now);
            m_killSwitches[switchId] = payload;
        }
    } else {
        payload["active_since_unix"] = now;
        m_active[kind + "/" + bundle] = payload;
    }
    m_lastBundle = bundle;
    m_lastResult = "Ok";
    m_lastActivation = now;
}

void Bundles::setIdentity(const std::string& text) {
    Json identity = decode(text);
    if (!identity.is_object()) {
        throw Failure("the identity is no object");
    }
    const std::scoped_lock lock(m_mutex);
    m_identity = std::move(identity);
}

void Bundles::setSessionKey(const std::string& hex) {
    if (hex.size() % 2 != 0 || hex.find_first_not_of("0123456789abcdef") != std::string::npos) {
        throw Failure("device_key_unavailable");
    }
}

void Bundles::setKillSwitch(bool engaged) {
    const std::scoped_lock lock(m_mutex);
    m_killSwitches.erase("local");
    if (engaged) {
        m_killSwitches["local"] = {{"switch_id", "local"}, {"sequence", 1}, {"scope", "global"}};
    }
}

// The engaged kill switch that is meant for the present identity, the newest one first.
const Json* Bundles::engaged() const {
    const Json* newest = nullptr;
    for (const auto& [switchId, policy] : m_killSwitches) {
        const std::string scope = textOf(policy, "scope");
        const std::string value = textOf(policy, "scope_value");
        const auto is = [&](const char* key) { return !value.empty() && textOf(m_identity, key) == value; };
        const bool meant = scope == "global" || (scope == "airport" && is("airport_id")) ||
                           (scope == "node" && is("node_id")) ||
                           (scope == "user" && (is("auth_account_hash") || is("user_email")));
        const int64_t end = numberOf(policy, "auto_clear_at");
        if (meant && (end == 0 || end > unixMilliseconds() / 1000) &&
            (!newest || numberOf(policy, "sequence") > numberOf(*newest, "sequence"))) {
            newest = &policy;
        }
    }
    return newest;
}

void Bundles::clearRemoteKillSwitch(const std::string& switchId, uint64_t sequence) {
    const std::scoped_lock lock(m_mutex);
    const auto found = m_killSwitches.find(switchId);
    if (found != m_killSwitches.end() &&
        numberOf(found->second, "sequence") == static_cast<int64_t>(sequence)) {
        m_killSwitches.erase(found);
    } else if (const Json* owner = engaged()) {
        Json marker = {{"switch_id", textOf(*owner, "switch_id")},
                       {"sequence", numberOf(*owner, "sequence")},
                       {"scope", textOf(*owner, "scope")}};
        if (owner->contains("scope_value")) {
            marker["scope_value"] = (*owner)["scope_value"];
        }
        throw Failure("remote_kill_switch_owner:" + encode(marker), 1);
    }
}

Json Bundles::status(bool running) const {
    const std::scoped_lock lock(m_mutex);
    const Json* policy = engaged();
    Json status = {{"running", running},
                   {"active_bundle_id", m_lastBundle},
                   {"lkg_loaded", false}, // nothing is kept beyond the process
                   {"lkg_age_seconds", 0},
                   {"legacy_fallback", false},
                   {"kill_switch_engaged", policy != nullptr},
                   {"last_activation_timestamp", m_lastActivation},
                   {"last_activation_result", m_lastResult}};
    if (policy) {
        status["kill_switch_policy"] = *policy;
    }
    for (const auto& [kind, key] : listedKinds) {
        Json& list = status[key] = Json::array();
        for (const auto& [name, payload] : m_active) {
            if (name.starts_with(std::string(kind) + "/")) {
                list.push_back(payload);
            }
        }
    }
    return status;
}

Json Bundles::capability() {
    const Json first = {{"min_version", 1}, {"max_version", 1}};
    Json kinds = {{"kill_switch", first}};
    for (const auto& [kind, key] : listedKinds) {
        kinds[kind] = first;
    }
    return {{"kernel_version", version},
            {"payload_kinds", kinds},
            {"offline_remote_clear", true},
            {"build_channel", "direct"}};
}

} // namespace standin

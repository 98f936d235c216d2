#include "policies.h"

#include "../core/support.h"

namespace standin {

namespace {
constexpr const char* killSwitch = "kill_switch";

int64_t nextSequence(Json& policies) {
    return (policies["sequence"] = numberOf(policies, "sequence") + 1).get<int64_t>();
}
} // namespace

void publishBundle(Json& policies, const std::string& kind, const std::string& bundle, const Json& payload) {
    const int64_t sequence = nextSequence(policies);
    Json& published = policies["kinds"][kind];
    published["changed"] = sequence;
    if (payload.is_null()) {
        published["bundles"].erase(bundle);
    } else {
        published["bundles"][bundle] = {
            {"bundle_id", bundle}, {"payload_kind", kind}, {"sequence", sequence}, {"payload", payload}};
    }
}

void engageKillSwitch(Json& policies, Json policy) {
    policy["engaged"] = true;
    policies[killSwitch] = {{"bundle_id", textOf(policy, "switch_id")},
                            {"payload_kind", killSwitch},
                            {"sequence", nextSequence(policies)},
                            {"payload", policy}};
}

void clearKillSwitch(Json& policies) {
    policies.erase(killSwitch);
}

bool stopsClient(const Json& policies, const PolicyClient& client) {
    if (!policies.contains(killSwitch)) {
        return false;
    }
    const Json& policy = policies[killSwitch]["payload"];
    const std::string scope = textOf(policy, "scope");
    const std::string value = textOf(policy, "scope_value");
    return scope == "global" || scope == "node" || (scope == "airport" && value == client.airport) ||
           (scope == "user" && value == client.account);
}

Json answerBundles(const Json& policies, const Json& request, const PolicyClient& client) {
    const Json since = request.value("since_sequence", Json::object());
    Json envelopes = Json::array();
    Json next = Json::object();
    const bool isStopped = stopsClient(policies, client);
    for (const Json& name : request.value("payload_kinds", Json::array())) {
        const std::string kind = name.get<std::string>();
        const int64_t known = numberOf(since, kind.c_str());
        const Json published = policies.value("kinds", Json::object()).value(kind, Json::object());
        if (kind == killSwitch && isStopped && numberOf(policies[kind], "sequence") > known) {
            envelopes.push_back(policies[kind]);
            next[kind] = policies[kind]["sequence"];
        } else if (numberOf(published, "changed") > known) {
            for (const auto& [bundle, envelope] : published["bundles"].items()) {
                envelopes.push_back(envelope);
            }
            next[kind] = published["changed"];
        }
    }
    return {{"envelopes", envelopes},
            {"next_since_sequence", next},
            {"next_since_seq", numberOf(policies, "sequence")},
            {"skipped", Json::array()},
            {"kill_switch_state",
             {{"authoritative", true},
              {"engaged", isStopped},
              {"evaluated_scopes", {"global", "airport", "user", "node"}}}}};
}

} // namespace standin

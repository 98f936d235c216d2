// What the service has to say about its clients: policies, a switch that stops them, and newer versions.
//
//   {"event": "publish_bundle", "kind": "flow_persona", "bundle": "quiet", "payload": {…}}
//   {"event": "engage_kill_switch", "scope": "airport", "user_message": "Back at noon"}
//       or "user" (the account as in other events), or "node" with "scope_value": "<host>:<port>"
//   {"event": "clear_kill_switch"}
//   {"event": "offer_update", "version": "2.4.0", "force": true, "notes": "…", "links": [{"name", "url"}]}
#include "policies.h"

#include "backend.h"

namespace standin {

namespace {
// Keeps published bundles and at most one kill switch in a single policies object, and tells
// clients what is new to them. One counter, raised by each publication and each engagement, orders
// both; a client names the last sequence it knows for a kind and gets envelopes only if something
// came after it. Events write to the object through the public functions at the end, and fetch()
// reads it through answerBundles(), which uses the client's airport and account to decide whether
// the switch applies. An offered update is kept apart and compared with the client's version code.
constexpr const char* killSwitch = "kill_switch";

int64_t nextSequence(Json& policies) {
    return (policies["sequence"] = numberOf(policies, "sequence") + 1).get<int64_t>();
}
// As the client names itself to the core.
std::string accountHash(const Json& user) {
    // The zero byte separates the prefix from the identifier. It is added as a character of its
    // own, since inside the literal it would end the text. The identifier is hashed in its JSON
    // form, so the number 7 and the text "7" differ.
    return toHex(sha256(std::string("tolvenar-auth-account-v1") + '\0' + encode(user["id"])));
}

Json fetch(const Call& call) {
    return answerBundles(call.backend.state["policies"], call.parameters,
                         {call.backend.airport, accountHash(call.user())});
}

Json checkUpdate(const Call& call) {
    const Json& update = call.backend.state["update"];
    // Parts that sscanf cannot read keep their zero: "2.4" counts as 2.4.0.
    int major = 0, minor = 0, patch = 0;
    std::sscanf(textOf(update, "version").c_str(), "%d.%d.%d", &major, &minor, &patch);
    // Version 2.4.0 becomes 20000 + 400 + 0 = 20400, so a client with code 20399 is offered it and
    // one with 20400 is not. The order holds while minor and patch stay below 100.
    return {{"has_update", major * 10000 + minor * 100 + patch > numberOf(call.parameters, "version_code")},
            {"force_update", flagOf(update, "force")},
            {"latest_version", textOf(update, "version")},
            {"release_notes", textOf(update, "notes")},
            {"download_urls", update.value("links", Json::array())}};
}

Json publish(Backend& backend, const Json& command) {
    // A command without a payload passes null, which withdraws the bundle.
    publishBundle(backend.state["policies"], textOf(command, "kind"), textOf(command, "bundle"),
                  command.value("payload", Json()));
    return Json::object();
}

Json engage(Backend& backend, const Json& command) {
    Json policy = {
        {"switch_id", "stop-" + randomHex(4)}, {"reason_code", "maintenance"}, {"scope", "global"}};
    // The command overrides the defaults, so one without a scope stops everybody. The two fields
    // erased next serve only to direct the event and do not belong in what clients receive.
    policy.update(command);
    policy.erase("event");
    policy.erase("email");
    if (textOf(policy, "scope") == "airport") {
        policy["scope_value"] = backend.airport;
    } else if (textOf(policy, "scope") == "user") {
        // Looks in the command, as the email is already gone from the policy.
        policy["scope_value"] = accountHash(backend.accountIn(command));
    }
    engageKillSwitch(backend.state["policies"], policy);
    return policy;
}

Json clear(Backend& backend, const Json&) {
    clearKillSwitch(backend.state["policies"]);
    return Json::object();
}

Json offerUpdate(Backend& backend, const Json& command) {
    backend.state["update"] = command;
    return Json::object();
}
} // namespace

Subject subjects::policies() {
    return {.state = {{"policies", Json::object()}, {"update", Json::object()}},
            .actions = {{"user.bundle_runtime_fetch", fetch}, {"app.check_update", checkUpdate}},
            .events = {{"publish_bundle", publish},
                       {"engage_kill_switch", engage},
                       {"clear_kill_switch", clear},
                       {"offer_update", offerUpdate}}};
}

void publishBundle(Json& policies, const std::string& kind, const std::string& bundle, const Json& payload) {
    const int64_t sequence = nextSequence(policies);
    Json& published = policies["kinds"][kind];
    // Raised for a withdrawal as well; otherwise clients would not be told that a bundle is gone.
    published["changed"] = sequence;
    if (payload.is_null()) {
        published["bundles"].erase(bundle);
    } else {
        published["bundles"][bundle] = {
            {"bundle_id", bundle}, {"payload_kind", kind}, {"sequence", sequence}, {"payload", payload}};
    }
}

// There is one slot, so a new switch replaces the former one, and its higher sequence makes it
// reach clients that had seen that one. The policy is a copy: "engaged" does not show up in the
// caller's.
void engageKillSwitch(Json& policies, Json policy) {
    policy["engaged"] = true;
    policies[killSwitch] = {{"bundle_id", "bundle-of-" + textOf(policy, "switch_id")},
                            {"payload_kind", killSwitch},
                            {"sequence", nextSequence(policies)},
                            {"payload", policy}};
}

void clearKillSwitch(Json& policies) {
    // The counter stays as it is and no envelope announces the end. Clients learn of it from
    // "engaged" being false in the next answer.
    policies.erase(killSwitch);
}

bool stopsClient(const Json& policies, const PolicyClient& client) {
    if (!policies.contains(killSwitch)) {
        return false;
    }
    const Json& policy = policies[killSwitch]["payload"];
    const std::string scope = textOf(policy, "scope");
    const std::string value = textOf(policy, "scope_value");
    // A switch for a node counts for every client, whichever node it names, since nothing here
    // tells which node a client uses. An unknown scope stops nobody.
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
        // Uses value() with defaults because the policies are const, where operator[] needs the
        // key to exist; a kind may never have been published.
        const Json published = policies.value("kinds", Json::object()).value(kind, Json::object());
        // If the switch has sequence 5, a client that knows 4 receives it and one that knows 5
        // does not, though the state at the end of the answer still tells the latter that it is
        // stopped.
        if (kind == killSwitch && isStopped && numberOf(policies[kind], "sequence") > known) {
            envelopes.push_back(policies[kind]);
            next[kind] = policies[kind]["sequence"];
        } else if (numberOf(published, "changed") > known) {
            // Sends all bundles of the kind, so that a withdrawn one shows by its absence. With A
            // published at 3, B at 4 and B withdrawn at 5, a client that knows 4 gets A alone and
            // 5 as its next sequence.
            for (const auto& [bundle, envelope] : published["bundles"].items()) {
                envelopes.push_back(envelope);
            }
            next[kind] = published["changed"];
        }
    }
    // The sequences returned name only the kinds that had something new; for the others the
    // client's own numbers still hold.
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

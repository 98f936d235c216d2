// The rules that people subscribe to. Events: "change_rule_source" with "url" and "text" changes what lies at
// an address, "expire_previews" makes all previews too old, "subscribe_to_rules" with "url", "name" and
// "default_action" does so unless the account has.
#include "backend.h"
#include "rule_groups.h"

namespace standin {

namespace {
// Passes an account's requests about rule subscriptions on to RuleGroups and serves the packs that
// come of them. A RuleGroups is built anew for each request or event that needs one, from the
// account's "rule_groups" and the shared rules and sources, so what lasts between calls lies in
// the backend's state. The events change that state directly or act for an account without a
// client.
const std::string packPath = "/api/v3/client/rules/subscription/";

RuleGroups groupsOf(Backend& backend, Json& user) {
    return {user["rule_groups"],
            {backend.state["rules"], backend.state["rule_sources"], backend.airport, backend.origin,
             backend.now()}};
}

// One handler serves the whole list of actions below; call.action tells RuleGroups which one is
// meant.
Json perform(const Call& call) {
    try {
        return groupsOf(call.backend, call.user()).perform(call.action, call.parameters);
    } catch (const Failure& refusal) {
        // Keeps the status and the text, and changes only the type, from the Failure of RuleGroups
        // to the Refusal that the other subjects throw.
        throw Refusal{refusal.status(), refusal.what()};
    }
}

WebReply sendPack(Backend& backend, const WebRequest& request) {
    const std::string email = backend.accountOf(request);
    if (email.empty()) {
        return {R"({"message":"not signed in"})", 401};
    }
    // The digest is what stands between packPath and the first dot: "ab12.rlrb" gives "ab12".
    // Without a dot the whole rest is taken.
    const std::string name = request.path.substr(packPath.size());
    const std::string digest = name.substr(0, name.find('.'));
    // Looks among the groups of the account that asks, and an empty pack counts as not found.
    const std::string pack = groupsOf(backend, backend.state["accounts"][email]).pack(digest);
    if (pack.empty()) {
        return notFound();
    }
    WebReply reply{pack, 200, "application/vnd.tolvenar.rules+bin"};
    reply.headers = {{"x-rlrb-sha256", digest}};
    return reply;
}

Json changeSource(Backend& backend, const Json& command) {
    // Changes the source alone; no account's groups are touched here.
    backend.state["rule_sources"][textOf(command, "url")] = textOf(command, "text");
    return Json::object();
}

Json expirePreviews(Backend& backend, const Json& command) {
    Json& groups = backend.accountIn(command)["rule_groups"];
    // An account whose groups are not an object yet has no previews to clear.
    if (groups.is_object()) {
        groups["previews"].clear();
    }
    return Json::object();
}

Json subscribe(Backend& backend, const Json& command) {
    Json& user = backend.accountIn(command);
    RuleGroups groups = groupsOf(backend, user);
    for (const Json& group : user["rule_groups"]["groups"]) {
        // The address alone decides: a subscription with the same "url" but another name or
        // default action is left as it is.
        if (group["url"] == command.at("url")) {
            return Json::object();
        }
    }
    // The command itself serves as the parameters. This goes past perform above, so a Failure is
    // not turned into a Refusal here.
    return groups.perform("user.add_rule_subscription", command);
}
} // namespace

Subject subjects::rule_subscriptions() {
    Subject subject{
        .state = {{"rule_sources",
                   {{"https://rules.example/ads.list",
                     "ads.example.com\ntracker.example.com\nDOMAIN,cdn.example.com,DIRECT\n"},
                    {"https://rules.example/streaming.list", "video.example.com\nmusic.example.com\n"}}}},
        .actions = {},
        .paths = {{"GET " + packPath, sendPack}},
        .events = {{"change_rule_source", changeSource},
                   {"expire_previews", expirePreviews},
                   {"subscribe_to_rules", subscribe}}};
    for (const char* action :
         {"list_rule_subscriptions", "preview_rule_subscription", "add_rule_subscription",
          "create_rule_subscription_from_entries", "update_rule_subscription", "update_rule_entries",
          "remove_rule_subscription", "refresh_rule_subscriptions", "fork_rule_subscription",
          "fork_default_rule_group", "set_default_rule_group_enabled", "list_rule_entries",
          "preview_rule_entries"}) {
        subject.actions[std::string("user.") + action] = perform;
    }
    return subject;
}

} // namespace standin

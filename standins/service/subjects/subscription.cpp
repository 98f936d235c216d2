// The account's nodes.
#include "backend.h"

namespace standin {

namespace {
// Gives a client the nodes as share links, one to a line and Base64 as a whole, together with the
// standing of its account. The nodes are one list for all accounts, and the event that changes
// them also starts them again and raises the generation that this answer carries.
Json listNodes(const Call& call) {
    std::string links;
    for (const Json& node : call.backend.state["nodes"]) {
        links += shareLink(node, call.backend.port) + "\n";
    }
    const Json& user = call.user();
    return {{"raw", toBase64(links)},
            {"subscription_expired", user.value("subscription_expired", false)},
            {"quota_exceeded", user.value("quota_exceeded", false)},
            {"entitlement_generation", user["generation"]}};
}

// Replaces the list, or changes the one node that is named: {"name", "set": {"down": true}}.
Json changeNodes(Backend& backend, const Json& command) {
    if (command.contains("nodes")) {
        backend.state["nodes"] = command["nodes"];
    }
    // Runs after a replacement too, so one command can bring a new list and change a node in it.
    for (Json& node : backend.state["nodes"]) {
        if (textOf(node, "name") == textOf(command, "name")) {
            node.update(command.at("set"));
        }
    }
    // Has to follow the changes above, as it takes no list and is to start the nodes as they are
    // now.
    backend.startNodes();
    for (auto& [email, user] : backend.state["accounts"].items()) {
        backend.raiseGeneration(user);
    }
    return Json::object();
}
} // namespace

Subject subjects::subscription() {
    return {.state = {{"nodes", demoNodes()}},
            .actions = {{"user.sub", listNodes}},
            .events = {{"change_nodes", changeNodes}}};
}

} // namespace standin

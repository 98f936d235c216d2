// What a connection is made of: the account's nodes, the airport's rules, and other ways to the same nodes.
#include "backend.h"
#include <algorithm>

namespace standin {

namespace {
// Answers what a client asks around a connection: the nodes as links, the rules as lists or as the
// address of a pack, and the entry pools, which offer further addresses for a node. The handlers
// read the backend's state and change none of it. Versions and addresses are derived from hashes
// of the content, so they change with it and need no counter. addSubscription at the end ties the
// handlers to their action names.
Json subscription(const Call& call) {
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

Json rules(const Call& call) {
    const Backend& backend = call.backend;
    const Json formats = call.parameters.value("accept_formats", Json::array());
    // A client that does not name this format, or sends no formats, gets the lists themselves.
    if (std::find(formats.begin(), formats.end(), "rlrb-v1") == formats.end()) {
        return backend.state["rules"];
    }
    const std::string digest = toHex(sha256(backend.rulePack));
    const std::string version = textOf(backend.state["rules"], "version");
    return {{"format", "rlrb-v1"},
            {"url", backend.origin + backend.rulePackPath()},
            {"sha256", digest},
            {"version", version}};
}

// Each node can be reached at the address of its neighbour as well. Not the morvane ones: the client goes from
// one node to another without a new connection only where no pool is involved.
Json entries(const Call& call) {
    const std::string version = call.backend.entryPoolVersion();
    Json answer = {
        {"version", version},
        {"unchanged", textOf(call.parameters, "known_version") == version},
        {"probe", {{"backoff_ms", {30000, 60000}}, {"failback_successes", 3}, {"dwell_ms", 60000}}},
        {"pools", Json::object()},
        {"hosts", Json::object()},
        {"reprobe", false},
        {"ext", {{"truncated", false}}}};
    const Json& nodes = call.backend.state["nodes"];
    // When the client already knows this version the loop does not run, and "pools" and "hosts"
    // stay empty.
    for (size_t i = 0; i < nodes.size() && !answer["unchanged"].get<bool>(); ++i) {
        if (textOf(nodes[i], "link").starts_with("morvane:")) {
            continue;
        }
        const auto member = [](const Json& node, int priority) {
            return Json{
                {"addr", node["address"]}, {"port", 0}, {"priority", priority}, {"probe_only", false}};
        };
        // Numbered by the place in the list, so a skipped node leaves a gap: if the second of
        // three is skipped, there are pool-1 and pool-3.
        const std::string pool = "pool-" + std::to_string(i + 1);
        // The node's own address gets priority 2 and its neighbour's 1. The remainder leads from
        // the last node back to the first: of three nodes, the third is paired with the first. A
        // single node is paired with itself.
        answer["pools"][pool] = {member(nodes[i], 2), member(nodes[(i + 1) % nodes.size()], 1)};
        // Leads a client from the address it finds in a link to the pool for it.
        answer["hosts"][textOf(nodes[i], "address")] = pool;
    }
    return answer;
}

Json entryPage(const Call& call) {
    // There is one page, number 0. The default of -1 makes a request that lacks either member fail
    // as well.
    if (numberOf(call.parameters, "cursor", -1) != 0 || numberOf(call.parameters, "page_index", -1) != 0) {
        call.backend.complain("a page of the entry pool beyond the last one");
        throw Refusal{4001, "no such page"};
    }
    Json page = entries(call);
    // Added to the "ext" that entries has made. The null cursor says that no page follows.
    page["ext"]["page"] = {{"protocol", "entry-pool-pages@1"},
                           {"cursor", 0},
                           {"snapshot_version", page["version"]},
                           {"truncated", false},
                           {"next_cursor", nullptr}};
    return page;
}

// Reports are accepted and dropped, so sending one changes no later answer.
Json takeReport(const Call&) {
    return Json::object();
}
} // namespace

std::string Backend::entryPoolVersion() const {
    // Hashes the nodes as encoded, so any change in them gives a new version and "known_version"
    // no longer matches. Of the 64 hex digits 16 are kept.
    return toHex(sha256(encode(state["nodes"]))).substr(0, 16);
}

// The address names the content, so that a changed pack is a new one.
std::string Backend::rulePackPath() const {
    // The name holds just the beginning of the digest; the answer to the rules request gives it in
    // full.
    return "/api/v3/client/rules/routing/" + airport + "/" + textOf(state["rules"], "version") + "." +
           toHex(sha256(rulePack)).substr(0, 16) + ".rlrb";
}

// The lists that are empty are still present as arrays, so a reader finds every kind of rule.
Json demoRules() {
    return {{"version", "1"},
            {"direct_domains", {"domain:cn", "domain:baidu.com", "domain:qq.com"}},
            {"direct_ips", {"10.0.0.0/8", "192.168.0.0/16"}},
            {"block_domains", {"domain:ads.example"}},
            {"proxy_domains", {"domain:google.com", "domain:github.com", "domain:wikipedia.org"}},
            {"block_ips", Json::array()},
            {"proxy_ips", Json::array()}};
}

// Both names for a probe report lead to takeReport, so either gets the same empty answer.
void addSubscription(Handlers& handlers) {
    handlers.insert({{"user.sub", subscription},
                     {"user.routing_rules", rules},
                     {"entry.pool", entries},
                     {"entry.pool.page", entryPage},
                     {"entry.probe", takeReport},
                     {"kestril.entry_probe_report", takeReport}});
}

} // namespace standin

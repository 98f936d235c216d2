// Other ways to the same nodes.
#include "backend.h"

namespace standin {

namespace {
// Each node can be reached at the address of its neighbour as well. Not the morvane ones: the client goes
// from one node to another without a new connection only where no pool is involved.
Json entries(const Call& call) {
    // Derived from the node list itself, so no counter has to be raised when the nodes change.
    const std::string version = entryPoolVersion(call.backend);
    Json answer = {
        {"version", version},
        {"unchanged", textOf(call.parameters, "known_version") == version},
        {"probe", {{"backoff_ms", {30000, 60000}}, {"failback_successes", 3}, {"dwell_ms", 60000}}},
        {"pools", Json::object()},
        {"hosts", Json::object()},
        {"reprobe", false},
        {"ext", {{"truncated", false}}}};
    const Json& nodes = call.backend.state["nodes"];
    // A client that already knows this version gets empty pools and hosts, because "unchanged"
    // ends the loop before its first pass.
    for (size_t i = 0; i < nodes.size() && !answer["unchanged"].get<bool>(); ++i) {
        if (textOf(nodes[i], "link").starts_with("morvane:")) {
            continue;
        }
        const auto member = [](const Json& node, int priority) {
            return Json{
                {"addr", node["address"]}, {"port", 0}, {"priority", priority}, {"probe_only", false}};
        };
        // Numbers follow the position in the node list, skipped nodes included: if the second of
        // three is skipped, the pools are pool-1 and pool-3.
        const std::string pool = "pool-" + std::to_string(i + 1);
        // The neighbour is the next node, and the remainder leads from the last back to the first:
        // of three nodes, the third is paired with the first. A single node is its own neighbour.
        answer["pools"][pool] = {member(nodes[i], 2), member(nodes[(i + 1) % nodes.size()], 1)};
        answer["hosts"][textOf(nodes[i], "address")] = pool;
    }
    return answer;
}

Json entryPage(const Call& call) {
    // There is one page, number 0. The default of -1 means that a request lacking either field is
    // refused as well.
    if (numberOf(call.parameters, "cursor", -1) != 0 || numberOf(call.parameters, "page_index", -1) != 0) {
        call.backend.complain("a page of the entry pool beyond the last one");
        throw Refusal{4001, "no such page"};
    }
    // The page holds the complete answer, with the paging details added to its "ext".
    Json page = entries(call);
    page["ext"]["page"] = {{"protocol", "entry-pool-pages@1"},
                           {"cursor", 0},
                           {"snapshot_version", page["version"]},
                           {"truncated", false},
                           {"next_cursor", nullptr}};
    return page;
}

Json takeReport(const Call&) {
    return Json::object();
}
} // namespace

std::string entryPoolVersion(const Backend& backend) {
    // Sixteen hex digits, the first 8 bytes of the digest. The order of the nodes counts too, as
    // it decides who is whose neighbour.
    return toHex(sha256(encode(backend.state["nodes"]))).substr(0, 16);
}

Subject subjects::entry_pool() {
    return {.actions = {{"entry.pool", entries},
                        {"entry.pool.page", entryPage},
                        {"entry.probe", takeReport},
                        {"kestril.entry_probe_report", takeReport}}};
}

} // namespace standin

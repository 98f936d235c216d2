// The airport's own rules, as lists and in binary.
#include "backend.h"
#include "rule_pack.h"
#include <algorithm>

namespace standin {

namespace {
// Tells a client how to route. One that accepts the binary format gets an address, a digest and a
// version, and fetches the pack from that address; another gets the lists themselves. Both the
// answer and the download go through rulePack, which encodes the rules at first need and keeps the
// result in the state, so the digest announced fits the bytes sent. Changing the rules drops the
// kept pack.
Json demoRules() {
    return {{"version", "1"},
            {"direct_domains", {"domain:cn", "domain:baidu.com", "domain:qq.com"}},
            {"direct_ips", {"10.0.0.0/8", "192.168.0.0/16"}},
            {"block_domains", {"domain:ads.example"}},
            {"proxy_domains", {"domain:google.com", "domain:github.com", "domain:wikipedia.org"}},
            {"block_ips", Json::array()},
            {"proxy_ips", Json::array()}};
}

// Made once, since each making has its own time.
std::string rulePack(Backend& backend) {
    Json& pack = backend.state["rule_pack"];
    if (pack.is_null()) {
        // Base64, because the raw bytes of a pack need not be valid text for a JSON string.
        pack = toBase64(encodeRulePack(encode(backend.state["rules"]), backend.airport));
    }
    return *fromBase64(pack);
}

// The address names the content, so that a changed pack is a new one.
std::string rulePackPath(Backend& backend) {
    return "/api/v3/client/rules/routing/" + backend.airport + "/" +
           textOf(backend.state["rules"], "version") + "." + toHex(sha256(rulePack(backend))).substr(0, 16) +
           ".rlrb";
}

Json rules(const Call& call) {
    Backend& backend = call.backend;
    const Json formats = call.parameters.value("accept_formats", Json::array());
    // A client that sends no "accept_formats" gets the lists too, as the default is an empty
    // array.
    if (std::find(formats.begin(), formats.end(), "rlrb-v1") == formats.end()) {
        return backend.state["rules"];
    }
    return {{"format", "rlrb-v1"},
            {"url", backend.origin + rulePackPath(backend)},
            {"sha256", toHex(sha256(rulePack(backend)))},
            {"version", textOf(backend.state["rules"], "version")}};
}

WebReply sendRulePack(Backend& backend, const WebRequest& request) {
    // Compares with the path of the present pack, so an address handed out before a change of the
    // rules is no longer found.
    if (request.path != rulePackPath(backend)) {
        return notFound();
    }
    if (backend.accountOf(request).empty()) {
        return {R"({"message":"not signed in"})", 401};
    }
    const std::string pack = rulePack(backend);
    const std::string digest = toHex(sha256(pack));
    WebReply reply{pack, 200, "application/vnd.tolvenar.rules+bin"};
    if (request.header("if-none-match") == "\"" + digest + "\"") {
        reply = {"", 304};
    }
    // Set last, since the 304 above replaces the whole reply and carries these headers too.
    reply.headers = {{"etag", "\"" + digest + "\""}, {"x-rlrb-sha256", digest}};
    return reply;
}

Json changeRules(Backend& backend, const Json& command) {
    backend.state["rules"].update(command.at("set"));
    // Without this, rulePack would go on giving the pack of the former rules.
    backend.state["rule_pack"] = nullptr;
    return Json::object();
}
} // namespace

Subject subjects::routing_rules() {
    return {.state = {{"rules", demoRules()}, {"rule_pack", nullptr}},
            .actions = {{"user.routing_rules", rules}},
            .paths = {{"GET /api/v3/client/rules/routing/", sendRulePack}},
            .events = {{"change_rules", changeRules}}};
}

} // namespace standin

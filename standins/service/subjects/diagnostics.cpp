// What the client's tools ask for: files to measure the speed with, the caller's address, and the code that
// opens its log. The code is always "123456".
#include "backend.h"

namespace standin {

namespace {
WebReply sendBytes(Backend&, const WebRequest& request) {
    const std::string name = "bytes=";
    const size_t size =
        request.query.starts_with(name) ? std::stoul(request.query.substr(name.size())) : 20'000'000;
    return {std::string(std::min<size_t>(size, 50'000'000), 'x'), 200, "application/octet-stream"};
}

WebReply tellAddress(Backend&, const WebRequest&) {
    return {"127.0.0.1\n", 200, "text/plain"};
}

Json verifyCode(const Call& call) {
    if (textOf(call.parameters, "code") != "123456") {
        return {{"valid", false}, {"remaining_tries", 4}};
    }
    constexpr int64_t seconds = 3600;
    const std::string token =
        std::to_string(call.backend.now() + seconds) + "." + randomHex(8) + "." + randomHex(16);
    call.backend.state["debug_tokens"][token] = Json::array();
    return {{"valid", true}, {"debug_token", token}, {"expires_in", seconds}};
}

// The log that an older service keeps of a client. "revoke_debug_token" ends what was granted.
Json keepLog(const Call& call) {
    Json& tokens = call.backend.state["debug_tokens"];
    const std::string token = textOf(call.parameters, "debug_token");
    if (!tokens.contains(token)) {
        throw Refusal{4003, "调试令牌已失效"};
    }
    const std::string action = textOf(call.parameters, "action");
    if (action == "tail") {
        return {{"logs", tokens[token]}};
    }
    tokens[token].push_back(action);
    return Json::object();
}

Json revokeToken(Backend& backend, const Json&) {
    backend.state["debug_tokens"] = Json::object();
    return Json::object();
}
} // namespace

Subject subjects::diagnostics() {
    return {.state = {{"debug_tokens", Json::object()}},
            .actions = {{"airport.2fa_verify", verifyCode}, {"debug.log", keepLog}},
            .paths = {{"GET /__down", sendBytes}, {"GET /100mb.test", sendBytes}, {"GET /ip", tellAddress}},
            .events = {{"revoke_debug_token", revokeToken}}};
}

} // namespace standin

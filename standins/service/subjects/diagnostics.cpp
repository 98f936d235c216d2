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
    return {{"valid", true},
            {"debug_token",
             std::to_string(call.backend.now() + seconds) + "." + randomHex(8) + "." + randomHex(16)},
            {"expires_in", seconds}};
}
} // namespace

Subject subjects::diagnostics() {
    return {.actions = {{"airport.2fa_verify", verifyCode}},
            .paths = {{"GET /__down", sendBytes}, {"GET /100mb.test", sendBytes}, {"GET /ip", tellAddress}}};
}

} // namespace standin

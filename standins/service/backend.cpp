#include "backend.h"
#include "files.h"
#include "protocol.h"
#include <algorithm>

namespace standin {

namespace {
constexpr int64_t clockTolerance = 300; // seconds
constexpr int64_t nonceMemory = 600;
constexpr const char* watchAction = "user.entitlement.watch";

std::string business(int code, const std::string& message, const Json& data, const Json& receipt = nullptr) {
    Json answer = {{"v", 2}, {"c", code}, {"m", message}, {"d", data}};
    if (!receipt.is_null()) {
        answer["operation_receipt"] = receipt;
    }
    return encode(answer);
}

bool isRead(const std::string& action) {
    return std::ranges::find(readActions(), action) != readActions().end();
}
} // namespace

std::string Request::header(const std::string& name) const {
    const auto found = headers.find(name);
    return found == headers.end() ? std::string() : found->second;
}

Json& Call::user() const {
    return backend.state["accounts"][account];
}

Backend::Backend(const ServiceOptions& options, std::string itsOrigin)
    : airport(options.airport)
    , origin(std::move(itsOrigin))
    , m_file(options.folder.empty() ? std::filesystem::path() : options.folder / "state.json") {
    if (!m_file.empty()) {
        state = Json::parse(contentOf(m_file), nullptr, false);
    }
    if (!state.is_object()) {
        state = Json::object();
    }
    for (const char* part :
         {"accounts", "sessions", "keys", "credentials", "operations", "codes", "login_tokens"}) {
        if (!state.contains(part)) {
            state[part] = Json::object();
        }
    }
    addSignIn(m_handlers);
    addAccount(m_handlers);
}

int64_t Backend::now() const {
    return unixMilliseconds() / 1000 + m_clockSkew;
}

void Backend::complain(const std::string& about) {
    complaints.push_back(about);
}

void Backend::save() {
    if (!m_file.empty()) {
        writeFile(m_file, state.dump(1));
    }
}

void Backend::raiseGeneration(Json& user) {
    user["generation"] = numberOf(user, "generation") + 1;
    save();
}

Async<Reply> Backend::answer(Request request) {
    checkTarget(request);
    Reply answer;
    try {
        answer = co_await reply(request);
    } catch (const PlainError& error) {
        Json body = {{"code", error.code}, {"message", error.message}};
        if (!error.data.is_null()) {
            body["data"] = error.data;
        }
        answer.body = encode(body);
    } catch (const std::exception& failure) {
        complain(request.path + ": " + failure.what());
        answer = {R"({"message":"bad request"})", 400};
    }
    if (answer.subject.empty()) {
        answer.subject = request.path;
    }
    ++m_calls[answer.subject];
    if (const auto slow = m_faults.take({"slow"}, answer.subject)) {
        asio::steady_timer pause(co_await asio::this_coro::executor,
                                 std::chrono::milliseconds(numberOf(*slow, "ms", 1000)));
        co_await pause.async_wait(awaited);
    }
    co_return spoil(std::move(answer));
}

// Secrets in a URL end in the logs of every proxy on the way.
void Backend::checkTarget(const Request& request) {
    const std::string target = request.path + "?" + request.query;
    for (const char* part : {"sessions", "credentials", "login_tokens"}) {
        for (const auto& [secret, ignored] : state[part].items()) {
            if (target.find(secret) != std::string::npos) {
                complain("a secret in the URL " + request.path);
            }
        }
    }
}

Reply Backend::spoil(Reply reply) {
    const std::string earlier = std::exchange(m_lastAnswers[reply.subject], reply.body);
    const auto fault = m_faults.take({"lost", "tampered", "replayed"}, reply.subject);
    const std::string kind = fault ? textOf(*fault, "fault") : std::string();
    if (kind == "lost") {
        reply.cut = true;
    } else if (kind == "replayed" && !earlier.empty()) {
        reply.body = earlier;
    } else if (kind == "tampered") {
        Json body = Json::parse(reply.body, nullptr, false);
        if (std::string sealed = textOf(body, "encrypted_data"); !sealed.empty()) {
            sealed[0] = sealed[0] == 'A' ? 'B' : 'A';
            body["encrypted_data"] = sealed;
            reply.body = encode(body);
        }
    }
    return reply;
}

Async<Reply> Backend::reply(Request request) {
    if (request.path.starts_with("/api/v3/client/") && request.header("x-airport-id") != airport) {
        co_return Reply{R"({"message":"unknown airport"})", 404};
    }
    const bool isQuery =
        request.method == "POST" &&
        (request.path == "/api/v3/client/query" || request.path == "/api/v3/client/pre-auth/query" ||
         request.path == "/api/v3/client/telemetry" || request.path == "/api/v3/client/crash-report");
    if (isQuery) {
        co_return co_await query(std::move(request));
    }
    if (const auto fault = m_faults.take({"plain_error", "status", "html"}, request.path)) {
        if (textOf(*fault, "fault") == "plain_error") {
            throw PlainError{int(numberOf(*fault, "code")), textOf(*fault, "message")};
        }
        const int status = int(numberOf(*fault, "status", 200));
        co_return Reply{"<html><body>This is not the service.</body></html>", status, "text/html"};
    }
    if (request.method == "GET" && request.path == "/api/v3/client/bootstrap") {
        co_return Reply{encode(bootstrap())};
    }
    if (request.method == "GET" && request.path == "/api/v3/client/contract") {
        co_return Reply{encode({{"code", 0}, {"data", contract()}})};
    }
    if (request.method == "POST" && request.path.starts_with("/api/v3/client/key/")) {
        co_return Reply{encode({{"code", 0}, {"data", exchangeKey(request)}})};
    }
    co_return Reply{R"({"message":"not found"})", 404};
}

Async<Reply> Backend::query(Request request) {
    const std::string device = request.header("x-device-id");
    const std::string key = keyOf(device, request.header("x-key-id"));
    const Json query = openQuery(request, key);
    Reply reply;
    reply.subject = textOf(query, "a");
    if (const auto fault = m_faults.take({"plain_error", "status", "html", "business"}, reply.subject)) {
        const std::string kind = textOf(*fault, "fault");
        const int code = int(numberOf(*fault, "code"));
        const std::string message = textOf(*fault, "message");
        if (kind == "business") {
            Json receipt = query.value("o", Json());
            if (receipt.is_object()) {
                receipt["state"] = "completed";
            }
            reply.body = encode(
                seal(key, business(code, message, fault->value("data", Json::object()), receipt), now()));
        } else if (kind == "plain_error") {
            reply.body = encode(
                {{"code", code}, {"message", message}, {"data", fault->value("data", Json::object())}});
        } else {
            reply = {"<html><body>This is not the service.</body></html>",
                     int(numberOf(*fault, "status", 200)), "text/html", reply.subject};
        }
        co_return reply;
    }

    std::string answer;
    Json receipt;
    try {
        const Json operation = query.value("o", Json());
        if (operation.is_object()) {
            receipt = {{"id", operation.value("id", Json())},
                       {"created_at", operation.value("created_at", Json())},
                       {"state", "completed"}};
        }
        const Call call = check(request, query);
        if (call.action == watchAction && !call.account.empty()) {
            co_await waitForChange(call);
        }
        answer = business(0, "", perform(call, query));
    } catch (const Refusal& refusal) {
        answer = business(refusal.code, refusal.message, Json::object(), receipt);
    }
    reply.body = encode(seal(key, answer, now()));
    co_return reply;
}

Json Backend::openQuery(const Request& request, const std::string& key) {
    if (key.empty()) {
        throw PlainError{1001, "unknown or expired key"};
    }
    const Json envelope = decode(request.body);
    if (!isSignedWith(key, envelope)) {
        complain("a query with a wrong signature");
        throw PlainError{1004, "wrong signature"};
    }
    if (std::abs(now() - numberOf(envelope, "timestamp")) > clockTolerance) {
        throw PlainError{1003, "请求时间戳无效"};
    }
    std::erase_if(m_nonces, [&](const auto& entry) { return entry.second < now() - nonceMemory; });
    if (!m_nonces.emplace(request.header("x-key-id") + textOf(envelope, "iv"), now()).second) {
        complain("a nonce that was used before");
        throw PlainError{1003, "the request was handled before"};
    }
    const auto text = open(key, envelope);
    if (!text) {
        complain("a query that cannot be opened");
        throw PlainError{1004, "the request cannot be opened"};
    }
    return decode(*text);
}

// Who asks for what, and whether the request has the form that the action asks for.
Call Backend::check(const Request& request, const Json& query) {
    Call call{
        *this, textOf(query, "a"), request.header("x-device-id"), textOf(query, "s"), {}, Json::object(), {}};
    call.parameters = query.value("p", Json::object());
    ActionRow row{call.action, "/api/v3/client/query", call.action != "app.check_update", false};
    if (call.action == "auth.login" || call.action == "auth.register" || call.action == "auth.token_login") {
        row = {call.action, "/api/v3/client/pre-auth/query", false, true};
    } else if (call.action == "auth.logout") {
        row.isEffect = true;
    } else if (const auto known = std::ranges::find(mutations(), call.action, &ActionRow::name);
               known != mutations().end()) {
        row = *known;
    } else if (!isRead(call.action)) {
        complain("an unknown action: " + call.action);
        throw Refusal{4001, "unknown action"};
    }
    if (request.path != row.path || numberOf(query, "v") != 2 || !call.parameters.is_object()) {
        complain(call.action + " in a wrong form or on a wrong path");
        throw Refusal{4001, "malformed request"};
    }
    const Json operation = query.value("o", Json());
    if (row.isEffect != operation.is_object() ||
        (row.isEffect && (textOf(operation, "id") != request.header("idempotency-key") ||
                          std::to_string(numberOf(operation, "created_at")) !=
                              request.header("x-client-operation-created-at")))) {
        complain(call.action + " whose operation differs from its headers, or that should have none");
        throw Refusal{4001, "malformed operation"};
    }
    call.operation = textOf(operation, "id");
    const Json& session = state["sessions"].value(call.token, Json());
    // A repeated operation gets its first answer, also when its session has ended meanwhile.
    if (row.needsSession && !state["operations"].contains(call.operation)) {
        if (textOf(session, "state") == "kicked") {
            throw Refusal{3002, "此设备已被移除"};
        }
        if (textOf(session, "state") != "open") {
            throw Refusal{2002, "登录已失效"};
        }
    }
    call.account = textOf(session, "email");
    return call;
}

// An operation that comes again gets the outcome of its first time.
Json Backend::perform(const Call& call, const Json& query) {
    const auto handler = m_handlers.find(call.action);
    if (handler == m_handlers.end()) {
        throw Refusal{4002, "the stand-in does not know this action yet"};
    }
    // Each look at a QR code is a new one, whatever operation it comes with.
    if (call.operation.empty() || call.action == "qr.status") {
        const Json data = handler->second(call);
        if (!isRead(call.action)) {
            save();
        }
        return data;
    }
    const std::string content =
        toHex(sha256(call.action + encode(call.parameters) + encode(query.value("s", Json()))));
    if (!state["operations"].contains(call.operation)) {
        Json outcome = {{"content", content}, {"action", call.action}};
        try {
            outcome["data"] = handler->second(call);
        } catch (const Refusal& refusal) {
            outcome["code"] = refusal.code;
            outcome["message"] = refusal.message;
        }
        state["operations"][call.operation] = outcome;
        save();
    }
    const Json& outcome = state["operations"][call.operation];
    if (textOf(outcome, "content") != content) {
        complain(call.action + " under the identifier of another operation");
        throw Refusal{4090, "the operation was sent with another content"};
    }
    if (outcome.contains("code")) {
        throw Refusal{int(numberOf(outcome, "code")), textOf(outcome, "message")};
    }
    return outcome["data"];
}

Async<> Backend::waitForChange(Call call) {
    const auto end = Clock::now() + std::chrono::milliseconds(numberOf(call.parameters, "wait_ms"));
    while (Clock::now() < end && state["accounts"].contains(call.account) &&
           numberOf(call.user(), "generation") <= numberOf(call.parameters, "after_generation")) {
        asio::steady_timer pause(co_await asio::this_coro::executor, std::chrono::milliseconds(20));
        co_await pause.async_wait(awaited);
    }
}

} // namespace standin

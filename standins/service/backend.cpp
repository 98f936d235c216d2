#include "backend.h"
#include "app/api/action_catalogue.h"
#include "contract.h"
#include "files.h"
#include <algorithm>

namespace standin {

namespace {
constexpr int64_t nonceMemory = 600; // seconds
constexpr const char* watchAction = "user.entitlement.watch";

std::string business(int code, const std::string& message, const Json& data, const Json& receipt = nullptr) {
    Json answer = {{"v", 2}, {"c", code}, {"m", message}, {"d", data}};
    if (!receipt.is_null()) {
        answer["operation_receipt"] = receipt;
    }
    return encode(answer);
}

// What a proxy on the way or an overloaded server answers.
WebReply notTheService(const Json& fault) {
    const int status = int(numberOf(fault, "status", 200));
    // "Not modified" comes without a body.
    WebReply reply{status == 304 ? "" : "<html><body>This is not the service.</body></html>", status,
                   "text/html"};
    reply.headers = fault.value("headers", reply.headers);
    return reply;
}
} // namespace

WebReply notFound() {
    return {R"({"message":"not found"})", 404};
}

std::string WebRequest::header(const std::string& name) const {
    const auto found = headers.find(name);
    return found == headers.end() ? std::string() : found->second;
}

Json& Call::user() const {
    return backend.state["accounts"][account];
}

Backend::Backend(const ServiceOptions& options, uint16_t itsPort)
    : airport(options.airport.empty() ? VOSSIK_DEFAULT_AIRPORT_ID : options.airport)
    , isLegacy(options.isLegacy)
    , origin("https://127.0.0.1:" + std::to_string(itsPort))
    , port(itsPort)
    , m_file(options.folder.empty() ? std::filesystem::path() : options.folder / "state.json") {
    state["operations"] = Json::object();
#define SUBJECT(name) add(subjects::name());
#include "subjects.inc"
#undef SUBJECT
    if (const std::string kept = m_file.empty() ? "" : contentOf(m_file); !kept.empty()) {
        state.update(decode(kept));
    }
    startNodes();
}

void Backend::add(Subject subject) {
    state.update(subject.state);
    const auto take = [](auto& all, auto& some) {
        all.merge(some);
        if (!some.empty()) {
            throw Failure("two subjects for " + some.begin()->first);
        }
    };
    take(m_subjects.actions, subject.actions);
    take(m_subjects.paths, subject.paths);
    take(m_subjects.events, subject.events);
}

void Backend::startNodes() {
    m_nodes.reset();
    m_nodes.emplace(state["nodes"], port);
}

int64_t Backend::now() const {
    return unixMilliseconds() / 1000 + m_clockSkew;
}

std::string Backend::accountOf(const WebRequest& request) const {
    const std::string bearer = request.header("authorization");
    const Json session = state["sessions"].value(bearer.substr(std::min<size_t>(bearer.size(), 7)), Json());
    return bearer.starts_with("Bearer ") && textOf(session, "state") == "open" ? textOf(session, "email")
                                                                               : "";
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

Async<WebReply> Backend::answer(WebRequest request) {
    checkTarget(request);
    WebReply answer;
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
void Backend::checkTarget(const WebRequest& request) {
    const std::string target = request.path + "?" + request.query;
    for (const char* part : {"sessions", "credentials", "login_tokens"}) {
        for (const auto& [secret, ignored] : state[part].items()) {
            if (target.find(secret) != std::string::npos) {
                complain("a secret in the URL " + request.path);
            }
        }
    }
}

WebReply Backend::spoil(WebReply reply) {
    const std::string earlier = std::exchange(m_lastAnswers[reply.subject], reply.body);
    const auto fault = m_faults.take({"lost", "halved", "tampered", "replayed"}, reply.subject);
    const std::string kind = fault ? textOf(*fault, "fault") : std::string();
    if (kind == "lost") {
        reply.cut = true;
    } else if (kind == "halved") {
        reply.body.resize(reply.body.size() / 2);
    } else if (kind == "replayed" && !earlier.empty()) {
        reply.body = earlier;
    } else if (kind == "tampered") {
        Json body = Json::parse(reply.body, nullptr, false);
        if (std::string sealed = textOf(body, "encrypted_data"); !sealed.empty()) {
            sealed[0] = sealed[0] == 'A' ? 'B' : 'A';
            body["encrypted_data"] = sealed;
            reply.body = encode(body);
        } else if (!reply.body.empty()) {
            reply.body.back() ^= 1;
        }
    }
    return reply;
}

Async<WebReply> Backend::reply(WebRequest request) {
    const bool isOldPath = request.path.starts_with("/api/v2/");
    if (isOldPath && !isLegacy) {
        complain("an old path: " + request.path);
    }
    // An older service tells where its rule packs lie, and needs no more than that address.
    const bool isApi = request.path.starts_with("/api/v") && !(isLegacy && request.path.ends_with(".rlrb"));
    if (isApi && isOldPath != isLegacy) {
        co_return notFound();
    }
    if (isApi && request.header("x-airport-id") != airport) {
        if (isLegacy) {
            throw PlainError{4001, "unknown airport"};
        }
        co_return WebReply{R"({"message":"unknown airport"})", 404};
    }
    if (request.method == "POST" && (request.path == vossik::apiPath::legacyQuery ||
                                     std::ranges::count(vossik::apiPath::sealedQueries, request.path) > 0)) {
        co_return co_await query(std::move(request));
    }
    if (const auto fault = m_faults.take({"plain_error", "status", "html"}, request.path)) {
        if (textOf(*fault, "fault") == "plain_error") {
            throw PlainError{int(numberOf(*fault, "code")), textOf(*fault, "message")};
        }
        co_return notTheService(*fault);
    }
    // The longest path that fits, whole or up to one of its slashes.
    std::string path = request.method + " " + request.path;
    while (!path.empty()) {
        if (const auto handler = m_subjects.paths.find(path); handler != m_subjects.paths.end()) {
            co_return handler->second(*this, request);
        }
        path.pop_back();
        path.resize(path.rfind('/') + 1);
    }
    co_return notFound();
}

Async<WebReply> Backend::query(WebRequest request) {
    const std::string device = request.header("x-device-id");
    const std::string key = keyOf(device, request.header("x-key-id"));
    const Json query = openQuery(request, key);
    WebReply reply;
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
            reply = notTheService(*fault);
            reply.subject = textOf(query, "a");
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
        answer = business(0, "", perform(call));
        if (m_faults.take({"strange"}, reply.subject)) {
            answer = encode({{"v", 3}});
        }
    } catch (const Refusal& refusal) {
        if (m_faults.take({"unreceipted"}, reply.subject)) {
            receipt = nullptr;
        }
        answer = business(refusal.code, refusal.message, Json::object(), receipt);
    }
    reply.body = encode(seal(key, answer, now()));
    reply.headers["x-tolv-entry-pool-version"] = entryPoolVersion(*this);
    co_return reply;
}

Json Backend::openQuery(const WebRequest& request, const std::string& key) {
    if (key.empty()) {
        throw PlainError{1001, "unknown or expired key"};
    }
    const Json envelope = decode(request.body);
    if (!isSignedWith(key, envelope)) {
        complain("a query with a wrong signature");
        throw PlainError{1004, "wrong signature"};
    }
    if (std::abs(now() - numberOf(envelope, "timestamp")) > vossik::envelope::allowedClockDifference) {
        throw PlainError{1003, "请求时间戳无效"};
    }
    while (!m_nonceTimes.empty() && m_nonceTimes.front().first < now() - nonceMemory) {
        m_nonces.erase(m_nonceTimes.front().second);
        m_nonceTimes.pop_front();
    }
    const std::string nonce = request.header("x-key-id") + textOf(envelope, "iv");
    if (m_nonces.insert(nonce).second) {
        m_nonceTimes.emplace_back(now(), nonce);
    } else {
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

// Whether the request has the form that its action asks for.
void Backend::checkForm(const WebRequest& request, const Json& query) {
    const std::string action = textOf(query, "a");
    const vossik::ActionDescriptor* row = vossik::actionDescriptor(action);
    if (!row || (row->effectClass == vossik::EffectClass::legacy && !isLegacy)) {
        complain("an unknown action: " + action);
        throw Refusal{4001, "unknown action"};
    }
    const Change* change = isLegacy ? nullptr : changeNamed(action);
    if ((!isLegacy && request.path != (change ? change->path : row->path())) || numberOf(query, "v") != 2 ||
        !query.value("p", Json::object()).is_object()) {
        complain(action + " in a wrong form or on a wrong path");
        throw Refusal{4001, "malformed request"};
    }
    const Json operation = query.value("o", Json());
    const bool isOperation = !isLegacy && (change ? change->isDurable : row->isDurable());
    if (isOperation != operation.is_object() ||
        (isOperation && (textOf(operation, "id") != request.header("idempotency-key") ||
                         std::to_string(numberOf(operation, "created_at")) !=
                             request.header("x-client-operation-created-at")))) {
        complain(action + " whose operation differs from its headers, or that should have none");
        throw Refusal{4001, "malformed operation"};
    }
}

// Who asks for what.
Call Backend::check(const WebRequest& request, const Json& query) {
    checkForm(request, query);
    Call call{
        *this, textOf(query, "a"), request.header("x-device-id"), textOf(query, "s"), {}, Json::object(), {}};
    call.parameters = query.value("p", Json::object());
    call.operation = textOf(query.value("o", Json()), "id");
    const vossik::ActionDescriptor& row = *vossik::actionDescriptor(call.action);
    const Change* change = isLegacy ? nullptr : changeNamed(call.action);
    const bool requiresSession = change ? change->requiresSession : row.requiresSession();
    m_sent[call.action] = call.parameters;
    const Json& session = state["sessions"].value(call.token, Json());
    // A repeated operation gets its first answer, also when its session has ended meanwhile.
    const bool mayBeSignedOut = !row.namesLegacySession() && call.token.empty();
    if (requiresSession && !mayBeSignedOut && !state["operations"].contains(call.operation)) {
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
Json Backend::perform(const Call& call) {
    const auto handler = m_subjects.actions.find(call.action);
    if (handler == m_subjects.actions.end()) {
        throw Refusal{4002, "the stand-in does not know this action yet"};
    }
    if (call.operation.empty()) {
        const Json data = handler->second(call);
        if (!vossik::actionDescriptor(call.action)->isRead()) {
            save();
        }
        return data;
    }
    const std::string content = toHex(sha256(call.action + encode(call.parameters)));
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

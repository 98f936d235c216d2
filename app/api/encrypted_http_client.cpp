/*
 * Sends sealed queries to the service through whichever of its addresses answers, and opens the
 * answers. A query fixes its scope, trace id and request once, then goes through the candidate
 * addresses, where each attempt seals the request anew and may use two ways of sending. The answer
 * is checked in order: size, HTTP status, code in clear, seal, and last the outcome inside. A
 * refused master key is refreshed and the query made once more. Refusals are remembered by action,
 * so that a later call begins with other addresses, and the scope is checked again after waits
 * because it may have changed meanwhile.
 */
#include "api/encrypted_http_client.h"

#include "api/action_catalogue.h"
#include "api/message_envelope.h"
#include "api/request_deadline.h"
#include "base/async/worker.h"
#include "base/error_as.h"
#include "foundation/crypto.h"
#include "foundation/identifiers.h"
#include "foundation/redaction.h"

namespace vossik {

namespace {

using namespace std::chrono_literals;

constexpr qsizetype largestKeptBody = 65'536;
// Applies to answers under a key given by the caller; queryUnder has the exact condition.
constexpr qsizetype largestUnjournaledAnswer = 98'304;
// From here on an answer is read on a worker.
constexpr qsizetype bigBody = 65'536;
constexpr std::chrono::milliseconds longestRequest = 20s;
constexpr std::chrono::milliseconds longestUpload = 60s;

// These stand in the member "code" outside the seal. The outcome inside the seal is the member
// "c", which checkOutcome reads, and the two must not be mixed up.
enum PlainErrorCode {
    invalidKey = 1001,
    rsaKeyError = 1002,
    requestRepeated = 1003,
    notDecrypted = 1004,
    expiredKey = 1005,
    connectionFailed = 2001,
    notAuthenticated = 2002,
    tooManyRequests = 2003,
    deviceLimit = 3001,
    deviceRefused = 3002,
    deviceUnknown = 3003,
    invalidParameters = 4001,
    serviceDisabled = 4002,
    keyConfiguration = 5001,
};

// In clear, where anybody on the way may have written it; 0 for none.
std::int64_t plainCodeOf(const Json& answer) {
    return intOf(member(answer, "code")).value_or(0);
}

// What the service says of this client, it says at each of its addresses. Of keys, key operations tell.
bool isOfClient(std::int64_t code) {
    return refusesKey(code) || code == requestRepeated || code == tooManyRequests || code == deviceLimit;
}

// A code without a prefix of its own, such as expiredKey, leaves the service's message as it is.
QString prefixOf(std::int64_t code) {
    switch (code) {
    case invalidKey:
        return QStringLiteral("密钥无效: ");
    case rsaKeyError:
        return QStringLiteral("RSA key error: ");
    case requestRepeated:
        return QStringLiteral("请求已处理,请勿重复提交: ");
    case notDecrypted:
        return QStringLiteral("解密失败: ");
    case connectionFailed:
        return QStringLiteral("Server connection failed: ");
    case notAuthenticated:
        return QStringLiteral("认证失败: ");
    case tooManyRequests:
        return QStringLiteral("请求过于频繁: ");
    case deviceUnknown:
        return QStringLiteral("Device not found: ");
    case invalidParameters:
        return QStringLiteral("Invalid parameters: ");
    case serviceDisabled:
        return QStringLiteral("Service disabled: ");
    case keyConfiguration:
        return QStringLiteral("Key configuration error: ");
    default:
        return {};
    }
}

// What the service answers when it could not even open the request. Nobody vouches for such an answer.
[[noreturn]] void throwPlainError(std::int64_t code, const Json& answer) {
    const QString message = textOf(member(answer, "message")).value_or(QStringLiteral("Unknown error"));
    // The data goes along with the exception, or none when the answer has no such member.
    if (code == deviceLimit) {
        const Json* data = member(answer, "data");
        throw DeviceLimitReached(message, data ? std::optional(*data) : std::nullopt);
    }
    if (code == deviceRefused)
        throw DeviceRefused(message);
    throw EncryptedHttpException(code, prefixOf(code) + message);
}

void checkStatus(const HttpResponse& response) {
    if (response.status == 200)
        return;
    const bool isSmall = response.body.size() <= largestKeptBody;
    EncryptedHttpException failure(
        response.status, QStringLiteral("HTTP %1").arg(response.status) +
                             (isSmall ? QString() : QStringLiteral(", response body exceeds 64 KiB")));
    // Tells query() that the code is an HTTP status, so that it is not taken for a refused key.
    failure.httpStatus = response.status;
    if (isSmall)
        failure.httpBody = response.text();
    throw failure;
}

void checkOutcome(const Json& answer) {
    // An answer without "c" counts as failed, with code -1.
    const std::int64_t code = intOf(member(answer, "c")).value_or(-1);
    if (code == 0)
        return;
    EncryptedHttpException failure(code, textOf(member(answer, "m")).value_or(QStringLiteral("请求失败")));
    // Keeps a code from inside the seal apart from those in clear: even a 1001 here does not make
    // query() refresh the key.
    failure.isBusinessError = true;
    if (const Json* receipt = member(answer, "operation_receipt"))
        failure.operationReceipt = *receipt;
    throw failure;
}

Json openAnswer(const Json& envelope, const QByteArray& key, std::int64_t now,
                const ProviderSelection::AnswerCheck& check) {
    const QByteArray text = openMessage(envelope, key, now);
    // The check sees the text exactly as it was opened, before parsing, and can stop the answer by
    // throwing. It may run on a worker, as open() sends big answers there.
    if (check)
        check(text);
    std::optional<Json> answer = parseJson(text);
    if (!answer || !answer->is_object())
        throw EnvelopeRefused(QStringLiteral("响应解密验证失败"), EnvelopeRefused::Reason::integrity);
    return *std::move(answer);
}

// As it is told of what may be sent again: that it may have arrived worries nobody.
std::exception_ptr causeOf(const std::exception_ptr& failure) {
    // The failure underneath decides what follows: a lost answer whose cause was a timeout is then
    // treated as a timeout, and other causes allow one more try at the same address.
    if (const auto* unknown = errorAs<HttpOutcomeUnknown>(failure); unknown && unknown->cause)
        return unknown->cause;
    if (errorAs<ApiRealityRequestUncertain>(failure))
        return std::make_exception_ptr(TimeoutError(QStringLiteral("HTTP request timed out")));
    return failure;
}

// An empty object when the body is none.
Json objectIn(const QByteArray& body) {
    std::optional<Json> object = parseJson(body);
    return object && object->is_object() ? *std::move(object) : Json::object();
}

bool isRetryableStatus(int status) {
    return status == 408 || (status >= 500 && status < 600);
}

// Of another status than 200. The service's own refusals come as answers, but for what is too much.
bool isOfGateway(int status) {
    return status != 413 && status != 429;
}

// Whether an older service itself speaks, as far as can be told before the answer is opened: captive portals
// answer too, and gateways that do not reach the service.
bool isOfLegacyService(const Json& body) {
    // A body with a code outside this list and without sealed data does not count: {"code": 2001}
    // alone is treated like a gateway's answer, and the next address is tried when the call may be
    // repeated.
    constexpr std::array ofThisClient = {invalidKey,    rsaKeyError,      requestRepeated,   notDecrypted,
                                         expiredKey,    tooManyRequests,  deviceLimit,       deviceRefused,
                                         deviceUnknown, notAuthenticated, invalidParameters, serviceDisabled};
    return std::ranges::find(ofThisClient, plainCodeOf(body)) != ofThisClient.end() ||
           body.contains(std::string(envelope::data));
}

// Each stands there once, the last one last.
void addRefusal(QStringList& refusedBy, const QString& address) {
    // With A, B in the list, a new refusal by A gives B, A. The order matters, since the next call
    // puts these addresses at its end in the same order.
    refusedBy.removeOne(address);
    refusedBy += address;
}

bool isLegacyPath(const QString& path) {
    return path == QLatin1StringView(apiPath::legacyQuery);
}

// Nothing of the request has left this machine.
bool isUnsent(const std::exception_ptr& failure) {
    // Even a call that must not be repeated may then go to the next address.
    return errorAs<RhttpNetworkException>(failure) || errorAs<TlsError>(failure);
}

QString versionOf(const QString& path) {
    return isLegacyPath(path) ? QStringLiteral("v2") : QStringLiteral("v3");
}

// Runs before anything is sent. The legacy path passes only in legacy mode, while the sealed paths
// pass in both modes.
void checkPath(const QString& path, bool isLegacy) {
    if (isLegacyPath(path)) {
        if (isLegacy)
            return;
        throw StateError(QStringLiteral("legacy query disabled in required V3 mode"));
    }
    if (std::ranges::find(apiPath::sealedQueries, key(path)) == apiPath::sealedQueries.end())
        throw ArgumentError(QStringLiteral("unsupported query route"));
}

QString actionOf(const Json& request) {
    return textOf(member(request, "a")).value_or(QString());
}

// Decides three things at once: the longer time limit, sealing on a worker and freeing the request
// on a worker. An action that is not in the catalogue is not long.
bool isLong(const Json& request) {
    const ActionDescriptor* action = actionDescriptor(key(actionOf(request)));
    // Pictures travel in the messages of older services; for lists of rules the service first asks the
    // source.
    return action && (action->isLong() || action->action.ends_with("_image") ||
                      action->action == "user.preview_rule_subscription" ||
                      action->action == "user.add_rule_subscription" ||
                      action->action == "user.refresh_rule_subscriptions");
}

// Before the service answers, where it shall tell as soon as there is news.
std::chrono::milliseconds waitAtService(const Json& request) {
    // Comes on top of the time limit, or a request that the service holds back on purpose would
    // time out: with 20 s and a wait_ms of 25000 the limit is 45 s. It is zero when there are no
    // parameters.
    const Json* parameters = member(request, "p");
    return std::chrono::milliseconds(
        intOf(parameters ? member(*parameters, "wait_ms") : nullptr).value_or(0));
}

} // namespace

EncryptedHttpClient::EncryptedHttpClient(Services services)
    : m_services(std::move(services)) {}

Json EncryptedHttpClient::requestFor(const QString& action, Json parameters) {
    Json request = Json::object();
    request.get_ref<Json::object_t&>().reserve(16); // or a member that is added later would copy all others
    request["v"] = 2;
    request["a"] = action;
    request["p"] = std::move(parameters);
    return request;
}

Json EncryptedHttpClient::dataOf(const Json& answer) {
    const Json* data = member(answer, "d");
    // Null, {} and [] all count as no data. Anything else that is no object, such as a string or a
    // number, throws.
    if (!data || data->empty())
        return Json::object();
    if (!data->is_object())
        throw FormatError(QStringLiteral("The answer to a change has no data."));
    return *data;
}

// For callers that bring their own key. As the key is fixed, a refusal of it goes straight to the
// caller, with no refresh and no second try.
Task<Json> EncryptedHttpClient::query(QString path, Json request, KeyServer::Headers headers,
                                      IdentityKey key) {
    return query(Call{.path = std::move(path),
                      .request = std::move(request),
                      .scope = RequestScope(m_services.session, m_services.airport),
                      .headers = HttpHeaders(headers.begin(), headers.end()),
                      .key = std::move(key),
                      .isKeyFixed = true});
}

Task<Json> EncryptedHttpClient::query(Call call) {
    checkPath(call.path, m_services.isLegacy);
    call.scope.ensureCurrent();
    // One id serves all attempts of this query, whatever address or key they use. It travels
    // inside the request and is also set on the exception, so a failure can be matched with what
    // was sent.
    const QString traceId = makeIdentifier(actionOf(call.request), m_services.random, 48);
    call.request["trace_id"] = traceId;
    // Fetched before the call is moved away in the next statement. All attempts report to this
    // same object.
    const std::shared_ptr<AddressReports> reports = m_services.reports(call.scope);
    // The coroutines below and the sealing closures share the query, and whoever lets go last runs
    // this deleter. A long request can be a large tree, so it is freed on a worker and does not
    // hold up the caller's thread.
    const SharedCall shared(new Query{std::move(call), reports}, [](Query* done) {
        if (isLong(done->request))
            releaseOnWorker(std::move(done->request));
        delete done;
    });
    try {
        const IdentityKey key = shared->key ? *shared->key : co_await m_services.keys.getMasterKey();
        std::exception_ptr refusal;
        try {
            co_return co_await queryUnder(shared, key);
        } catch (const EncryptedHttpException& failure) {
            // All three conditions count: the code must have come in clear, neither from inside
            // the seal nor as an HTTP status.
            const bool isKeyRefused =
                !failure.isBusinessError && !failure.httpStatus && refusesKey(failure.code());
            if (!isKeyRefused || shared->isKeyFixed)
                throw;
            // Kept for later, because C++ allows no co_await inside a catch block and the refresh
            // has to wait.
            refusal = std::current_exception();
        }
        // Without a new key a second try would be pointless, so the caller gets the first refusal.
        if (!co_await m_services.keys.refreshKey(key.id))
            std::rethrow_exception(refusal);
        shared->scope.ensureCurrent();
        m_refusals.clear(); // they were of the former key
        // This is the only repetition. If the new key is refused as well, that refusal leaves
        // through the outer handler.
        co_return co_await queryUnder(shared, co_await m_services.keys.getMasterKey());
    } catch (Error& failure) {
        // Caught by reference and thrown on with a bare throw, so the exception keeps its own type
        // and gains the id.
        failure.setTraceId(traceId);
        throw;
    }
}

// One pass under one key. The order of the checks is part of the result: a cheap check that needs
// no key comes before opening, and addresses are reported as accepted only at the very end.
Task<Json> EncryptedHttpClient::queryUnder(SharedCall call, IdentityKey key) {
    call->scope.ensureCurrent();
    const HttpHeaders headers = co_await headersOf(call, key.id);
    Answer answer = co_await postJsonWithMiddlewareFailover(call, key, headers);
    call->scope.ensureCurrent();
    noteEntryPoolVersion(answer.response);
    const qsizetype size = answer.response.body.size();
    const ActionDescriptor* action = actionDescriptor(vossik::key(actionOf(call->request)));
    // Refused before any work is spent on opening it. An action whose own maxResponseBytes is
    // 98,304 or more is exempt, and so is a request with a member "o".
    if (call->key && !member(call->request, "o") && size > largestUnjournaledAnswer &&
        (!action || action->maxResponseBytes < largestUnjournaledAnswer))
        throw EnvelopeRefused(QStringLiteral("identity response exceeds size limit"),
                              EnvelopeRefused::Reason::integrity);
    log(QStringLiteral("%1 query -> %2, status=%3")
            .arg(versionOf(call->path), answer.baseUrl + call->path)
            .arg(answer.response.status));
    // The addresses that refused before, with the one that answered now behind them. Stored under
    // the action, this makes the next call begin elsewhere.
    QStringList refusedBy = answer.refusedBy;
    addRefusal(refusedBy, answer.baseUrl);
    if (isLegacyPath(call->path) && !call->isRepeatable) // until it turns out to be the service
        m_refusals[actionOf(call->request)] = refusedBy;
    // Comes before the code in clear, so an error page with status 500 is reported as such even if
    // its body has a "code".
    checkStatus(answer.response);
    // A missing code reads as 0 and goes on to be opened.
    if (const std::int64_t code = plainCodeOf(answer.body); code != 0) {
        if (!call->isRepeatable)
            m_refusals[actionOf(call->request)] = refusedBy;
        // Nobody vouches for it, and another address may know better.
        if (!m_services.isLegacy && !isOfClient(code))
            call->reports->failed(answer.baseUrl);
        if (code == requestRepeated)
            log(QStringLiteral(
                    "1003 replay rejected (server-side dedupe). If this fires after our retry rewrite, "
                    "retry path is reusing the same encrypted body — investigate "
                    "_postJsonWithMiddlewareFailover. message=") +
                textOf(member(answer.body, "message")).value_or(QString()));
        throwPlainError(code, answer.body);
    }
    Json opened;
    try {
        // The body is moved away here, and only the parts of the answer outside it are used
        // afterwards.
        opened = co_await open(std::move(answer.body), key.bytes, call->check, size > bigBody);
    } catch (const EnvelopeRefused& refusal) {
        if (m_services.isLegacy)
            m_refusals[actionOf(call->request)] = refusedBy;
        if (refusal.isIntegrityFailure)
            call->reports->failed(answer.baseUrl);
        // The refused key explains more than a seal that does not open. If A says 1001 and B's
        // answer cannot be opened, 1001 is thrown, and query() can then refresh the key.
        if (answer.keyRefusal.is_object())
            throwPlainError(plainCodeOf(answer.keyRefusal), answer.keyRefusal);
        throw;
    }
    // Only now, with the seal opened, is it certain that the service has spoken, so the remembered
    // refusals no longer count.
    m_refusals.erase(actionOf(call->request));
    call->scope.ensureCurrent();
    // These refused in clear what another address then answered properly, so the fault was theirs
    // and not the client's.
    for (const QString& address : answer.refusedBy)
        if (address != answer.baseUrl)
            call->reports->failed(address);
    // Throws on a refusal inside the seal, so accepted() hears only of successful outcomes.
    checkOutcome(opened);
    call->reports->accepted(answer.baseUrl, call->request);
    co_return opened;
}

Task<HttpHeaders> EncryptedHttpClient::headersOf(SharedCall call, QString keyId) {
    HttpHeaders headers = {{QStringLiteral("X-Device-ID"), co_await m_services.deviceId()},
                           {QStringLiteral("X-Key-ID"), keyId},
                           {QStringLiteral("X-Airport-ID"), call->scope.airportId()}};
    // Only these two paths get the capability headers. The call's own headers come last on all
    // paths.
    if (call->path == QLatin1StringView(apiPath::query) ||
        call->path == QLatin1StringView(apiPath::preAuthQuery))
        headers += m_services.capabilityHeaders();
    co_return headers + call->headers;
}

// Tries the candidates one after the other and returns the first proper answer. A call that must
// not be repeated stops at the first answer of any kind, since the service may already have acted
// on it, and goes on only if the request was never sent. A repeatable call also passes over
// gateway errors and refusals, and remembers the refusal that matters most in case nobody does
// better.
Task<EncryptedHttpClient::Answer>
EncryptedHttpClient::postJsonWithMiddlewareFailover(SharedCall call, IdentityKey key, HttpHeaders headers) {
    QStringList baseUrls = m_services.candidateBaseUrls();
    if (baseUrls.isEmpty())
        throw EncryptedHttpException(0, QStringLiteral("No middleware available"));
    // Takes the entry out of the map. Unless queryUnder stores it again, it is forgotten, so a
    // refusal does not put an address last for ever.
    const auto remembered = m_refusals.extract(actionOf(call->request));
    QStringList refusedBy = remembered ? remembered.mapped() : QStringList();
    // Those who refused last time go to the end in the same order: A, B, C with A refused becomes
    // B, C, A. Addresses that are no longer candidates are not added again.
    for (const QString& address : refusedBy)
        if (baseUrls.removeOne(address))
            baseUrls += address;
    std::optional<Answer> refusal; // that counts when nobody takes the request
    FailoverSummary summary{.candidates = static_cast<int>(baseUrls.size())};
    bool hasRepeated = false;
    // The list can grow inside the loop, so its size is read anew each time and an index is used
    // in place of an iterator.
    for (qsizetype i = 0; i < baseUrls.size(); ++i) {
        // A copy, as appending to the list further down could leave a reference dangling.
        const QString baseUrl = baseUrls[i];
        const bool hasNext = i + 1 < baseUrls.size();
        const QString url = baseUrl + call->path;
        try {
            Answer answer = co_await postTo(baseUrl, call, key, headers);
            const int status = answer.response.status;
            // On the sealed paths a 200 needs a JSON object with members, and of the other
            // statuses only 413 and 429 count, unless the call expects one. So 502 and 404 lead to
            // the next address, while 413 goes back to the caller.
            const bool isProper =
                isLegacyPath(call->path)
                    ? !isRetryableStatus(status) && isOfLegacyService(answer.body)
                    : (call->isExpected && call->isExpected(status, answer.response.body)) ||
                          (status == 200 ? !answer.body.empty() : !isOfGateway(status));
            // Older services have several gateways, and one alone may be out of order.
            const bool isRefusal =
                m_services.isLegacy && isProper && status == 200 && plainCodeOf(answer.body) != 0;
            // A refusal is reported as neither failed nor answered here. queryUnder settles that
            // once it knows whether another address did better.
            if (!isProper)
                call->reports->failed(baseUrl);
            else if (!isRefusal)
                call->reports->answered(baseUrl);
            answer.refusedBy = refusedBy;
            // Lets queryUnder fall back on the key refusal if this answer cannot be opened.
            if (refusal && refusesKey(plainCodeOf(refusal->body)))
                answer.keyRefusal = refusal->body;
            if ((isProper && !isRefusal) || !call->isRepeatable)
                co_return answer;
            if (isRefusal) {
                addRefusal(refusedBy, baseUrl);
                // The first refusal stands, except that one of the key replaces one of another
                // kind, because only that one can be helped by a new key.
                if (!refusal ||
                    (refusesKey(plainCodeOf(answer.body)) && !refusesKey(plainCodeOf(refusal->body))))
                    refusal = answer;
            }
            // At the end a refusal outweighs an answer that is not proper: if A refuses with 2003
            // and B gives 502, A's refusal is returned.
            if (!hasNext)
                co_return refusal.value_or(std::move(answer));
            log((isRefusal ? QStringLiteral("Refusal %1 from %2, trying next candidate")
                                 .arg(plainCodeOf(answer.body))
                 : status == 200
                     ? QStringLiteral("200 with non-JSON body from %1 (captive portal / error page?), "
                                      "trying next candidate")
                     : QStringLiteral("Retryable middleware status %1 from %2, trying next candidate")
                           .arg(status))
                    .arg(redactSensitiveText(url)));
        } catch (const Error&) {
            // For a call that must not be repeated the failure stays as it is, so the caller still
            // learns that the request may have arrived.
            const std::exception_ptr error =
                call->isRepeatable ? causeOf(std::current_exception()) : std::current_exception();
            // Whoever answers in no proper HTTP is not the service.
            const bool isOfNetwork = isNetworkFailure(std::current_exception()) || isNetworkFailure(error);
            bool mayGoOn = hasNext && (call->isRepeatable || isUnsent(error));
            // causeOf has found another failure underneath, and it was no timeout: the connection
            // broke while the answer was awaited.
            const bool isAnswerLost = error != std::current_exception() && !errorAs<TimeoutError>(error);
            // Whoever was about to answer is worth another try when all others are dead.
            if (isAnswerLost && !std::exchange(hasRepeated, true)) {
                // Goes behind the remaining candidates, and once in the whole loop, so a server
                // that keeps breaking off cannot make it endless.
                baseUrls += baseUrl;
                mayGoOn = true;
            }
            if (isOfNetwork)
                call->reports->failed(baseUrl);
            // Adds one for a network failure and nothing otherwise. DNS failures are a part of
            // these.
            summary.failedAttempts += isOfNetwork;
            summary.dnsFailures += isOfNetwork && isDnsFailure(error);
            // Failures from elsewhere, such as a scope that is no longer current, end the loop at
            // once, as another address would not help. A refusal received earlier is preferred to
            // the failure.
            if (!isOfNetwork || !mayGoOn) {
                summary.recordedAt = m_services.clock.now();
                m_lastFailover = summary;
                if (refusal)
                    co_return *std::move(refusal);
                std::rethrow_exception(error);
            }
            log(QStringLiteral("Retryable middleware transport error from %1: %2. Trying next candidate")
                    .arg(redactSensitiveText(url), redactSensitiveText(error)));
        }
    }
    // The loop returns or throws at its last candidate, so this line only keeps the coroutine from
    // running off its end.
    throw EncryptedHttpException(0, QStringLiteral("All middleware attempts failed"));
}

Task<EncryptedHttpClient::Answer> EncryptedHttpClient::postTo(QString baseUrl, SharedCall call,
                                                              IdentityKey key, HttpHeaders headers) {
    const QString url = baseUrl + call->path;
    // One deadline covers both ways of sending. If the first takes 15 of 20 s, the second has 5 s
    // left, plus the wait at the service.
    const RequestDeadline deadline(m_services.clock, isLong(call->request) ? longestUpload : longestRequest);
    const std::chrono::milliseconds wait = waitAtService(call->request);
    std::optional<HttpResponse> sent;
    try {
        sent = co_await sealAndSend(QUrl(url), call, key, headers, deadline.leftForTimer() + wait, false);
    } catch (const ApiRealityRequestUncertain&) {
        // A request that may have arrived is sent the other way only if it may be repeated and
        // time is left. The empty result carries this out of the handler, where co_await is not
        // allowed.
        if (!call->isRepeatable || deadline.hasPassed())
            throw;
    }
    // The core's way has failed.
    if (!sent)
        sent = co_await sealAndSend(QUrl(url), call, key, headers, deadline.leftForTimer() + wait, true);
    HttpResponse response = *std::move(sent);
    log(QStringLiteral("%1 query %2 -> %3, status=%4")
            .arg(versionOf(call->path), actionOf(call->request), redactSensitiveText(url))
            .arg(response.status));
    // A body that is no JSON object becomes {}, which the failover then recognises by its
    // emptiness. Above 64 KiB the parsing moves to a worker.
    Json body = response.body.size() > bigBody
                    ? co_await onWorker([body = response.body] { return objectIn(body); })
                    : objectIn(response.body);
    co_return Answer{std::move(baseUrl), std::move(response), std::move(body)};
}

// Sealed anew each time: the service refuses an envelope that it has seen.
Task<HttpResponse> EncryptedHttpClient::sealAndSend(QUrl url, SharedCall call, IdentityKey key,
                                                    HttpHeaders headers, std::chrono::milliseconds limit,
                                                    bool isDirect) {
    call->scope.ensureCurrent();
    // Everything is captured by value, as the closure may run on a worker. Nonce and time are
    // drawn here for each envelope: with GCM, a nonce used twice under one key would give away the
    // protection of both messages.
    const auto seal = [call, url, headers, key = key.bytes, nonce = m_services.random.bytes(gcmNonceSize),
                       now = unixSeconds(m_services.clock.now())] {
        return HttpRequest::postJson(url, sealMessage(call->request, key, nonce, now), headers);
    };
    HttpRequest request = isLong(call->request) ? co_await onWorker(seal) : seal();
    request.timeLimit = limit;
    request.isDirect = isDirect;
    request.isMadeAnew = call->isRepeatable;
    // A gateway out of order must not send to a stranger what is meant for the airport.
    request.followsRedirects = !m_services.isLegacy;
    HttpResponse response = co_await m_services.http.send(std::move(request));
    // The scope may have changed while the request was under way, and then the answer must not
    // reach the caller.
    call->scope.ensureCurrent();
    co_return response;
}

Task<Json> EncryptedHttpClient::open(Json envelope, QByteArray key, ProviderSelection::AnswerCheck check,
                                     bool isBig) {
    // Read before the work is handed over, so the worker does not touch the clock and waiting for
    // it does not make the envelope look older.
    const std::int64_t now = unixSeconds(m_services.clock.now());
    try {
        if (!isBig)
            co_return openAnswer(envelope, key, now, check);
        co_return co_await onWorker([envelope = std::move(envelope), key, now, check] {
            return openAnswer(envelope, key, now, check);
        });
    } catch (const EnvelopeRefused& refusal) {
        // Logged here and not in openAnswer, which may be running on a worker.
        if (!refusal.logLine.isEmpty())
            log(refusal.logLine);
        throw;
    }
}

// Called before the status is checked, so answers that fail afterwards can also announce a
// version. Empty values and those above 128 characters are ignored.
void EncryptedHttpClient::noteEntryPoolVersion(const HttpResponse& response) {
    const std::optional<QString> version = response.header(QStringLiteral("x-tolv-entry-pool-version"));
    if (version && !version->isEmpty() && version->size() <= 128)
        m_entryPoolVersions.emit(*version);
}

// The summary is written when a failure ends the failover, and a later success does not clear it.
// Its age alone decides: after 60 s nothing is returned.
std::optional<FailoverSummary> EncryptedHttpClient::lastFailoverSummary() const {
    return m_lastFailover && m_services.clock.now() - m_lastFailover->recordedAt < 60s ? m_lastFailover
                                                                                       : std::nullopt;
}

bool refusesKey(std::int64_t code) {
    return code == invalidKey || code == expiredKey;
}

bool isUsedUp(std::int64_t code) {
    return code == 4090 || code == 4100;
}

bool isNetworkFailure(const std::exception_ptr& failure) {
    // Throwing it again lets the handlers sort it by type, derived types included. The pointer
    // must not be null, since rethrowing a null one is undefined.
    try {
        std::rethrow_exception(failure);
    } catch (const RhttpNetworkException&) {
        return true;
    } catch (const TlsError&) {
        return true;
    } catch (const TimeoutError&) {
        return true;
    } catch (const HttpOutcomeUnknown&) {
        return true;
    } catch (...) {
        return false;
    }
}

bool isDnsFailure(const std::exception_ptr& failure) {
    // The type does not tell a failed lookup from other network failures, so the text has to. The
    // word boundary keeps "errno = 7" apart from "errno = 70". Being static, the expression is
    // built once.
    static const QRegularExpression lookup(
        QStringLiteral("failed host lookup|no address associated with hostname|errno ?= ?7\\b"),
        QRegularExpression::CaseInsensitiveOption);
    return errorText(failure).contains(lookup);
}

} // namespace vossik

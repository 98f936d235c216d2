/*
 * Sends the support chat's pictures to the service and fetches them, each request carrying a proof
 * made with the identity key. Both ways begin with buildScope(), which fixes the account, device,
 * key and origin, and go through exchange(), which adds the common headers and checks the status.
 * An upload also gets a stored mutation first, so that a repeat keeps its operation id, and its
 * answer is opened with the same key. After waiting, ensureCurrent() stops whatever belongs to a
 * scope that has passed.
 */
#include "support/support_pictures.h"

#include "api/message_envelope.h"
#include "api/request_proof.h"
#include "base/async/worker.h"
#include "foundation/crypto.h"
#include "foundation/product_settings.h"

namespace vossik {

using namespace std::chrono_literals;

namespace {

constexpr qsizetype largestAnswer = 65'536; // to an upload
constexpr ActionDescriptor uploadAction = *actionDescriptor("cs.send_image");

// Accepts a bare https origin, with or without a port. A path of "/" passes, "/x" does not,
// because exchange() sets the path itself.
bool isOrigin(const QUrl& url) {
    return url.isValid() && url.scheme() == u"https" && !url.host().isEmpty() && url.userInfo().isEmpty() &&
           !url.hasQuery() && !url.hasFragment() && (url.path().isEmpty() || url.path() == u"/");
}

} // namespace

Task<SupportPictures::CsImageScope> SupportPictures::buildScope() {
    // Taken before the awaits below, so that isCurrent() notices a change that happens while the
    // device id and authority are being fetched.
    const RequestScope request(m_services.session, m_services.airport);
    CsImageScope scope{request, m_services.airport.serviceOrigin().value_or(QString()),
                       co_await m_services.deviceId(), co_await m_services.authority()};
    const auto& [key, token, owner] = scope.authority;
    const bool isWhole = !scope.origin.isEmpty() && !scope.deviceId.isEmpty() && !key.id.isEmpty() &&
                         !key.bytes.isEmpty() && !token.isEmpty() && !owner.isEmpty();
    if (!isWhole || !request.isCurrent())
        throw StateError(QStringLiteral("V3 客服图片作用域不可用"));
    if (!isOrigin(QUrl(scope.origin, QUrl::StrictMode)))
        throw StateError(QStringLiteral("V3 客服图片来源不受信任"));
    co_return scope;
}

// The origin is compared as well as the request scope, since the airport may have been given
// another one in the meantime.
void SupportPictures::ensureCurrent(const CsImageScope& scope) const {
    scope.request.ensureCurrent();
    if (m_services.airport.serviceOrigin() != scope.origin)
        throw RequestScopeChanged();
}

Task<HttpResponse> SupportPictures::exchange(HttpRequest request, CsImageScope scope, QString conversation,
                                             QString proof) {
    request.url = QUrl(scope.origin);
    request.url.setPath(QString::fromLatin1(apiPath::customerServiceImage));
    // The common headers come first, followed by those that the caller put into the request.
    request.headers = HttpHeaders{{QStringLiteral("authorization"),
                                   QStringLiteral("Bearer ") + scope.authority.sessionToken},
                                  {QStringLiteral("X-Airport-ID"), scope.request.airportId()},
                                  {QStringLiteral("X-Device-ID"), scope.deviceId},
                                  {QStringLiteral("X-Key-ID"), scope.authority.key.id},
                                  {QStringLiteral("X-CS-Session-UUID"), conversation},
                                  {QStringLiteral("X-CS-Image-Proof"), proof}} +
                      request.headers;
    request.timeLimit = 20s;
    // A redirect ends as a failure: a 302 lies outside 200 to 299 and is thrown below.
    request.followsRedirects = false;
    HttpResponse response;
    try {
        response = co_await m_services.http.send(std::move(request));
    } catch (const HttpAnswerTooLarge&) {
        // An answer over the caller's limit is reported like a server error.
        throw EncryptedHttpException(500, QStringLiteral("客服图片响应超出限制"));
    }
    if (response.status < 200 || response.status > 299)
        throw EncryptedHttpException(response.status, QStringLiteral("客服图片请求失败"));
    // An answer that arrives after a change of account is not handed on.
    ensureCurrent(scope);
    co_return response;
}

Task<Json> SupportPictures::uploadImage(QByteArray picture, QString conversation, QString occasion) {
    if (picture.isEmpty() || picture.size() > largest)
        throw ArgumentError(QStringLiteral("客服图片大小超出限制"));
    const CsImageScope scope = co_await buildScope();
    // Hashing up to the size limit takes time, so it runs on a worker. The digest goes into both
    // the mutation and the proof and so ties them to these bytes.
    const QString digest = co_await onWorker([picture] { return CryptoService::sha256Text(picture); });
    const Json parameters = {
        {"session_uuid", conversation}, {"sha256", digest}, {"size_bytes", picture.size()}};
    // The same occasion leads to the same operation id and creation time, which is how a repeat
    // stays one operation.
    const PersistedMutation grant = co_await m_services.mutations.persistOrReuseMutation(
        uploadAction, parameters, scope.request, scope.deviceId, scope.authority, occasion);
    ensureCurrent(scope);

    // Under the key and session of now: the service may have forgotten those of the first attempt.
    const auto& [key, token, owner] = scope.authority;
    // The proof and the header must carry the same text, so it is made once.
    const QString createdAt = QString::number(grant.createdAt);
    const QString proof = requestProof(product::imageUploadDomain,
                                       {scope.request.airportId(), scope.deviceId, key.id, token,
                                        grant.operationId, createdAt, conversation, digest},
                                       key.bytes);
    HttpRequest request{
        .method = QStringLiteral("POST"),
        .headers = {{QStringLiteral("X-Client-Operation-Receipt"), QStringLiteral("completed-v1")},
                    {QStringLiteral("Idempotency-Key"), grant.operationId},
                    {QStringLiteral("X-Client-Operation-Created-At"), createdAt}},
        .body = picture,
        .largestAnswer = largestAnswer};
    markBinaryContent(request);
    const HttpResponse response = co_await exchange(std::move(request), scope, conversation, proof);
    const Json answer = openAnswer(response.body, key.bytes);

    // An answer without a code counts as refused, with -1.
    const std::int64_t code = asInt(member(answer, "c")).value_or(-1);
    // Built before the outcome is known because settles() is asked on it; with code 0 it is
    // neither asked nor thrown.
    EncryptedHttpException refusal(code,
                                   textOf(member(answer, "m")).value_or(QStringLiteral("客服图片上传失败")));
    refusal.isBusinessError = true;
    if (const Json* receipt = member(answer, "operation_receipt"))
        refusal.operationReceipt = *receipt;
    // The stored mutation goes once the operation has succeeded or the refusal settles it. Other
    // refusals leave it in place, as do failures thrown earlier, so the next try with this
    // occasion can reuse it.
    if (code == 0 || refusal.settles(grant.operationId, grant.createdAt))
        co_await m_services.mutations.clearResolvedMutation(grant);
    if (code != 0)
        throw refusal;
    const Json* data = member(answer, "d");
    // A success without data gives an empty object, not an error.
    co_return data ? *data : Json::object();
}

Json SupportPictures::openAnswer(const QByteArray& body, const QByteArray& key) const {
    const std::optional<Json> envelope = parseJson(body);
    if (!envelope || !envelope->is_object())
        throw FormatError(QStringLiteral("客服图片响应格式无效"));
    const Json* timestamp = member(*envelope, envelope::timestamp);
    // The fields are checked before decrypting, so that a malformed answer is told apart from one
    // that does not open.
    const bool hasTexts = textOf(member(*envelope, envelope::data)) &&
                          textOf(member(*envelope, envelope::nonce)) &&
                          textOf(member(*envelope, envelope::tag));
    if (!hasTexts || !timestamp || !timestamp->is_number())
        throw FormatError(QStringLiteral("客服图片加密响应字段无效"));
    try {
        // The current time goes in because the envelope is also judged by its timestamp. Only a
        // clock failure gets its own message; other refusals, and content that is no JSON object,
        // reach the last throw.
        std::optional<Json> answer =
            parseJson(openMessage(*envelope, key, unixSeconds(m_services.clock.now())));
        if (answer && answer->is_object())
            return *std::move(answer);
    } catch (const EnvelopeRefused& refusal) {
        if (refusal.isClockFailure)
            throw FormatError(QStringLiteral("客服图片响应已过期"));
    }
    throw FormatError(QStringLiteral("客服图片响应解密失败"));
}

Task<QByteArray> SupportPictures::downloadImage(QString conversation, std::int64_t number) {
    // Zero marks a message that the service does not have, so there is nothing to ask for.
    if (number <= 0)
        co_return QByteArray();
    const CsImageScope scope = co_await buildScope();
    const IdentityKey& key = scope.authority.key;
    // Differs from the upload's proof in its domain, and names the message number where the upload
    // has operation and digest.
    const QString proof = requestProof(product::imageDownloadDomain,
                                       {scope.request.airportId(), scope.deviceId, key.id,
                                        scope.authority.sessionToken, conversation, QString::number(number)},
                                       key.bytes);
    HttpResponse response =
        co_await exchange({.method = QStringLiteral("GET"),
                           .headers = {{QStringLiteral("X-CS-Seq"), QString::number(number)}},
                           .largestAnswer = largest},
                          scope, conversation, proof);
    // Unlike the answer to an upload, the body is the picture itself and is not passed through
    // openAnswer().
    co_return std::move(response.body);
}

} // namespace vossik

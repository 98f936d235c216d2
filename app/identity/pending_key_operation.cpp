#include "identity/pending_key_operation.h"

#include "base/async/worker.h"
#include "base/error.h"
#include "base/text.h"
#include "foundation/identifiers.h"
#include "foundation/product_settings.h"
#include "identity/identifier_rule.h"

namespace vossik {

namespace {

QString kindText(ClientIdentityOperationKind kind) {
    return kind == ClientIdentityOperationKind::registerKey ? QStringLiteral("register")
                                                            : QStringLiteral("refresh");
}

QString fingerprintOf(const Json& body) {
    return CryptoService::sha256Text(canonicalJsonBytes(body));
}

Json bodyOf(const KeyOperationRequest& request, const QString& publicKey) {
    Json body = {{"device_id", request.scope.deviceId}, {"public_key", publicKey}};
    if (request.kind == ClientIdentityOperationKind::refreshKey) {
        body["current_key_id"] = request.currentKey;
        return body;
    }
    body["client_version"] = product::version.toString();
    body["platform"] = "windows";
    if (request.qrToken)
        body["qr_token"] = *request.qrToken;
    if (request.refreshCredential)
        body["refresh_credential"] = *request.refreshCredential;
    return body;
}

void requireIdentifiers(const KeyOperationRequest& request) {
    requireIdentifier(request.scope.airportId, maximumAirportId, "airportId");
    requireIdentifier(request.scope.deviceId, maximumDeviceId, "deviceId");
    if (request.kind == ClientIdentityOperationKind::refreshKey || !request.currentKey.isEmpty())
        requireIdentifier(request.currentKey, maximumKeyId, "currentKey");
}

void readKeyPair(const Json& entry, PendingKeyOperation& operation) {
    const auto text = [&entry](const char* name) { return textOf(member(entry, name)).value_or(QString()); };
    operation.publicKey = text("replacement_public_key");
    const std::optional<RsaPublicKey> publicKey = parseRsaPublicKeySpki(operation.publicKey);
    if (!publicKey)
        throw FormatError(QStringLiteral("invalid pending RSA public key"));
    // Older releases may have put a byte 2 before the numbers, and a tag behind them.
    const QByteArray blob = decodeBase64(text("private_key").toUtf8()).value_or(QByteArray());
    operation.privateKey = decodeRsaPrivateKeyFields(blob, blob.startsWith('\2') ? 1 : 0);
    if (operation.privateKey.modulus != publicKey->modulus)
        throw FormatError(QStringLiteral("pending RSA key pair mismatch"));
}

void readRequest(const Json& entry, KeyOperationRequest& request) {
    const auto text = [&entry](const char* name) { return textOf(member(entry, name)).value_or(QString()); };
    request.scope = {text("airport_id"), text("device_id")};
    request.accountOwner = text("account_owner");
    request.sessionGeneration =
        static_cast<std::uint64_t>(intOf(member(entry, "account_generation")).value_or(0));
    request.currentKey = text("current_key");
    request.kind = text("kind") == kindText(ClientIdentityOperationKind::refreshKey)
                       ? ClientIdentityOperationKind::refreshKey
                       : ClientIdentityOperationKind::registerKey;
    bool isValid = text("kind") == kindText(request.kind);
    try {
        requireIdentifiers(request);
    } catch (const ArgumentError&) {
        isValid = false;
    }
    if (!isValid)
        throw FormatError(QStringLiteral("invalid pending client identity operation"));
}

} // namespace

Task<PendingKeyOperation> PendingKeyOperation::make(KeyOperationRequest request, Clock& clock,
                                                    RandomSource& random) {
    requireIdentifiers(request);
    const RsaKeyPair pair = co_await onWorker([] { return generateRsaKeyPair(); });
    PendingKeyOperation operation;
    operation.publicKey = encodeRsaPublicKeySpki(pair.publicKey);
    operation.privateKey = pair.privateKey;
    operation.id = randomUuid(random);
    operation.createdAt = unixSeconds(clock.now());
    if (operation.createdAt < 1)
        throw StateError(QStringLiteral("invalid operation creation time"));
    operation.body = bodyOf(request, operation.publicKey);
    operation.request = std::move(request);
    co_return operation;
}

PendingKeyOperation PendingKeyOperation::fromJson(const Json& entry) {
    PendingKeyOperation operation;
    readRequest(entry, operation.request);
    operation.id = textOf(member(entry, "operation_id")).value_or(QString());
    operation.createdAt = intOf(member(entry, "operation_created_at")).value_or(0);
    if (!isOperationId(operation.id) || operation.createdAt < 1)
        throw FormatError(QStringLiteral("invalid pending client identity operation"));
    readKeyPair(entry, operation);

    const Json* body = member(entry, "immutable_request_body");
    if (!body || !body->is_object() || body->contains("timestamp") || body->contains("signature") ||
        textOf(member(*body, "public_key")) != operation.publicKey ||
        textOf(member(entry, "request_fingerprint")) != fingerprintOf(*body))
        throw FormatError(QStringLiteral("invalid persisted identity request"));
    operation.body = *body;
    return operation;
}

Json PendingKeyOperation::toJson() const {
    return {{"airport_id", request.scope.airportId},
            {"device_id", request.scope.deviceId},
            {"account_generation", request.sessionGeneration},
            {"account_owner", request.accountOwner},
            {"kind", kindText(request.kind)},
            {"logical_request_id", QStringLiteral("key-") + kindText(request.kind)},
            {"request_fingerprint", fingerprintOf(body)},
            {"operation_id", id},
            {"operation_created_at", createdAt},
            {"current_key", request.currentKey},
            {"replacement_public_key", publicKey},
            {"private_key", QString::fromLatin1(encodeRsaPrivateKeyFields(privateKey).toBase64())},
            {"immutable_request_body", body}};
}

} // namespace vossik

#include "identity/key_operations.h"

#include "base/text.h"
#include "foundation/product_settings.h"

#include <algorithm>
#include <array>

namespace vossik {

namespace {

constexpr std::int64_t timeRefused = 1003;

QString rejectionText(std::optional<std::int64_t> code) {
    return QStringLiteral("V3 key operation rejected (code=%1)")
        .arg(code ? QString::number(*code) : QStringLiteral("invalid"));
}

// After these the same operation can never succeed.
bool isFinal(std::optional<std::int64_t> code, ClientIdentityOperationKind kind) {
    constexpr std::array<std::int64_t, 7> codes = {4001, 4003, 4007, 4090, 4100, 4101, 4102};
    // The service has forgotten the key that proves a refresh, or no longer takes it.
    constexpr std::array<std::int64_t, 3> codesOfProof = {1001, 1005, 2002};
    return code && (std::ranges::find(codes, *code) != codes.end() ||
                    (kind == ClientIdentityOperationKind::refreshKey &&
                     std::ranges::find(codesOfProof, *code) != codesOfProof.end()));
}

// No service remembers operations for ever. One from a clock that was wrong may lie in the future.
bool isOutdated(const PendingKeyOperation& operation, std::int64_t now) {
    constexpr std::int64_t day = 24 * 60 * 60;
    return std::abs(now - operation.createdAt) > day;
}

bool isSame(const KeyOperationRequest& a, const KeyOperationRequest& b) {
    return a.kind == b.kind && a.scope == b.scope && a.accountOwner == b.accountOwner &&
           (a.kind == ClientIdentityOperationKind::registerKey || a.currentKey == b.currentKey);
}

} // namespace

KeyOperationRejected::KeyOperationRejected(std::optional<std::int64_t> code, bool isFinal)
    : StateError(rejectionText(code))
    , m_code(code)
    , m_isFinal(isFinal) {}

KeyOperationOutOfTime::KeyOperationOutOfTime()
    : StateError(QStringLiteral("invalid key response")) {}

KeyOperations::KeyOperations(IdentityStorage& storage, KeyServer& server, Clock& clock, RandomSource& random,
                             LogLine log)
    : m_storage(storage)
    , m_server(server)
    , m_clock(clock)
    , m_random(random)
    , m_crypto(random, std::move(log)) {}

Task<std::optional<PendingKeyOperation>> KeyOperations::pending(DeviceScope scope) {
    const std::optional<Json> entry =
        co_await m_storage.readScopedIdentityEntry(IdentitySlot::pendingOperation, scope);
    if (!entry)
        co_return std::nullopt;
    co_return PendingKeyOperation::fromJson(*entry);
}

Task<> KeyOperations::clearIfSame(PendingKeyOperation operation) {
    return m_storage.change(IdentitySlot::pendingOperation, operation.request.scope,
                            [id = operation.id](std::optional<Json>& entry) {
                                if (entry && textOf(member(*entry, "operation_id")) == id)
                                    entry.reset();
                            });
}

Task<> KeyOperations::run(KeyOperationRequest request, std::optional<KeyBundle> held, RequestScope current) {
    const PendingKeyOperation operation = co_await preparePendingKeyOperation(std::move(request));
    current.ensureCurrent();
    const Json answer = co_await send(operation, std::move(held));
    current.ensureCurrent();

    const std::optional<std::int64_t> code = intOf(member(answer, "code"));
    if (code == timeRefused) {
        co_await clearIfSame(operation); // it names the time of its creation too
        throw KeyOperationOutOfTime();
    }
    if (code != 0) {
        const KeyOperationRejected rejection(code, isFinal(code, operation.request.kind));
        if (rejection.isFinal() || isOutdated(operation, unixSeconds(m_clock.now())))
            co_await clearIfSame(operation);
        throw rejection;
    }
    const Json* data = member(answer, "data");
    if (!data || !data->is_object())
        throw FormatError(QStringLiteral("invalid key response"));
    const std::optional<std::int64_t> expiry = intOf(member(*data, "expires_at"));
    if (expiry && *expiry <= unixSeconds(m_clock.now())) {
        // The service gives the same answer to each repeat.
        co_await clearIfSame(operation);
        throw KeyOperationOutOfTime();
    }
    co_await store(read(*data, operation), operation, current);
    co_await clearIfSame(operation);
    current.ensureCurrent();
}

Task<PendingKeyOperation> KeyOperations::preparePendingKeyOperation(KeyOperationRequest request) {
    std::optional<PendingKeyOperation> stored = co_await pending(request.scope);
    if (!stored) {
        const PendingKeyOperation made = co_await PendingKeyOperation::make(request, m_clock, m_random);
        co_await m_storage.change(IdentitySlot::pendingOperation, request.scope,
                                  [record = made.toJson()](std::optional<Json>& entry) {
                                      if (!entry)
                                          entry = record;
                                  });
        stored = co_await pending(request.scope);
        if (!stored)
            throw StateError(QStringLiteral("client identity operation persistence not durable"));
    }
    if (!isSame(stored->request, request))
        throw StateError(QStringLiteral("pending client identity operation request mismatch"));
    co_return *stored;
}

Task<Json> KeyOperations::send(PendingKeyOperation operation, std::optional<KeyBundle> held) {
    const KeyOperationRequest& request = operation.request;
    const std::int64_t now = unixSeconds(m_clock.now());
    Json body = operation.body;
    body["timestamp"] = now;
    const bool isRefresh = request.kind == ClientIdentityOperationKind::refreshKey;
    if (isRefresh) {
        if (!held || held->key.id != request.currentKey)
            throw StateError(QStringLiteral("V3 refresh proof unavailable"));
        const QByteArray proofKey = request.currentKey.toUtf8() + held->keyHash();
        body["signature"] = QString::fromLatin1(
            CryptoService::hmacSha256(keyRefreshTranscript(operation, now), proofKey).toHex());
    }
    const KeyServer::Answer answer = co_await m_server.post(
        isRefresh ? QStringLiteral("/api/v3/client/key/refresh")
                  : QStringLiteral("/api/v3/client/key/register"),
        {{QStringLiteral("idempotency-key"), operation.id},
         {QStringLiteral("x-client-operation-created-at"), QString::number(operation.createdAt)},
         {QStringLiteral("X-Airport-ID"), request.scope.airportId},
         {QStringLiteral("X-Device-ID"), request.scope.deviceId}},
        jsonBytes(body));
    if (answer.status != 200)
        throw StateError(QStringLiteral("V3 key operation HTTP failure"));
    std::optional<Json> parsed = parseJson(answer.body);
    if (!parsed || !parsed->is_object())
        throw FormatError(QStringLiteral("invalid V3 key response"));
    co_return std::move(*parsed);
}

KeyOperations::Received KeyOperations::read(const Json& data, const PendingKeyOperation& operation) const {
    const auto decrypt = [&](const char* name, const char* failure) {
        const std::optional<QString> text = textOf(member(data, name));
        if (!text)
            throw FormatError(QString::fromLatin1(failure));
        return m_crypto.rsaOaepDecrypt(decodeBase64(text->toUtf8()).value_or(QByteArray()),
                                       operation.privateKey);
    };
    Received received;
    received.key.bytes = decrypt("encrypted_key", "missing encrypted key");
    if (received.key.bytes.size() != aesKeySize)
        throw FormatError(QStringLiteral("invalid V3 AES key length"));
    if (operation.request.kind == ClientIdentityOperationKind::registerKey) {
        received.refreshCredential =
            decodeUtf8(decrypt("encrypted_refresh_credential", "missing encrypted refresh credential"));
        if (!isRefreshCredential(received.refreshCredential))
            throw FormatError(QStringLiteral("invalid refresh credential"));
    }
    received.key.id = textOf(member(data, "key_id")).value_or(QString());
    const std::optional<std::int64_t> expiry = intOf(member(data, "expires_at"));
    if (received.key.id.isEmpty() || !expiry ||
        textOf(member(data, "algorithm")) != QStringLiteral("AES-256-GCM"))
        throw FormatError(QStringLiteral("invalid key response"));
    received.key.expiresAt = *expiry;
    return received;
}

Task<> KeyOperations::store(Received received, PendingKeyOperation operation, RequestScope current) {
    return m_storage.change(IdentitySlot::keyBundle, operation.request.scope,
                            [received, operation, current](std::optional<Json>& entry) {
                                current.ensureCurrent();
                                KeyBundle bundle = entry ? KeyBundle::fromJson(*entry) : KeyBundle();
                                if (bundle.accountOwner != operation.request.accountOwner)
                                    throw StateError(QStringLiteral("client identity scope changed"));
                                bundle.scope = operation.request.scope;
                                bundle.key = received.key;
                                bundle.keyCreatedAt = operation.createdAt;
                                bundle.completedOperation = operation.id;
                                if (received.refreshCredential)
                                    bundle.refreshCredential = received.refreshCredential;
                                // Somebody who signed out leaves no credential behind.
                                if (!bundle.accountOwner.isEmpty() && !bundle.sessionToken)
                                    bundle.refreshCredential.reset();
                                entry = bundle.toJson();
                            });
}

QByteArray keyRefreshTranscript(const PendingKeyOperation& operation, std::int64_t timestamp) {
    const KeyOperationRequest& request = operation.request;
    QByteArray transcript = product::keyRefreshDomain.toUtf8();
    for (const QString& field :
         {request.scope.airportId, request.scope.deviceId, request.currentKey, operation.publicKey,
          operation.id, QString::number(operation.createdAt), QString::number(timestamp)}) {
        const QByteArray bytes = field.toUtf8();
        transcript += uint32BigEndian(static_cast<std::uint32_t>(bytes.size())) + bytes;
    }
    return transcript;
}

} // namespace vossik

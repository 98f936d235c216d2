#include "api/persisted_mutation.h"

#include "base/error.h"
#include "base/text.h"
#include "foundation/crypto.h"
#include "identity/identifier_rule.h"

namespace vossik {

namespace {

QString requiredText(const Json& record, std::string_view name) {
    const std::optional<QString> text = textOf(member(record, name));
    if (!text)
        throw FormatError(QStringLiteral("invalid persisted mutation field"));
    return *text;
}

QByteArray keyOf(const Json& record) {
    const Json* values = member(record, "authority_key");
    if (!values || !values->is_array())
        throw FormatError(QStringLiteral("invalid persisted mutation field"));
    QByteArray key;
    for (const Json& value : *values) {
        const std::optional<std::int64_t> byte = intOf(&value);
        if (!byte || *byte < 0 || *byte > 255)
            throw FormatError(QStringLiteral("invalid persisted mutation field"));
        key += static_cast<char>(*byte);
    }
    return key;
}

void require(bool condition, const char* text) {
    if (!condition)
        throw StateError(QLatin1StringView(text));
}

} // namespace

PersistedMutation PersistedMutation::fromJson(const Json& record) {
    if (!record.is_object())
        throw FormatError(QStringLiteral("invalid persisted client mutation entry"));
    const Json* parameters = member(record, "params");
    const ActionDescriptor* descriptor =
        actionDescriptor(vossik::key(textOf(member(record, "action")).value_or(QString())));
    if (parameters ? !parameters->is_object() : !descriptor || !descriptor->isLong())
        throw FormatError(QStringLiteral("invalid persisted mutation params"));
    const std::optional<std::int64_t> createdAt = intOf(member(record, "operation_created_at"));
    if (!createdAt)
        throw FormatError(QStringLiteral("invalid persisted mutation time"));
    PersistedMutation mutation{
        .airportId = requiredText(record, "airport_id"),
        .deviceId = requiredText(record, "device_id"),
        .accountOwner = requiredText(record, "account_owner"),
        .action = requiredText(record, "action"),
        .fingerprint = requiredText(record, "request_fingerprint"),
        .operationId = requiredText(record, "operation_id"),
        .createdAt = *createdAt,
        .parameters = parameters ? std::optional(*parameters) : std::nullopt,
        .occasion = textOf(member(record, "occasion")).value_or(QString()),
        .isSessionBound = boolOf(member(record, "session_bound")).value_or(false),
        .keyId = requiredText(record, "authority_key_id"),
        .key = keyOf(record),
        .sessionToken = requiredText(record, "authority_session_token"),
    };
    mutation.validate();
    return mutation;
}

Json PersistedMutation::toJson() const {
    Json keyBytes = Json::array();
    for (const char byte : key)
        keyBytes.push_back(static_cast<unsigned char>(byte));
    Json record = {{"airport_id", airportId},
                   {"device_id", deviceId},
                   {"account_owner", accountOwner},
                   {"action", action},
                   {"request_fingerprint", fingerprint},
                   {"operation_id", operationId},
                   {"operation_created_at", createdAt},
                   {"session_bound", isSessionBound},
                   {"authority_key_id", keyId},
                   {"authority_key", std::move(keyBytes)},
                   {"authority_session_token", sessionToken}};
    if (parameters)
        record["params"] = *parameters;
    if (!occasion.isEmpty())
        record["occasion"] = occasion;
    return record;
}

void PersistedMutation::validate() const {
    requireIdentifier(airportId, 128, "airportId");
    requireIdentifier(deviceId, 64, "deviceId");
    if (!accountOwner.isEmpty())
        requireIdentifier(accountOwner, 512, "accountOwner");
    requireIdentifier(keyId, 128, "authorityKeyId");
    if (!key.isEmpty() && key.size() != aesKeySize)
        throw ArgumentError(QStringLiteral("authorityKey"));
    if (isSessionBound)
        requireIdentifier(sessionToken, 4096, "authoritySessionToken");
    else if (!sessionToken.isEmpty())
        throw ArgumentError(QStringLiteral("pre-auth authoritySessionToken"));

    const ActionDescriptor* descriptor = actionDescriptor(vossik::key(action));
    require(descriptor && descriptor->isMutation(), "unknown persisted mutation action");
    require(descriptor->isClassedByContract || descriptor->isDurable(),
            "non-durable action must not be persisted");
    require(descriptor->isClassedByContract || isSessionBound == descriptor->requiresSession(),
            "persisted mutation route class mismatch");
    require(isOperationId(operationId) && createdAt > 0, "invalid pending client mutation operation");
    if (!parameters)
        return;
    require(!parameters->contains("timestamp") && !parameters->contains("signature"),
            "persisted mutation params carry transport fields");
    require(requestFingerprint(canonicalJsonBytes(*parameters)) == fingerprint,
            "persisted mutation fingerprint mismatch");
}

QString PersistedMutation::requestFingerprint(const QByteArray& parametersText) const {
    QByteArray bytes = QByteArrayLiteral("tolvenar/client-mutation-request/v1\0");
    for (const QByteArray& field : {airportId.toUtf8(), deviceId.toUtf8(), accountOwner.toUtf8(),
                                    action.toUtf8(), QByteArray(isSessionBound ? "1" : "0"), parametersText})
        bytes += uint32BigEndian(static_cast<std::uint32_t>(field.size())) + field;
    bytes += occasion.toUtf8();
    return CryptoService::sha256Text(bytes);
}

Json PersistedMutation::operation() const {
    return {{"id", operationId}, {"created_at", createdAt}};
}

} // namespace vossik

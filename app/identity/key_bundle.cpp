#include "identity/key_bundle.h"

#include "base/error.h"
#include "base/text.h"
#include "foundation/crypto.h"
#include "foundation/product_settings.h"

namespace vossik {

namespace {

Json orNull(const std::optional<QString>& text) {
    return text ? Json(*text) : Json();
}

// None for null and for an absent value.
std::optional<QString> textOrNone(const Json* value, const char* failure) {
    if (!value || value->is_null())
        return std::nullopt;
    const std::optional<QString> text = textOf(value);
    if (!text || text->isEmpty())
        throw StateError(QString::fromLatin1(failure));
    return text;
}

void readKey(const Json& entry, KeyBundle& bundle) {
    const Json* info = member(entry, "key_info");
    const std::optional<QString> encoded = textOf(member(entry, "aes_key"));
    const std::optional<QByteArray> bytes = encoded ? decodeBase64(encoded->toUtf8()) : std::nullopt;
    const std::optional<QString> id = info ? textOf(member(*info, "key_id")) : std::nullopt;
    const std::optional<std::int64_t> expiry = info ? intOf(member(*info, "expires_at")) : std::nullopt;
    if (!bytes || bytes->size() != aesKeySize || !id || id->isEmpty() || !expiry ||
        textOf(member(*info, "source")) != QStringLiteral("remote"))
        throw StateError(QStringLiteral("invalid client key bundle"));
    bundle.key = {*id, *bytes, *expiry};
    bundle.keyCreatedAt = intOf(member(*info, "created_at")).value_or(0);
    if (textOf(member(entry, "aes_hash")) != QString::fromLatin1(bundle.keyHash()))
        throw StateError(QStringLiteral("invalid client key bundle"));
}

} // namespace

KeyBundle KeyBundle::fromJson(const Json& entry) {
    KeyBundle bundle;
    bundle.scope = {textOf(member(entry, "airport")).value_or(QString()),
                    textOf(member(entry, "device")).value_or(QString())};
    if (const Json* owner = member(entry, "account_owner"); owner && !owner->is_null()) {
        if (!owner->is_string())
            throw StateError(QStringLiteral("invalid client account owner"));
        bundle.accountOwner = *textOf(owner);
    }
    bundle.sessionToken = textOrNone(member(entry, "session_token"), "invalid client session bundle");
    if (bundle.sessionToken && bundle.accountOwner.isEmpty())
        throw StateError(QStringLiteral("invalid client session bundle"));

    readKey(entry, bundle);
    constexpr const char* failure = "invalid client key bundle";
    bundle.refreshCredential = textOrNone(member(entry, "refresh_credential"), failure);
    bundle.completedOperation = textOrNone(member(entry, "completed_operation"), failure).value_or(QString());
    bundle.completedAuthOperation = textOrNone(member(entry, "completed_auth_operation"), failure);
    if (const Json* data = member(entry, "completed_auth_data"); data && !data->is_null())
        bundle.completedAuthData = *data;
    return bundle;
}

Json KeyBundle::toJson() const {
    return {{"airport", scope.airportId},
            {"device", scope.deviceId},
            {"account_owner", accountOwner},
            {"aes_key", QString::fromLatin1(key.bytes.toBase64())},
            {"key_info",
             {{"key_id", key.id},
              {"source", "remote"},
              {"created_at", keyCreatedAt},
              {"expires_at", key.expiresAt}}},
            {"aes_hash", QString::fromLatin1(keyHash())},
            {"refresh_credential", orNull(refreshCredential)},
            {"completed_operation", completedOperation},
            {"session_token", orNull(sessionToken)},
            {"completed_auth_operation", orNull(completedAuthOperation)},
            {"completed_auth_data", completedAuthData.value_or(Json())}};
}

QByteArray KeyBundle::keyHash() const {
    return CryptoService::sha256(key.bytes).toHex();
}

bool isRefreshCredential(const std::optional<QString>& text) {
    constexpr qsizetype longest = 128;
    return text && text->startsWith(product::refreshCredentialPrefix) && text->size() <= longest;
}

} // namespace vossik

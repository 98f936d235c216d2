#include "api/legacy/installation_key_pair.h"

#include "base/async/worker.h"
#include "base/error.h"
#include "base/text.h"
#include "foundation/crypto.h"

namespace vossik {

namespace {

// How a stored private key begins. The first releases had neither this byte nor the tag at the end.
constexpr char formVersion = 2;
constexpr qsizetype tagSize = 32;

bool isOfFirstReleases(const QByteArray& blob) {
    return !blob.startsWith(formVersion);
}

} // namespace

InstallationKeyPair::InstallationKeyPair(SecureStorageService& storage, const PreferencesStore& preferences,
                                         LogLine log)
    : m_storage(storage)
    , m_preferences(preferences)
    , m_log(std::move(log)) {}

Task<> InstallationKeyPair::dropOldForm() {
    const auto note = [this](const QString& line) { m_log(QStringLiteral("[Security] ") + line); };
    const std::optional<QString> stored = co_await m_storage.read(storedNames::rsaPublicKey);
    if (!stored) {
        note(QStringLiteral("No RSA keys found, skipping migration"));
    } else if (stored->startsWith(u"MII")) {
        note(QStringLiteral("RSA keys already in SPKI format, no migration needed"));
    } else {
        note(QStringLiteral("Found old format RSA keys (starts with %1...), clearing for regeneration")
                 .arg(stored->first(std::min<qsizetype>(stored->size(), 8))));
        for (const StoredName& name : {storedNames::rsaPublicKey, storedNames::rsaPrivateKey,
                                       storedNames::masterKey, storedNames::keyId, storedNames::keyInfo})
            co_await m_storage.remove(name);
        note(QStringLiteral("Old RSA keys cleared, will regenerate on next use"));
    }
}

Task<RsaKeyPair> InstallationKeyPair::get() {
    if (!m_pair)
        m_pair = co_await m_reading.run([this] { return readOrMake(); });
    co_return *m_pair;
}

Task<RsaKeyPair> InstallationKeyPair::readOrMake() {
    if (const std::optional<RsaKeyPair> stored = co_await read())
        co_return *stored;
    const RsaKeyPair made = co_await onWorker([] { return generateRsaKeyPair(); });
    co_await store(made.privateKey);
    co_await m_storage.write(storedNames::rsaPublicKey, encodeRsaPublicKeySpki(made.publicKey));
    co_return made;
}

Task<std::optional<RsaKeyPair>> InstallationKeyPair::read() {
    const std::optional<QString> publicText = co_await m_storage.read(storedNames::rsaPublicKey);
    const std::optional<QByteArray> blob = co_await m_storage.readBytes(storedNames::rsaPrivateKey);
    if (!publicText || !blob)
        co_return std::nullopt;
    const std::optional<RsaPublicKey> publicKey = parseRsaPublicKeySpki(*publicText);
    if (!publicKey)
        log(QStringLiteral("stored RSA public key SPKI malformed; regenerating"));
    try {
        if (const RsaPrivateKey key = decode(*blob); publicKey && key.modulus == publicKey->modulus) {
            if (isOfFirstReleases(*blob))
                co_await migrate(key);
            co_return RsaKeyPair{*publicKey, key};
        }
    } catch (const Error& failure) {
        log(QStringLiteral("stored RSA private key unusable: ") + failure.text());
    }
    co_return std::nullopt;
}

// What could not be written is tried again at the next start: the former form can still be read.
Task<> InstallationKeyPair::migrate(RsaPrivateKey key) {
    try {
        co_await store(key);
        log(QStringLiteral("migrated legacy v1 RSA private key blob to v2"));
    } catch (const Error& failure) {
        log(QStringLiteral("v1→v2 RSA upgrade failed (will retry on next decode): ") + failure.text());
    }
}

RsaPrivateKey InstallationKeyPair::decode(const QByteArray& blob) const {
    if (isOfFirstReleases(blob))
        return decodeRsaPrivateKeyFields(blob);
    if (blob.size() <= tagSize)
        throw FormatError(QStringLiteral("Private key too short for v2"));
    const QByteArray content = blob.chopped(tagSize);
    if (!constantTimeEquals(integrityTag(content), blob.last(tagSize))) {
        log(QStringLiteral(
            "RSA v2 integrity mismatch — likely legacy zero-key record from pre-Finding-D fix; "
            "will regenerate RSA key pair"));
        throw FormatError(QStringLiteral("Private key integrity check failed (HMAC mismatch)"));
    }
    return decodeRsaPrivateKeyFields(content, 1);
}

Task<> InstallationKeyPair::store(RsaPrivateKey key) {
    const QByteArray content = formVersion + encodeRsaPrivateKeyFields(key);
    return m_storage.writeBytes(storedNames::rsaPrivateKey, content + integrityTag(content));
}

QByteArray InstallationKeyPair::integrityTag(QByteArrayView content) const {
    const std::optional<QByteArray> salt = decodeBase64(
        m_preferences.readText(QStringLiteral("secure_install_salt_v2")).value_or(QString()).toUtf8());
    if (!salt || salt->isEmpty())
        throw StateError(QStringLiteral("RSA private-key encode: integrity sub-key unavailable (install salt "
                                        "missing). Refusing to encode with weak key."));
    return CryptoService::hmacSha256(content, CryptoService::sha256(*salt + ":rsa-private-key-integrity-v2"));
}

} // namespace vossik

// The one place where the client meets cryptography.
#pragma once

#include "base/async/task.h"
#include "base/log_line.h"

#include <QByteArray>
#include <QString>
#include <QStringList>
#include <optional>

namespace vossik {

// Whole numbers as unsigned big-endian bytes without leading zeros.
struct RsaPublicKey {
    QByteArray modulus;
    QByteArray exponent;

    bool operator==(const RsaPublicKey&) const = default;
};

struct RsaPrivateKey {
    QByteArray modulus;
    QByteArray exponent;
    QByteArray p;
    QByteArray q;

    bool operator==(const RsaPrivateKey&) const = default;
};

struct RsaKeyPair {
    RsaPublicKey publicKey;
    RsaPrivateKey privateKey;
};

class CryptoService {
public:
    static QByteArray sha256(QByteArrayView bytes);
    // The same as 64 hexadecimal digits in small letters.
    static QString sha256Text(QByteArrayView bytes);
    static QByteArray hmacSha256(QByteArrayView message, QByteArrayView key);
    static bool verifyHmacSha256(QByteArrayView message, QByteArrayView key, QByteArrayView expected);
    // OAEP with SHA-256 and no label. Any failure is the same StateError, and told to the log.
    static QByteArray rsaOaepDecrypt(QByteArrayView ciphertext, const RsaPrivateKey& key, const LogLine& log);
};

constexpr qsizetype aesKeySize = 32;
constexpr qsizetype gcmNonceSize = 12;
constexpr qsizetype gcmTagSize = 16;

// AES-256-GCM without additional data: the ciphertext and its tag of 16 bytes. Never use a nonce twice for a
// key.
QByteArray sealAesGcm(QByteArrayView key, QByteArrayView nonce, QByteArrayView plaintext);
// None when key, nonce or data are not what was sealed.
std::optional<QByteArray> openAesGcm(QByteArrayView key, QByteArrayView nonce, QByteArrayView sealed);

// Takes the same time wherever the two differ.
bool constantTimeEquals(QByteArrayView a, QByteArrayView b);

// 32 bytes that are the same for the same master key and label.
QByteArray deriveSubkey(QByteArrayView masterKey, QStringView label);

// 32 bytes out of the parts joined by ":", with 100,000 rounds of PBKDF2 on a worker.
Task<QByteArray> deriveKeyPbkdf2(QStringList parts, QByteArray salt);

// A pair of 2048 bits. Takes up to a second: call it on a worker.
RsaKeyPair generateRsaKeyPair();
// Fails with an ArgumentError that names the first wrong element.
RsaPublicKey parseSubjectPublicKeyInfo(QByteArrayView der);
// The same in base64 without PEM lines, as the service takes the client's keys. Anything else is none.
QString encodeRsaPublicKeySpki(const RsaPublicKey& key);
std::optional<RsaPublicKey> parseRsaPublicKeySpki(const QString& text);
// Four numbers, each after its length of 4 bytes: modulus, private exponent, p, q.
RsaPrivateKey decodeRsaPrivateKeyFields(QByteArrayView bytes, qsizetype start = 0);
QByteArray encodeRsaPrivateKeyFields(const RsaPrivateKey& key);

QByteArray uint32BigEndian(std::uint32_t value);

// Overwrites a secret that is no longer needed. Copies that share its memory keep theirs.
void wipe(QByteArray& secret);

} // namespace vossik

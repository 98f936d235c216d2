/*
 * Wraps OpenSSL for hashing, AES-GCM, RSA and key derivation, and reads and writes RSA keys in
 * their binary forms. OpenSSL objects are held by owning pointers, so they are released when a
 * step throws. Most operations pass their result through require, which turns a failure into a
 * StateError; malformed input gives an ArgumentError, a FormatError or no value, depending on the
 * function. RSA numbers are passed around as unsigned big-endian bytes, and buildKey and numberIn
 * convert them to and from OpenSSL's keys.
 */
#include "foundation/crypto.h"

#include "base/async/worker.h"
#include "base/error.h"
#include "base/text.h"

#include <QtEndian>
#include <memory>
#include <openssl/core_names.h>
#include <openssl/crypto.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/param_build.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>
#include <vector>

namespace vossik {

namespace {

// Makes a deleter type out of a release function, so the owning pointers below need not store a
// function pointer.
template <auto release>
struct Release {
    template <class T>
    void operator()(T* object) const {
        release(object);
    }
};
using CipherContext = std::unique_ptr<EVP_CIPHER_CTX, Release<EVP_CIPHER_CTX_free>>;
using Key = std::unique_ptr<EVP_PKEY, Release<EVP_PKEY_free>>;
using KeyContext = std::unique_ptr<EVP_PKEY_CTX, Release<EVP_PKEY_CTX_free>>;
using Number = std::unique_ptr<BIGNUM, Release<BN_clear_free>>;
using Parameters = std::unique_ptr<OSSL_PARAM, Release<OSSL_PARAM_free>>;
using ParameterBuilder = std::unique_ptr<OSSL_PARAM_BLD, Release<OSSL_PARAM_BLD_free>>;

const unsigned char* in(QByteArrayView bytes) {
    return reinterpret_cast<const unsigned char*>(bytes.data());
}

unsigned char* out(QByteArray& bytes) {
    // The non-const data() detaches a shared array first, so OpenSSL does not write into another
    // holder's copy.
    return reinterpret_cast<unsigned char*>(bytes.data());
}

// Failures stay on OpenSSL's list for the thread, where the next TLS connection would take them for its own.
struct ForgetFailures {
    ~ForgetFailures() { ERR_clear_error(); }
};

void require(bool worked, const char* operation) {
    if (!worked)
        throw StateError(QStringLiteral("%1 failed").arg(QLatin1StringView(operation)));
}

// DER puts a zero byte before a number whose top bit is set, to keep it positive: 00 C5 becomes
// C5. The number zero becomes empty.
QByteArray withoutLeadingZeros(QByteArrayView number) {
    while (!number.isEmpty() && number.front() == '\0')
        number = number.sliced(1);
    return number.toByteArray();
}

Number numberOf(const QByteArray& bytes) {
    return Number(BN_bin2bn(in(bytes), static_cast<int>(bytes.size()), nullptr));
}

QByteArray numberIn(const Key& key, const char* name) {
    BIGNUM* raw = nullptr;
    require(EVP_PKEY_get_bn_param(key.get(), name, &raw) == 1, "reading an RSA key");
    // OpenSSL allocated the number; owning it here also clears its memory on release, which
    // matters for private parts.
    const Number number(raw);
    QByteArray bytes(BN_num_bytes(raw), '\0');
    BN_bn2bin(raw, out(bytes));
    return bytes;
}

struct RsaNumber {
    const char* name;
    const QByteArray& bytes;
};

Key buildKey(int selection, std::initializer_list<RsaNumber> numbers) {
    const ParameterBuilder builder(OSSL_PARAM_BLD_new());
    // The builder keeps only pointers to the numbers until OSSL_PARAM_BLD_to_param copies them, so
    // they must live until then. Growth of the vector moves the owners, not the numbers.
    std::vector<Number> kept;
    for (const auto& [name, bytes] : numbers) {
        kept.push_back(numberOf(bytes));
        require(OSSL_PARAM_BLD_push_BN(builder.get(), name, kept.back().get()) == 1, "building an RSA key");
    }
    const Parameters parameters(OSSL_PARAM_BLD_to_param(builder.get()));
    const KeyContext context(EVP_PKEY_CTX_new_from_name(nullptr, "RSA", nullptr));
    EVP_PKEY* result = nullptr;
    require(EVP_PKEY_fromdata_init(context.get()) == 1 &&
                EVP_PKEY_fromdata(context.get(), &result, selection, parameters.get()) == 1,
            "building an RSA key");
    return Key(result);
}

Key decryptionKeyOf(const RsaPrivateKey& key) {
    // RsaPrivateKey holds no public exponent, so 65537 (hex 010001) is assumed. The factors are
    // not passed on; modulus and private exponent are enough to decrypt.
    static const QByteArray usualExponent = QByteArray::fromHex("010001");
    return buildKey(EVP_PKEY_KEYPAIR, {{OSSL_PKEY_PARAM_RSA_N, key.modulus},
                                       {OSSL_PKEY_PARAM_RSA_E, usualExponent},
                                       {OSSL_PKEY_PARAM_RSA_D, key.exponent}});
}

// Reads DER elements one after the other.
class DerReader {
public:
    explicit DerReader(QByteArrayView bytes)
        : m_rest(bytes) {}

    // The content of the next element, which must have this tag.
    QByteArrayView take(char tag, const char* expected) {
        qsizetype length = 0;
        qsizetype start = 2;
        if (m_rest.size() < start || m_rest[0] != tag)
            fail(expected);
        const auto first = static_cast<unsigned char>(m_rest[1]);
        // Below 0x80 the byte is the length itself. Otherwise its low seven bits count the length
        // bytes that follow: 82 01 22 means two bytes, so the content starts at 4 and has 0x0122 =
        // 290 bytes.
        if (first < 0x80) {
            length = first;
        } else {
            start += first & 0x7F;
            // No more than four length bytes are taken, which keeps the length within 32 bits.
            if (start > 2 + 4 || m_rest.size() < start)
                fail(expected);
            for (const char byte : m_rest.sliced(2, start - 2))
                length = length << 8 | static_cast<unsigned char>(byte);
        }
        if (m_rest.size() - start < length)
            fail(expected);
        // A view into the caller's bytes, not a copy: it stays valid as long as they do, even
        // after this reader is gone.
        const QByteArrayView content = m_rest.sliced(start, length);
        m_rest = m_rest.sliced(start + length);
        return content;
    }

private:
    [[noreturn]] static void fail(const char* expected) {
        throw ArgumentError(QStringLiteral("Invalid SPKI: expected %1").arg(QLatin1StringView(expected)));
    }

    QByteArrayView m_rest;
};

} // namespace

QByteArray CryptoService::sha256(QByteArrayView bytes) {
    QByteArray digest(32, '\0');
    require(EVP_Digest(bytes.data(), bytes.size(), out(digest), nullptr, EVP_sha256(), nullptr) == 1,
            "SHA-256");
    return digest;
}

QString CryptoService::sha256Text(QByteArrayView bytes) {
    return QString::fromLatin1(sha256(bytes).toHex());
}

QByteArray CryptoService::hmacSha256(QByteArrayView message, QByteArrayView key) {
    QByteArray mac(32, '\0');
    require(HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()), in(message), message.size(),
                 out(mac), nullptr) != nullptr,
            "HMAC-SHA-256");
    return mac;
}

bool CryptoService::verifyHmacSha256(QByteArrayView message, QByteArrayView key, QByteArrayView expected) {
    // The comparison takes the same time wherever the bytes differ, so its duration does not tell
    // how much of a guess was right.
    return constantTimeEquals(hmacSha256(message, key), expected);
}

QByteArray CryptoService::rsaOaepDecrypt(QByteArrayView ciphertext, const RsaPrivateKey& key,
                                         const LogLine& log) {
    // Stands outside the try so that it outlives the handler and clears the list on either way
    // out.
    const ForgetFailures forget;
    try {
        const Key decryptionKey = decryptionKeyOf(key);
        const KeyContext context(EVP_PKEY_CTX_new(decryptionKey.get(), nullptr));
        // At first the size of the buffer, which is that of the modulus; EVP_PKEY_decrypt replaces
        // it with the real length. With a 2048-bit key, 256 bytes shrink to 32 for a text of 32.
        std::size_t size = EVP_PKEY_get_size(decryptionKey.get());
        QByteArray plaintext(static_cast<qsizetype>(size), '\0');
        // The order counts: the OAEP digest can be set only once the padding is OAEP. The other
        // side must use SHA-256 too.
        require(EVP_PKEY_decrypt_init(context.get()) == 1 &&
                    EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_OAEP_PADDING) == 1 &&
                    EVP_PKEY_CTX_set_rsa_oaep_md(context.get(), EVP_sha256()) == 1 &&
                    EVP_PKEY_decrypt(context.get(), out(plaintext), &size, in(ciphertext),
                                     ciphertext.size()) == 1,
                "RSA decryption");
        plaintext.truncate(static_cast<qsizetype>(size));
        return plaintext;
    } catch (const StateError&) {
        log(QStringLiteral("[CryptoService] RSA-OAEP decryption failed"));
        // Replaces the first error, so the caller gets the same text whichever step failed.
        throw StateError(QStringLiteral("RSA decryption failed"));
    }
}

// Returns the ciphertext, as long as the plaintext, with the tag behind it. The caller must bring
// a nonce not yet used with this key.
QByteArray sealAesGcm(QByteArrayView key, QByteArrayView nonce, QByteArrayView plaintext) {
    if (key.size() != aesKeySize || nonce.size() != gcmNonceSize)
        throw ArgumentError(QStringLiteral("AES-256-GCM takes a key of 32 bytes and a nonce of 12"));
    const CipherContext context(EVP_CIPHER_CTX_new());
    QByteArray sealed(plaintext.size() + gcmTagSize, '\0');
    int written = 0, rest = 0;
    // The tag exists only after EVP_EncryptFinal_ex, so it is fetched last.
    require(EVP_EncryptInit_ex2(context.get(), EVP_aes_256_gcm(), in(key), in(nonce), nullptr) == 1 &&
                EVP_EncryptUpdate(context.get(), out(sealed), &written, in(plaintext),
                                  static_cast<int>(plaintext.size())) == 1 &&
                EVP_EncryptFinal_ex(context.get(), out(sealed) + written, &rest) == 1 &&
                EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_GET_TAG, gcmTagSize,
                                    out(sealed) + plaintext.size()) == 1,
            "AES-256-GCM");
    return sealed;
}

std::optional<QByteArray> openAesGcm(QByteArrayView key, QByteArrayView nonce, QByteArrayView sealed) {
    if (key.size() != aesKeySize || nonce.size() != gcmNonceSize || sealed.size() < gcmTagSize)
        return std::nullopt;
    const ForgetFailures forget;
    const CipherContext context(EVP_CIPHER_CTX_new());
    QByteArray tag = sealed.last(gcmTagSize).toByteArray();
    QByteArray plaintext(sealed.size() - gcmTagSize, '\0');
    int written = 0, rest = 0;
    // EVP_DecryptUpdate writes plaintext before anything is verified. Only EVP_DecryptFinal_ex
    // checks the tag, which must be set by then; until it succeeds the bytes must not be used.
    const bool opened =
        EVP_DecryptInit_ex2(context.get(), EVP_aes_256_gcm(), in(key), in(nonce), nullptr) == 1 &&
        EVP_DecryptUpdate(context.get(), out(plaintext), &written, in(sealed),
                          static_cast<int>(plaintext.size())) == 1 &&
        EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_SET_TAG, gcmTagSize, tag.data()) == 1 &&
        EVP_DecryptFinal_ex(context.get(), out(plaintext) + written, &rest) == 1;
    return opened ? std::optional(plaintext) : std::nullopt;
}

bool constantTimeEquals(QByteArrayView a, QByteArrayView b) {
    // The sizes come first because CRYPTO_memcmp reads a.size() bytes from both.
    return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

QByteArray deriveSubkey(QByteArrayView masterKey, QStringView label) {
    // The master key is the HMAC key and the label part of the message, so each label gives its
    // own 32 bytes. Changing the fixed prefix would change every subkey.
    return CryptoService::hmacSha256("Tolvenar:subkey:" + label.toUtf8(), masterKey);
}

Task<QByteArray> deriveKeyPbkdf2(QStringList parts, QByteArray salt) {
    // Runs on a worker because 100,000 rounds take noticeable time. The order of the parts
    // matters: "a" and "b" become the password "a:b".
    return onWorker([password = parts.join(u':').toUtf8(), salt] {
        QByteArray key(32, '\0');
        require(PKCS5_PBKDF2_HMAC(password.constData(), static_cast<int>(password.size()), in(salt),
                                  static_cast<int>(salt.size()), 100'000, EVP_sha256(),
                                  static_cast<int>(key.size()), out(key)) == 1,
                "PBKDF2");
        return key;
    });
}

RsaKeyPair generateRsaKeyPair() {
    const Key key(EVP_RSA_gen(2048));
    require(key != nullptr, "making an RSA key");
    const QByteArray modulus = numberIn(key, OSSL_PKEY_PARAM_RSA_N);
    return {.publicKey = {modulus, numberIn(key, OSSL_PKEY_PARAM_RSA_E)},
            .privateKey = {modulus, numberIn(key, OSSL_PKEY_PARAM_RSA_D),
                           numberIn(key, OSSL_PKEY_PARAM_RSA_FACTOR1),
                           numberIn(key, OSSL_PKEY_PARAM_RSA_FACTOR2)}};
}

RsaPublicKey parseSubjectPublicKeyInfo(QByteArrayView der) {
    constexpr char sequence = 0x30, bitString = 0x03, integer = 0x02;
    // Peels the layers from outside in: the outer sequence holds the algorithm and a bit string,
    // and the bit string holds another sequence with modulus and exponent.
    DerReader info(DerReader(der).take(sequence, "SEQUENCE"));
    info.take(sequence, "AlgorithmIdentifier");
    // An empty bit string passes here; the min below keeps the slice in range, and the next take
    // then throws the usual ArgumentError.
    const QByteArrayView bits = info.take(bitString, "BIT STRING");
    // The first byte counts the unused bits.
    DerReader key(
        DerReader(bits.sliced(std::min<qsizetype>(1, bits.size()))).take(sequence, "RSAPublicKey SEQUENCE"));
    // The modulus must be read before the exponent, since each take moves the reader on.
    const QByteArray modulus = withoutLeadingZeros(key.take(integer, "modulus INTEGER"));
    return {modulus, withoutLeadingZeros(key.take(integer, "exponent INTEGER"))};
}

QString encodeRsaPublicKeySpki(const RsaPublicKey& key) {
    const Key built = buildKey(EVP_PKEY_PUBLIC_KEY,
                               {{OSSL_PKEY_PARAM_RSA_N, key.modulus}, {OSSL_PKEY_PARAM_RSA_E, key.exponent}});
    unsigned char* der = nullptr;
    // Given a null pointer, i2d_PUBKEY allocates the buffer itself, so it is copied below and
    // released with OPENSSL_free.
    const int size = i2d_PUBKEY(built.get(), &der);
    require(size > 0, "writing an RSA key");
    const QByteArray bytes(reinterpret_cast<const char*>(der), size);
    OPENSSL_free(der);
    return QString::fromLatin1(bytes.toBase64());
}

// Bad Base64 and bad DER both give none.
std::optional<RsaPublicKey> parseRsaPublicKeySpki(const QString& text) {
    const std::optional<QByteArray> der = decodeBase64(text.toUtf8());
    try {
        return der ? std::optional(parseSubjectPublicKeyInfo(*der)) : std::nullopt;
    } catch (const ArgumentError&) {
        return std::nullopt;
    }
}

RsaPrivateKey decodeRsaPrivateKeyFields(QByteArrayView bytes, qsizetype start) {
    // Each call reads a big-endian length of four bytes and that many bytes, and moves start on.
    // From 00 00 00 02 00 C5 it returns C5 and advances by 6.
    const auto next = [&] {
        constexpr qsizetype lengthSize = 4;
        if (bytes.size() - start < lengthSize)
            throw FormatError(QStringLiteral("RSA private key is cut short"));
        const auto length = qFromBigEndian<quint32>(bytes.data() + start);
        start += lengthSize;
        // Compares with what is left before moving, so a length that is too large throws instead
        // of reading past the end.
        if (bytes.size() - start < length)
            throw FormatError(QStringLiteral("RSA private key is cut short"));
        start += length;
        return withoutLeadingZeros(bytes.sliced(start - length, length));
    };
    // Initialisers in braces run in their order.
    return RsaPrivateKey{next(), next(), next(), next()};
}

QByteArray encodeRsaPrivateKeyFields(const RsaPrivateKey& key) {
    QByteArray bytes;
    // The order must stay that of decodeRsaPrivateKeyFields, because the fields carry no names.
    for (const QByteArray& number : {key.modulus, key.exponent, key.p, key.q})
        bytes += uint32BigEndian(static_cast<std::uint32_t>(number.size())) + number;
    return bytes;
}

QByteArray uint32BigEndian(std::uint32_t value) {
    QByteArray bytes(4, '\0');
    qToBigEndian(value, bytes.data());
    return bytes;
}

void wipe(QByteArray& secret) {
    // On a shared array data() would make a copy and clear only that, so the bytes are overwritten
    // only when this is the sole holder. Otherwise just this reference is dropped.
    if (secret.isDetached())
        OPENSSL_cleanse(secret.data(), secret.size());
    secret.clear();
}

} // namespace vossik

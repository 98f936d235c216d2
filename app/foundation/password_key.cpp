// OpenSSL's own function for this copies three hashes on the heap in each of its rounds. The window of every
// start waits for this key, and with the plain structures it is there in half the time. They are deprecated,
// not wrong.
#define OPENSSL_SUPPRESS_DEPRECATED
#include "base/async/worker.h"
#include "foundation/crypto.h"

#include <array>
#include <openssl/crypto.h>
#include <openssl/sha.h>

namespace vossik {

namespace {

using Digest = std::array<unsigned char, SHA256_DIGEST_LENGTH>;

// HMAC with SHA-256, which hashes the key once for all texts.
class KeyedHash {
public:
    explicit KeyedHash(QByteArrayView key) {
        std::array<unsigned char, SHA256_CBLOCK> block{};
        if (key.size() > SHA256_CBLOCK)
            SHA256(bytes(key), std::size_t(key.size()), block.data());
        else
            std::ranges::copy(key, block.begin());
        begin(m_inner, block, 0x36);
        begin(m_outer, block, 0x5c);
        OPENSSL_cleanse(block.data(), block.size());
    }
    ~KeyedHash() {
        OPENSSL_cleanse(&m_inner, sizeof m_inner);
        OPENSSL_cleanse(&m_outer, sizeof m_outer);
    }
    KeyedHash(const KeyedHash&) = delete;
    KeyedHash& operator=(const KeyedHash&) = delete;

    Digest of(const unsigned char* text, std::size_t size) const {
        Digest digest;
        SHA256_CTX hash = m_inner;
        SHA256_Update(&hash, text, size);
        SHA256_Final(digest.data(), &hash);
        hash = m_outer;
        SHA256_Update(&hash, digest.data(), digest.size());
        SHA256_Final(digest.data(), &hash);
        return digest;
    }
    Digest of(QByteArrayView text) const { return of(bytes(text), std::size_t(text.size())); }

private:
    static const unsigned char* bytes(QByteArrayView text) {
        return reinterpret_cast<const unsigned char*>(text.data());
    }
    static void begin(SHA256_CTX& hash, std::array<unsigned char, SHA256_CBLOCK> block, unsigned char pad) {
        for (unsigned char& byte : block)
            byte ^= pad;
        SHA256_Init(&hash);
        SHA256_Update(&hash, block.data(), block.size());
        OPENSSL_cleanse(block.data(), block.size());
    }

    SHA256_CTX m_inner;
    SHA256_CTX m_outer;
};

// PBKDF2 for a key as long as one digest.
QByteArray deriveKey(QByteArrayView password, const QByteArray& salt, int rounds) {
    const KeyedHash hash(password);
    Digest digest = hash.of(salt + QByteArray::fromRawData("\0\0\0\1", 4));
    Digest key = digest;
    for (int round = 1; round < rounds; ++round) {
        digest = hash.of(digest.data(), digest.size());
        for (std::size_t i = 0; i < key.size(); ++i)
            key[i] ^= digest[i];
    }
    return {reinterpret_cast<const char*>(key.data()), qsizetype(key.size())};
}

} // namespace

Task<QByteArray> deriveKeyPbkdf2(QStringList parts, QByteArray salt) {
    return onWorker(
        [password = parts.join(u':').toUtf8(), salt] { return deriveKey(password, salt, 100'000); });
}

} // namespace vossik

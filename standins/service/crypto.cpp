#include "crypto.h"
#include <memory>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

namespace standin {

namespace {
constexpr size_t tagSize = 16;

unsigned char* writable(std::string& text) {
    return reinterpret_cast<unsigned char*>(text.data());
}
const unsigned char* readable(const std::string& text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}

template <class Object, auto release>
struct Release {
    void operator()(Object* object) const { release(object); }
};
using Cipher = std::unique_ptr<EVP_CIPHER_CTX, Release<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free>>;
using Key = std::unique_ptr<EVP_PKEY, Release<EVP_PKEY, EVP_PKEY_free>>;
using KeyUse = std::unique_ptr<EVP_PKEY_CTX, Release<EVP_PKEY_CTX, EVP_PKEY_CTX_free>>;

std::string signatureOf(const std::string& key, const Json& envelope) {
    return toHex(hmacSha256(toHex(sha256(key)), textOf(envelope, "encrypted_data") + textOf(envelope, "iv") +
                                                    textOf(envelope, "tag") +
                                                    std::to_string(numberOf(envelope, "timestamp"))));
}

std::string counted(const std::vector<std::string>& fields) {
    std::string text;
    for (const std::string& field : fields) {
        for (int shift = 24; shift >= 0; shift -= 8) {
            text += static_cast<char>(field.size() >> shift & 255);
        }
        text += field;
    }
    return text;
}
} // namespace

std::string randomBytes(size_t count) {
    std::string bytes(count, '\0');
    if (RAND_bytes(writable(bytes), static_cast<int>(count)) != 1) {
        throw Failure("the system gives no random numbers");
    }
    return bytes;
}

std::string toHex(const std::string& bytes) {
    return hexText(readable(bytes), bytes.size());
}

std::string toBase64(const std::string& bytes) {
    std::string text((bytes.size() + 2) / 3 * 4 + 1, '\0');
    EVP_EncodeBlock(writable(text), readable(bytes), static_cast<int>(bytes.size()));
    text.pop_back();
    return text;
}

std::optional<std::string> fromBase64(const std::string& text) {
    std::string bytes(text.size() / 4 * 3, '\0');
    if (text.size() % 4 != 0 ||
        EVP_DecodeBlock(writable(bytes), readable(text), static_cast<int>(text.size())) < 0) {
        return std::nullopt;
    }
    for (size_t i = text.size(); i > 0 && text[i - 1] == '='; --i) {
        bytes.pop_back();
    }
    return bytes;
}

std::string sha256(const std::string& bytes) {
    std::string digest(32, '\0');
    EVP_Digest(bytes.data(), bytes.size(), writable(digest), nullptr, EVP_sha256(), nullptr);
    return digest;
}

std::string hmacSha256(const std::string& key, const std::string& message) {
    std::string digest(32, '\0');
    HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()), readable(message), message.size(),
         writable(digest), nullptr);
    return digest;
}

bool sameText(const std::string& a, const std::string& b) {
    return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

Json seal(const std::string& key, const std::string& plain, int64_t timestamp, const std::string& nonce) {
    const Cipher cipher(EVP_CIPHER_CTX_new());
    std::string sealed(plain.size(), '\0');
    std::string tag(tagSize, '\0');
    int length = 0;
    EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, readable(key), readable(nonce));
    EVP_EncryptUpdate(cipher.get(), writable(sealed), &length, readable(plain),
                      static_cast<int>(plain.size()));
    EVP_EncryptFinal_ex(cipher.get(), nullptr, &length);
    EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_AEAD_GET_TAG, tagSize, tag.data());
    Json envelope = {{"encrypted_data", toBase64(sealed)},
                     {"iv", toBase64(nonce)},
                     {"tag", toBase64(tag)},
                     {"timestamp", timestamp}};
    envelope["signature"] = signatureOf(key, envelope);
    return envelope;
}

bool isSignedWith(const std::string& key, const Json& envelope) {
    return sameText(signatureOf(key, envelope), textOf(envelope, "signature"));
}

std::optional<std::string> open(const std::string& key, const Json& envelope) {
    const auto sealed = fromBase64(textOf(envelope, "encrypted_data"));
    const auto nonce = fromBase64(textOf(envelope, "iv"));
    auto tag = fromBase64(textOf(envelope, "tag"));
    if (!sealed || !nonce || nonce->size() != 12 || !tag || tag->size() != tagSize) {
        return std::nullopt;
    }
    const Cipher cipher(EVP_CIPHER_CTX_new());
    std::string plain(sealed->size(), '\0');
    int length = 0;
    EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, readable(key), readable(*nonce));
    EVP_DecryptUpdate(cipher.get(), writable(plain), &length, readable(*sealed),
                      static_cast<int>(sealed->size()));
    EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_AEAD_SET_TAG, tagSize, tag->data());
    return EVP_DecryptFinal_ex(cipher.get(), nullptr, &length) == 1 ? std::optional(plain) : std::nullopt;
}

std::string proof(const std::string& secret, const std::string& domain,
                  const std::vector<std::string>& fields) {
    return toHex(hmacSha256(secret, domain + '\0' + counted(fields)));
}

std::string refreshSignature(const std::string& keyId, const std::string& key, const std::string& domain,
                             const std::vector<std::string>& fields) {
    return proof(keyId + toHex(sha256(key)), domain, fields);
}

std::string signEd25519(const std::string& key, const std::string& message) {
    const Key signer(EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, readable(key), key.size()));
    const std::unique_ptr<EVP_MD_CTX, Release<EVP_MD_CTX, EVP_MD_CTX_free>> context(EVP_MD_CTX_new());
    std::string signature(64, '\0');
    size_t length = signature.size();
    EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, signer.get());
    EVP_DigestSign(context.get(), writable(signature), &length, readable(message), message.size());
    return signature;
}

std::optional<std::string> encryptFor(const std::string& publicKey, const std::string& bytes) {
    const auto encoded = fromBase64(publicKey);
    const unsigned char* position = encoded ? readable(*encoded) : nullptr;
    const Key key(encoded ? d2i_PUBKEY(nullptr, &position, static_cast<long>(encoded->size())) : nullptr);
    if (!key || EVP_PKEY_get_base_id(key.get()) != EVP_PKEY_RSA || EVP_PKEY_get_bits(key.get()) < 2048) {
        return std::nullopt;
    }
    const KeyUse use(EVP_PKEY_CTX_new(key.get(), nullptr));
    size_t length = 0;
    EVP_PKEY_encrypt_init(use.get());
    EVP_PKEY_CTX_set_rsa_padding(use.get(), RSA_PKCS1_OAEP_PADDING);
    EVP_PKEY_CTX_set_rsa_oaep_md(use.get(), EVP_sha256());
    EVP_PKEY_CTX_set_rsa_mgf1_md(use.get(), EVP_sha256());
    EVP_PKEY_encrypt(use.get(), nullptr, &length, readable(bytes), bytes.size());
    std::string result(length, '\0');
    if (EVP_PKEY_encrypt(use.get(), writable(result), &length, readable(bytes), bytes.size()) != 1) {
        return std::nullopt;
    }
    result.resize(length);
    return toBase64(result);
}

} // namespace standin

// A service that gives out keys as the real one does: once for each operation, however often it is asked.
#pragma once

#include "base/text.h"
#include "foundation/failures.h"
#include "identity/client_identity.h"

#include <map>
#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

namespace vossik {

// Seals text for the holder of the private key with RSA-OAEP over SHA-256. The public key comes as
// base64 of its DER form. The result is base64 as well, so it fits into JSON.
inline QString sealFor(const QString& publicKey, const QByteArray& plain) {
    const QByteArray der = QByteArray::fromBase64(publicKey.toLatin1());
    // Decoding moves this pointer forward, so it is kept apart from the array that owns the bytes.
    auto* place = reinterpret_cast<const unsigned char*>(der.data());
    EVP_PKEY* key = d2i_PUBKEY(nullptr, &place, der.size());
    EVP_PKEY_CTX* context = EVP_PKEY_CTX_new(key, nullptr);
    EVP_PKEY_encrypt_init(context);
    EVP_PKEY_CTX_set_rsa_padding(context, RSA_PKCS1_OAEP_PADDING);
    EVP_PKEY_CTX_set_rsa_oaep_md(context, EVP_sha256());
    // 256 bytes is the output size of a 2048-bit key, which the callers are expected to use.
    QByteArray sealed(256, '\0');
    std::size_t size = sealed.size();
    EVP_PKEY_encrypt(context, reinterpret_cast<unsigned char*>(sealed.data()), &size,
                     reinterpret_cast<const unsigned char*>(plain.data()), plain.size());
    EVP_PKEY_CTX_free(context);
    EVP_PKEY_free(key);
    return QString::fromLatin1(sealed.toBase64());
}

class FakeKeyService final : public KeyServer {
public:
    struct Request {
        QString path;
        std::map<QString, QString> headers;
        Json body;

        bool isRefresh() const { return path.endsWith(u"refresh"); }
        QString operation() const { return headers.at(QStringLiteral("idempotency-key")); }
    };

    explicit FakeKeyService(Clock& clock)
        : m_clock(clock) {}

    // The request is recorded and its outcome settled before the first suspension. A test can
    // therefore act while the answer is under way, and a lost answer still leaves its key behind.
    // Refusals also arrive with status 200; their code stands in the body.
    Task<Answer> post(QString path, Headers headers, QByteArray body) override {
        const Request request{path, {headers.begin(), headers.end()}, parseJsonOrThrow(body)};
        requests.push_back(request);
        const Json answer = answerTo(request);
        co_await nextTurn();
        // The exchange resets the flag, so one answer is lost and the repeat gets through.
        if (std::exchange(losesAnswer, false))
            throw RhttpNetworkException(QStringLiteral("POST"), path, {}, true, QStringLiteral("lost"));
        co_return Answer{200, jsonBytes(answer)};
    }

    std::vector<Request> requests;
    // The next requests get these codes in place of a key.
    std::vector<int> refusals;
    bool losesAnswer = false;
    qsizetype keySize = 32;
    std::map<QString, QByteArray> keys; // by their identifiers

private:
    // The order matters: a planned refusal comes first, even for a known operation, and is not
    // remembered, so a repeat can succeed later. A known operation gets its former answer, with
    // the old expiry. Only then is a new key made.
    Json answerTo(const Request& request) {
        if (!refusals.empty()) {
            const int code = refusals.front();
            refusals.erase(refusals.begin());
            return {{"code", code}, {"message", "no"}};
        }
        if (const auto known = m_outcomes.find(request.operation()); known != m_outcomes.end())
            return known->second;
        const QString id = QStringLiteral("key-%1").arg(keys.size() + 1);
        // Each byte is the number of the key, so key-3 consists of threes. This has to be computed
        // before the key is stored, because storing it raises the count.
        const QByteArray bytes(keySize, static_cast<char>(keys.size() + 1));
        keys[id] = bytes;
        const QString publicKey = *textOf(member(request.body, "public_key"));
        Json data = {{"encrypted_key", sealFor(publicKey, bytes)},
                     {"key_id", id},
                     {"expires_at", unixSeconds(m_clock.now()) + 86400},
                     {"algorithm", "AES-256-GCM"}};
        // A refresh brings no new credential; a registration does.
        if (!request.isRefresh())
            data["encrypted_refresh_credential"] = sealFor(publicKey, "trc_" + id.toUtf8());
        return m_outcomes[request.operation()] = {{"code", 0}, {"data", data}};
    }

    Clock& m_clock;
    // Answers by operation identifier, which is what makes repeated requests harmless.
    std::map<QString, Json> m_outcomes;
};

} // namespace vossik

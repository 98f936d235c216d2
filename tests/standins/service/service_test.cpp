// One client's way into the stand-in service, by raw requests.
#include "base/json.h"
#include "base/random.h"
#include "foundation/crypto.h"
#include "foundation/product_settings.h"
#include "standins/service/service.h"

#include <QDateTime>
#include <QEventLoop>
#include <QNetworkAccessManager>
#include <QNetworkReply>
#include <QSslConfiguration>
#include <QTemporaryDir>
#include <QUuid>
#include <gtest/gtest.h>

namespace vossik {

// Speaks the service's protocol step by step: registerKey() obtains the shared key, call() seals a
// query with it and opens the answer, and send() and fetch() carry the bytes over HTTPS.
// registerKey() has to come before call(), and the session is set by the test after signing in.
// The operation id stays until startOperation(), so a test decides whether a call is new or a
// repetition.
class RawClient {
public:
    explicit RawClient(const standin::Service& service)
        : m_origin(QString::fromStdString(service.origin())) {
        // This replaces the system's certificates, so only the service's own root is accepted.
        m_security.setCaCertificates(
            QSslCertificate::fromData(QByteArray::fromStdString(service.rootCertificate())));
    }

    // The empty braces make a null body, which fetch() turns into a GET.
    Json get(const QString& path) { return send(path, {}); }

    void registerKey() {
        const RsaKeyPair pair = generateRsaKeyPair();
        // A public key of 2048 bits with the exponent 65537, around its modulus.
        const QByteArray spki =
            QByteArray::fromHex("30820122300d06092a864886f70d01010105000382010f003082010a0282010100") +
            pair.publicKey.modulus + QByteArray::fromHex("0203010001");
        const Json answer = send(QStringLiteral("/api/v3/client/key/register"),
                                 {{"device_id", "device-1"},
                                  {"public_key", spki.toBase64().toStdString()},
                                  {"client_version", "2.0.0"},
                                  {"platform", "windows"},
                                  {"timestamp", QDateTime::currentSecsSinceEpoch()}});
        // ASSERT_EQ returns from this method only, so the calling test goes on after a failure.
        ASSERT_EQ(answer["code"], 0) << answer.dump();
        // The service encrypts both secrets with the public key just sent, so the private key of
        // this pair is needed to read them.
        const auto opened = [&](const char* name) {
            return CryptoService::rsaOaepDecrypt(
                QByteArray::fromBase64(QByteArray::fromStdString(answer["data"][name].get<std::string>())),
                pair.privateKey, {});
        };
        m_key = opened("encrypted_key");
        m_keyId = QByteArray::fromStdString(answer["data"]["key_id"].get<std::string>());
        EXPECT_EQ(m_key.size(), 32);
        EXPECT_TRUE(opened("encrypted_refresh_credential").startsWith("trc_"));
    }

    // The sealed answer's content.
    Json call(const char* action, const Json& parameters, bool isEffect = false, const char* path = "query") {
        Json query = {{"v", 2}, {"a", action}, {"p", parameters}, {"s", session}, {"t", now()}};
        // The id and the time are the same ones that fetch() puts into the headers.
        if (isEffect)
            query["o"] = {{"id", operation.toStdString()}, {"created_at", m_created}};
        const QByteArray nonce = m_random.bytes(12);
        const QByteArray sealed = sealAesGcm(m_key, nonce, QByteArray::fromStdString(query.dump()));
        // The sealed bytes end with the tag of 16 bytes, which the envelope carries as a field of
        // its own.
        const QByteArray text = sealed.chopped(16).toBase64();
        const QByteArray tag = sealed.last(16).toBase64();
        const qint64 time = now();
        // The signature covers the Base64 texts and the decimal time, joined without separators in
        // this order. Its key is the hexadecimal text of the shared key's hash, not the shared key
        // itself.
        const QByteArray signature = CryptoService::hmacSha256(
            text + nonce.toBase64() + tag + QByteArray::number(time), CryptoService::sha256(m_key).toHex());
        // Kept so that a test can send the very same envelope a second time.
        last = {{"encrypted_data", text.toStdString()},
                {"iv", nonce.toBase64().toStdString()},
                {"tag", tag.toStdString()},
                {"timestamp", time},
                {"signature", signature.toHex().toStdString()}};
        const Json answer = send(QStringLiteral("/api/v3/client/") + QLatin1String(path), last);
        const auto bytes = [&](const char* name) {
            return QByteArray::fromBase64(QByteArray::fromStdString(answer.value(name, "")));
        };
        // Fields that are absent become empty and can't be opened. The answer is then returned as
        // it came, with "code" on the outside instead of the sealed "c".
        const auto content = openAesGcm(m_key, bytes("iv"), bytes("encrypted_data") + bytes("tag"));
        return content ? Json::parse(content->toStdString()) : answer;
    }

    Json send(const QString& path, const Json& body) {
        // Text that is no JSON gives a discarded value instead of an exception.
        return Json::parse(fetch(path, body).toStdString(), nullptr, false);
    }

    QByteArray fetch(const QString& path, const Json& body) {
        QNetworkRequest request(QUrl(m_origin + path));
        request.setSslConfiguration(m_security);
        request.setHeader(QNetworkRequest::ContentTypeHeader, QStringLiteral("application/json"));
        request.setRawHeader("X-Airport-ID", product::defaultAirportId.toLatin1());
        request.setRawHeader("X-Device-ID", "device-1");
        request.setRawHeader("X-Key-ID", m_keyId);
        request.setRawHeader("idempotency-key", operation);
        // The session is null until the test sets it, so requests before signing in carry no such
        // header.
        if (session.is_string())
            request.setRawHeader("Authorization",
                                 "Bearer " + QByteArray::fromStdString(session.get<std::string>()));
        request.setRawHeader("x-client-operation-created-at", QByteArray::number(m_created));
        QNetworkReply* reply = body.is_null()
                                   ? m_network.get(request)
                                   : m_network.post(request, QByteArray::fromStdString(body.dump()));
        // The network access works through the event loop, so this one runs until the reply has
        // finished.
        QEventLoop loop;
        QObject::connect(reply, &QNetworkReply::finished, &loop, &QEventLoop::quit);
        loop.exec();
        // The deletion waits for an event loop, so the reply can still be read below.
        reply->deleteLater();
        EXPECT_EQ(reply->error(), QNetworkReply::NoError) << reply->errorString().toStdString();
        return reply->readAll();
    }

    // Without this the next effect would carry the previous id and count as the same operation.
    void startOperation() { operation = QUuid::createUuid().toByteArray(QUuid::WithoutBraces); }

    QByteArray operation = "11111111-2222-4333-8444-555555555555";
    Json session;
    Json last;

private:
    static qint64 now() { return QDateTime::currentSecsSinceEpoch(); }

    const QString m_origin;
    // Fixed for the client's lifetime, so a repeated operation states the same time as before.
    const qint64 m_created = now();
    QSslConfiguration m_security = QSslConfiguration::defaultConfiguration();
    QNetworkAccessManager m_network;
    SecureRandom m_random;
    QByteArray m_key;
    QByteArray m_keyId;
};

TEST(StandInService, LetsAClientSignInAndNoticesWhatNoneShouldDo) {
    standin::Service service;
    service.control({{"event", "add_account"}, {"email", "a@example.com"}, {"password", "correct horse"}});
    RawClient client(service);
    EXPECT_EQ(client.get(QStringLiteral("/api/v3/client/bootstrap"))["config"]["service_id"],
              product::defaultAirportId.toLatin1().toStdString());
    EXPECT_EQ(client.get(QStringLiteral("/api/v3/client/contract"))["data"]["core_abi_version"], 2);
    client.registerKey();

    client.startOperation();
    // A refused sign-in is still a completed operation and gets a receipt with its id.
    const Json wrong =
        client.call("auth.login", {{"e", "a@example.com"}, {"k", "x"}}, true, "pre-auth/query");
    EXPECT_EQ(wrong["c"], 2002);
    EXPECT_EQ(wrong["operation_receipt"]["id"], client.operation.toStdString());

    // An answer that gets lost is given again, with the same session.
    client.startOperation();
    const Json input = {{"e", "a@example.com"}, {"k", "correct horse"}};
    const Json session = client.call("auth.login", input, true, "pre-auth/query");
    ASSERT_EQ(session["c"], 0) << session.dump();
    EXPECT_EQ(client.call("auth.login", input, true, "pre-auth/query")["d"], session["d"]);
    // From here on the queries carry the session, both inside the envelope and in the header.
    client.session = session["d"]["s"];
    EXPECT_EQ(client.call("user.info", Json::object())["d"]["u"]["email"], "a@example.com");
    for (const char* action : {"user.sub", "system.caps", "device.list", "notice.list", "entry.pool"})
        EXPECT_EQ(client.call(action, Json::object())["c"], 0) << action;
    const Json rules = client.call("user.routing_rules", {{"accept_formats", {"rlrb-v1", "json"}}})["d"];
    // Only the path is used, since fetch() puts the origin before it.
    const QUrl pack(QString::fromStdString(rules["url"].get<std::string>()));
    const QByteArray bytes = client.fetch(pack.path(), {});
    EXPECT_EQ(CryptoService::sha256(bytes).toHex().toStdString(), rules["sha256"].get<std::string>());
    EXPECT_TRUE(bytes.startsWith("RLRB"));
    // A wrong password and a repeated sign-in are ordinary behaviour and have not been noted as
    // complaints.
    EXPECT_EQ(service.complaints(), std::vector<std::string>());

    // The envelope of the last call is sent unchanged. It is refused with a plain code, outside
    // any envelope.
    const Json replayed = client.send(QStringLiteral("/api/v3/client/query"), client.last);
    EXPECT_EQ(replayed["code"], 1003);
    // The operation id is still that of the successful sign-in, but the input differs, so this is
    // no repetition and gets 4090. Together with the resent envelope it makes two complaints.
    const Json other =
        client.call("auth.login", {{"e", "b@example.com"}, {"k", "x"}}, true, "pre-auth/query");
    EXPECT_EQ(other["c"], 4090);
    EXPECT_EQ(service.complaints().size(), 2U);

    service.control({{"event", "kick_device"}});
    // The session that worked above is refused once the device has been kicked.
    EXPECT_EQ(client.call("user.info", Json::object())["c"], 3002);
}

TEST(StandInService, KnowsItsClientsAfterARestart) {
    const QTemporaryDir folder;
    standin::ServiceOptions options{.folder = folder.path().toStdString()};
    auto service = std::make_unique<standin::Service>(options);
    service->control({{"event", "add_account"}, {"email", "a@example.com"}, {"password", "correct horse"}});
    RawClient client(*service);
    client.registerKey();
    client.startOperation();
    const Json input = {{"e", "a@example.com"}, {"k", "correct horse"}};
    client.session = client.call("auth.login", input, true, "pre-auth/query")["d"]["s"];

    // The client keeps the origin it was made with, so the second service must listen on the same
    // port.
    options.port = static_cast<std::uint16_t>(QUrl(QString::fromStdString(service->origin())).port());
    // The first service has to be gone before the second is made. A plain assignment would build
    // the new one while the old one still held the port.
    service.reset();
    service = std::make_unique<standin::Service>(options);
    // The client still uses its old key, session and root certificate, so the new service must
    // have found all of these in the folder.
    EXPECT_EQ(client.call("user.info", Json::object())["c"], 0);
}

} // namespace vossik

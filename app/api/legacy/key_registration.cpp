#include "api/legacy/key_registration.h"

#include "api/action_catalogue.h"
#include "base/text.h"
#include "foundation/product_settings.h"
#include "foundation/redaction.h"

namespace vossik {

namespace {

using namespace std::chrono_literals;

constexpr std::int64_t never = std::numeric_limits<std::int64_t>::max();

class CredentialRefused final : public Error {
public:
    using Error::Error;
};

// It has too much to do.
class ServiceBusy final : public Error {
public:
    using Error::Error;
};

} // namespace

KeyRegistration::KeyRegistration(Services services)
    : m_services(std::move(services))
    , m_crypto(m_services.random, m_services.log)
    , m_pair(m_services.storage, m_services.preferences, m_services.log) {}

Task<IdentityKey> KeyRegistration::ensureKey(bool isForced, std::optional<QString> qrToken) {
    const Attempt attempt{{20s, 3}, std::move(qrToken)};
    return isForced ? m_registering.run([=, this] { return registerKey(attempt); }) : obtain(attempt);
}

Task<IdentityKey> KeyRegistration::firstKey() {
    return obtain({{12s, 0}, {}});
}

Task<IdentityKey> KeyRegistration::obtain(Attempt attempt) {
    if (m_key && isGood(*m_key))
        co_return *m_key;
    co_return co_await m_obtaining.run([=, this] { return obtainNow(attempt); });
}

Task<IdentityKey> KeyRegistration::obtainNow(Attempt attempt) {
    try {
        co_return co_await m_registering.run([=, this] { return registerKey(attempt); });
    } catch (const Error&) {
        log(QStringLiteral("Failed to fetch key from API: ") + redactSensitiveText(std::current_exception()));
    }
    const std::optional<IdentityKey> stored = co_await readStored();
    co_return stored ? *stored : co_await makeLocal();
}

// --- What the client holds ---

Task<std::optional<IdentityKey>> KeyRegistration::readStored() {
    const std::optional<QByteArray> bytes = co_await m_services.storage.readBytes(storedNames::masterKey);
    std::optional<QString> text = co_await m_services.storage.read(storedNames::keyInfo);
    if (!text)
        text = co_await m_services.storage.read(storedNames::keyId);
    const Json info = (text ? parseJson(*text) : std::nullopt).value_or(Json());
    const QString id = textOf(member(info, "key_id")).value_or(QString());
    if (!bytes || bytes->size() != aesKeySize || id.isEmpty() || textOf(member(info, "source")) != u"remote")
        co_return std::nullopt;
    const IdentityKey key{id, *bytes, intOf(member(info, "expires_at")).value_or(never)};
    const bool isKeyPrivate = boolOf(member(info, "is_private")) == true;
    if (!isGood(key) || (!isKeyPrivate && m_services.isPrivate(addresses().value(0))))
        co_return std::nullopt;
    m_key = key;
    m_isKeyPrivate = isKeyPrivate;
    co_return key;
}

Task<IdentityKey> KeyRegistration::makeLocal() {
    const IdentityKey key{QStringLiteral("local_%1_%2")
                              .arg(unixSeconds(m_services.clock.now()))
                              .arg(QLatin1StringView(m_services.random.bytes(8).toHex())),
                          m_services.random.bytes(aesKeySize), never};
    co_await store(key, "local", {}, true);
    co_return key;
}

Task<> KeyRegistration::store(IdentityKey key, const char* source, std::optional<std::int64_t> expiry,
                              bool isKeyPrivate) {
    SecureStorageService& storage = m_services.storage;
    co_await storage.writeBytes(storedNames::masterKey, key.bytes);
    co_await storage.write(storedNames::keyId, jsonText({{"key_id", key.id},
                                                         {"source", source},
                                                         {"created_at", unixSeconds(m_services.clock.now())},
                                                         {"expires_at", expiry ? Json(*expiry) : Json()},
                                                         {"is_private", isKeyPrivate}}));
    // The same record under an older name, which is read first.
    co_await storage.remove(storedNames::keyInfo);
    co_await storage.write(storedNames::aesKeyHash, CryptoService::sha256Text(key.bytes));
    log(QStringLiteral("aes_key_hash computed and cached"));
}

Task<> KeyRegistration::saveRefreshCredential(QString credential) {
    if (credential.isEmpty()) {
        co_await m_services.storage.remove(storedNames::refreshCredential);
        log(QStringLiteral("Refresh credential cleared"));
    } else {
        co_await m_services.storage.write(storedNames::refreshCredential, credential);
        log(QStringLiteral("Refresh credential saved (length=%1)").arg(credential.size()));
    }
}

Task<> KeyRegistration::forget() {
    m_key.reset();
    for (const StoredName& name :
         {storedNames::masterKey, storedNames::keyId, storedNames::keyTimestamp, storedNames::keyInfo})
        co_await m_services.storage.remove(name);
}

// --- What the service gives ---

// Who answers in clear may be anybody, and would know the key. So where any other address is known, none in
// clear is asked for keys, even if no other answers. Those of which nobody knows who has named them come
// last: there may be no other way.
QStringList KeyRegistration::addresses() const {
    QStringList privateOnes;
    QStringList inClear;
    QStringList doubtful;
    for (const QString& address : m_services.addresses())
        (m_services.isPrivate(address) ? privateOnes : isSecure(address) ? doubtful : inClear) += address;
    const QStringList secure = privateOnes + doubtful;
    return secure.isEmpty() ? inClear : secure;
}

Task<IdentityKey> KeyRegistration::registerKey(Attempt attempt) {
    constexpr std::uint64_t pauses[] = {5000, 15'000, 45'000}; // milliseconds
    const auto addresses = std::make_shared<QStringList>(this->addresses());
    for (std::size_t i = 0;; ++i) {
        try {
            co_return co_await registerOnce(attempt, addresses);
        } catch (const ServiceBusy&) {
            if (i == attempt.patience.retries)
                throw;
        }
        const std::chrono::milliseconds pause(pauses[i] + m_services.random.below(pauses[i] / 2));
        log(QStringLiteral("Key exchange rate limited (429), retrying in %1ms (attempt %2/%3)")
                .arg(pause.count())
                .arg(i + 1)
                .arg(attempt.patience.retries));
        co_await m_services.clock.sleep(pause);
    }
}

// Fails with a ServiceBusy when one is, whatever is wrong with the others: it may give a key later. Only
// those that are busy then stay in the list.
Task<IdentityKey> KeyRegistration::registerOnce(Attempt attempt, std::shared_ptr<QStringList> candidates) {
    const QStringList addresses = std::exchange(*candidates, {});
    const std::shared_ptr<AddressReports> reports = m_services.reports();
    int transportFailures = 0;
    int dnsFailures = 0;
    std::exception_ptr busy;
    std::exception_ptr failure;
    for (qsizetype i = 0; i < addresses.size(); ++i) {
        const QString place = QStringLiteral("%1/%2").arg(i + 1).arg(addresses.size());
        try {
            const IdentityKey key = co_await registerAt(addresses[i], attempt);
            if (transportFailures > 0)
                log(QStringLiteral("key/register succeeded on candidate %1 after %2 transport failure(s) on "
                                   "prior candidates")
                        .arg(place)
                        .arg(transportFailures));
            co_return key;
        } catch (const ServiceBusy&) {
            busy = std::current_exception();
            candidates->append(addresses[i]);
            continue;
        } catch (const Error&) {
            // Also when it refuses: nobody vouches for what comes before there is a key.
            failure = std::current_exception();
        }
        reports->failed(addresses[i]);
        transportFailures += isNetworkFailure(failure);
        dnsFailures += isDnsFailure(failure);
        if (i + 1 < addresses.size())
            log(QStringLiteral("key/register transport failure on candidate %1: %2. Trying next candidate.")
                    .arg(place, redactSensitiveText(failure)));
    }
    if (transportFailures > 0)
        log(QStringLiteral("key/register exhausted %1 candidates with %2 transport failure(s) (%3 DNS-class)")
                .arg(addresses.size())
                .arg(transportFailures)
                .arg(dnsFailures));
    if (!failure && !busy)
        throw StateError(QStringLiteral("No middleware available"));
    std::rethrow_exception(busy ? busy : failure);
}

Task<IdentityKey> KeyRegistration::registerAt(QString address, Attempt attempt) {
    attempt.sendsCredential = m_services.isPrivate(address);
    try {
        const Json data = co_await post(address, attempt);
        co_return co_await accept(address, data);
    } catch (const CredentialRefused&) {
        if (!attempt.sendsCredential)
            throw;
    }
    co_await saveRefreshCredential({});
    attempt.sendsCredential = false;
    log(QStringLiteral("4007 invalid refresh credential — cleared local copy, retrying without credential"));
    const Json data = co_await post(address, attempt);
    co_return co_await accept(address, data);
}

Task<Json> KeyRegistration::bodyOf(QString address, Attempt attempt) {
    Json body = {{"device_id", co_await m_services.deviceId()},
                 {"public_key", encodeRsaPublicKeySpki((co_await m_pair.get()).publicKey)},
                 {"client_version", product::version.toString()},
                 {"platform", "windows"}};
    if (attempt.qrToken && m_services.isPrivate(address))
        body["qr_token"] = *attempt.qrToken;
    if (attempt.sendsCredential)
        if (const auto credential = co_await m_services.storage.read(storedNames::refreshCredential);
            credential && !credential->isEmpty())
            body["refresh_credential"] = *credential;
    co_return body;
}

// Gives the data of the service's answer.
Task<Json> KeyRegistration::post(QString address, Attempt attempt) {
    Json body = co_await bodyOf(address, attempt);
    body["timestamp"] = unixSeconds(m_services.clock.now());
    HttpRequest request =
        HttpRequest::postJson(QUrl(address + QLatin1StringView(apiPath::legacyKeyRegister)), body,
                              {{QStringLiteral("X-Device-ID"), *textOf(member(body, "device_id"))},
                               {QStringLiteral("X-Airport-ID"), m_services.airport.effectiveAirportId()}});
    request.timeLimit = attempt.patience.limit;
    // The body holds a secret that belongs to this address alone.
    request.followsRedirects = false;
    const HttpResponse response = co_await m_services.http.send(std::move(request));
    if (response.status == 429)
        throw ServiceBusy(QStringLiteral("Key exchange rate limited"));
    if (response.status != 200)
        throw StateError(QStringLiteral("Key registration failed: %1").arg(response.status));
    const Json answer = parseJson(response.body).value_or(Json());
    const std::optional<std::int64_t> code = intOf(member(answer, "code"));
    if (!code)
        throw FormatError(QStringLiteral("Invalid response format"));
    if (*code == 4007)
        throw CredentialRefused(QStringLiteral("Key registration error: invalid refresh credential (4007) "
                                               "persisted on credential-less retry"));
    if (*code != 0)
        throw StateError(QStringLiteral("Key registration error: ") +
                         textOf(member(answer, "message")).value_or(QString()));
    const Json* data = member(answer, "data");
    if (!data || !data->is_object())
        throw FormatError(QStringLiteral("Invalid data format"));
    co_return *data;
}

Task<IdentityKey> KeyRegistration::accept(QString address, Json data) {
    const QByteArray encrypted = textOf(member(data, "encrypted_key")).value_or(QString()).toUtf8();
    const QByteArray bytes = m_crypto.rsaOaepDecrypt(decodeBase64(encrypted).value_or(QByteArray()),
                                                     (co_await m_pair.get()).privateKey);
    if (bytes.size() != aesKeySize)
        throw FormatError(
            QStringLiteral("Key registration returned a %1-byte AES key; expected 32").arg(bytes.size()));
    const std::optional<std::int64_t> expiry = intOf(member(data, "expires_at"));
    const IdentityKey key{textOf(member(data, "key_id")).value_or(QString()), bytes, expiry.value_or(never)};
    if (key.id.isEmpty())
        throw FormatError(QStringLiteral("Key registration returned no key identifier"));
    const bool isKeyPrivate = m_services.isPrivate(address);
    co_await store(key, "remote", expiry, isKeyPrivate);
    m_key = key;
    m_isKeyPrivate = isKeyPrivate;
    // Anybody on the way could have written these two where the answer came in clear.
    const std::optional<QString> credential = textOf(member(data, "refresh_credential"));
    if (credential && isKeyPrivate)
        co_await saveRefreshCredential(trimmed(*credential));
    if (const Json* config = member(data, "service_config"); config && config->is_object() && isKeyPrivate)
        co_await m_services.applyConfig(*config);
    co_return key;
}

} // namespace vossik

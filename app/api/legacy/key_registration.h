// Gets the key that seals the client's messages from a service that does not speak the new contract yet.
#pragma once

#include "api/encrypted_http_client.h"
#include "api/legacy/installation_key_pair.h"
#include "api/legacy/middleware_node.h"
#include "foundation/airport_config.h"
#include "foundation/http_client.h"
#include "identity/legacy_identity.h"

namespace vossik {

class KeyRegistration final : public LegacyKeys {
public:
    struct Services {
        HttpClient& http;
        SecureStorageService& storage;
        const PreferencesStore& preferences;
        const AirportConfig& airport;
        std::function<Task<QString>()> deviceId;
        std::function<QStringList()> addresses; // of the service, the best first
        // Nobody on the way can read what goes there, nor have named the address.
        std::function<bool(const QString& address)> isPrivate;
        std::function<std::shared_ptr<AddressReports>()> reports;
        // Takes the airport's configuration that may come with a key.
        std::function<Task<>(Json)> applyConfig;
        Clock& clock;
        RandomSource& random;
        LogLine log;
    };
    explicit KeyRegistration(Services services);

    // Fails only with true, which asks for a new key. Else the client makes a key itself when the service
    // cannot be reached: with it each request finds out whether the service is back.
    Task<IdentityKey> ensureKey(bool isForced, std::optional<QString> qrToken) override;
    // The same for a start, which has less patience.
    Task<IdentityKey> firstKey();
    // Nobody on the way can know the present key, or have put his own in its place.
    bool isKeyPrivate() const { return m_isKeyPrivate; }

    Task<> dropOldForm() { return m_pair.dropOldForm(); }
    // The keys on the disk belong to another airport.
    Task<> forget();

private:
    struct Patience {
        std::chrono::milliseconds limit; // for each address
        std::size_t retries;             // when those that could give a key have too much to do
    };
    struct Attempt {
        Patience patience;
        std::optional<QString> qrToken;
        bool sendsCredential = true;
    };

    Task<IdentityKey> obtain(Attempt attempt);
    Task<IdentityKey> obtainNow(Attempt attempt);
    Task<std::optional<IdentityKey>> readStored();
    Task<IdentityKey> makeLocal();
    QStringList addresses() const;
    Task<IdentityKey> registerKey(Attempt attempt);
    Task<IdentityKey> registerOnce(Attempt attempt, std::shared_ptr<QStringList> candidates);
    Task<IdentityKey> registerAt(QString address, Attempt attempt);
    Task<Json> post(QString address, Attempt attempt);
    Task<Json> bodyOf(QString address, Attempt attempt);
    Task<IdentityKey> accept(QString address, Json data);
    // An empty one removes what is stored.
    Task<> saveRefreshCredential(QString credential);
    Task<> store(IdentityKey key, const char* source, std::optional<std::int64_t> expiry, bool isKeyPrivate);
    bool isGood(const IdentityKey& key) const { return key.expiresAt > unixSeconds(m_services.clock.now()); }
    void log(const QString& line) const { m_services.log(QStringLiteral("[KeyManager] ") + line); }

    const Services m_services;
    const CryptoService m_crypto;
    InstallationKeyPair m_pair;
    std::optional<IdentityKey> m_key; // that the service gave
    bool m_isKeyPrivate = false;
    SingleFlight<IdentityKey> m_obtaining;
    SingleFlight<IdentityKey> m_registering;
};

} // namespace vossik

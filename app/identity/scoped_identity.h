// The identity of a client, in one record for each airport and device, so that key and session change
// together. What changes something at the service is repeated until its outcome is stored.
#pragma once

#include "identity/client_identity.h"

namespace vossik {

class KeyOperations;

class ScopedIdentity final : public ClientIdentity {
public:
    ScopedIdentity(IdentityStorage& identityStorage, SecureStorageService& storage,
                   InstallationIdentifier& device, const AirportConfig& airport,
                   const SessionGeneration& session, KeyServer& server, Clock& clock, RandomSource& random,
                   LogLine log);
    ~ScopedIdentity() override;

    Task<IdentityKey> ensureIdentityKey(bool force = false) override;
    Task<RequestAuthority> identityRequestContext(bool isForSession) override;
    Task<std::optional<KeyBundle>> readSessionBundle() override;
    Task<> commitSignIn(RequestScope current, SignedInAccount account,
                        std::optional<CompletedAuthOperation> operation = {}) override;
    Task<> commitSignOut(RequestScope current, std::optional<CompletedAuthOperation> operation = {}) override;
    Task<> clearTheWay() override;

private:
    Task<IdentityKey> ensureKey(bool force);
    Task<> settleAuthOperation(DeviceScope scope, std::optional<KeyBundle> bundle, bool isKeyRefused);
    Task<> operateKey(DeviceScope scope, std::optional<KeyBundle> bundle, RequestScope current);
    Task<> dropRefreshCredential(DeviceScope scope);
    Task<std::optional<KeyBundle>> readSessionBundle(DeviceScope scope);
    Task<> changeBundle(std::function<void(KeyBundle&)> change);
    Task<bool> isReadable(IdentitySlot slot, DeviceScope scope);

    IdentityStorage& m_identityStorage;
    SecureStorageService& m_storage;
    const AirportConfig& m_airport;
    const SessionGeneration& m_session;
    Clock& m_clock;
    const LogLine m_log;
    const std::unique_ptr<KeyOperations> m_operations;
    Lock m_lock;       // of the key
    QString m_givenId; // of the key that was given last
};

} // namespace vossik

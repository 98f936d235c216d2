// The identity of a client whose service does not speak the new contract. Key and session lie in records of
// their own, where older releases have them too.
#pragma once

#include "identity/client_identity.h"

namespace vossik {

// Where such a client has its key from.
class LegacyKeys {
public:
    virtual ~LegacyKeys() = default;
    // As ClientIdentity::ensureIdentityKey(). The service may learn of the QR code that the client signs in
    // with.
    virtual Task<IdentityKey> ensureKey(bool force, std::optional<QString> qrToken) = 0;
};

class LegacyIdentity final : public ClientIdentity {
public:
    LegacyIdentity(SecureStorageService& storage, InstallationIdentifier& device,
                   const AirportConfig& airport, LegacyKeys& keys);

    Task<IdentityKey> ensureIdentityKey(bool force = false) override;
    // Without the key.
    Task<std::optional<KeyBundle>> readSessionBundle() override;
    Task<> commitSignIn(RequestScope current, SignedInAccount account,
                        std::optional<CompletedAuthOperation> operation = {}) override;
    Task<> commitSignOut(RequestScope current, std::optional<CompletedAuthOperation> operation = {}) override;
    Task<> clearTheWay() override;

private:
    SecureStorageService& m_storage;
    LegacyKeys& m_keys;
    Lock m_session;
};

} // namespace vossik

#include "identity/legacy_identity.h"

#include "identity/key_bundle.h"

namespace vossik {

LegacyIdentity::LegacyIdentity(SecureStorageService& storage, InstallationIdentifier& device,
                               const AirportConfig& airport, LegacyKeys& keys)
    : ClientIdentity(device, airport)
    , m_storage(storage)
    , m_keys(keys) {}

Task<IdentityKey> LegacyIdentity::ensureIdentityKey(bool force) {
    return m_keys.ensureKey(force, currentQrToken());
}

Task<std::optional<KeyBundle>> LegacyIdentity::readSessionBundle() {
    KeyBundle bundle{.scope = co_await deviceScope()};
    bundle.accountOwner = (co_await m_storage.read(storedNames::userId)).value_or(QString());
    bundle.sessionToken = co_await m_storage.read(storedNames::authV2SessionToken);
    if (bundle.sessionToken && bundle.sessionToken->isEmpty())
        bundle.sessionToken.reset();
    co_return bundle;
}

// The token comes last: whoever finds one finds its owner too.
Task<> LegacyIdentity::commitSignIn(RequestScope current, SignedInAccount account,
                                    std::optional<CompletedAuthOperation> /*operation*/) {
    const Lock::Guard guard = co_await m_session.acquire();
    current.ensureCurrent();
    co_await m_storage.remove(storedNames::authV2SessionToken);
    co_await m_storage.write(storedNames::userId, account.owner);
    if (account.refreshCredential)
        co_await m_storage.write(storedNames::refreshCredential, *account.refreshCredential);
    current.ensureCurrent();
    co_await m_storage.write(storedNames::authV2SessionToken, account.sessionToken);
}

Task<> LegacyIdentity::commitSignOut(RequestScope current,
                                     std::optional<CompletedAuthOperation> /*operation*/) {
    const Lock::Guard guard = co_await m_session.acquire();
    current.ensureCurrent();
    co_await m_storage.remove(storedNames::authV2SessionToken);
    co_await m_storage.remove(storedNames::refreshCredential);
}

// A value that cannot be opened reads as absent here, and the next one takes its place.
Task<> LegacyIdentity::clearTheWay() {
    return m_storage.ensureInitialized();
}

} // namespace vossik

#include "identity/client_identity.h"

#include "identity/key_bundle.h"

namespace vossik {

Task<DeviceScope> ClientIdentity::deviceScope() {
    const QString airportId = m_airport.effectiveAirportId();
    co_return DeviceScope{airportId, co_await deviceId()};
}

Task<std::optional<QString>> ClientIdentity::readSessionToken() {
    const std::optional<KeyBundle> bundle = co_await readSessionBundle();
    co_return bundle ? bundle->sessionToken : std::nullopt;
}

Task<std::optional<QString>> ClientIdentity::readAccountOwner() {
    const std::optional<KeyBundle> bundle = co_await readSessionBundle();
    if (!bundle || bundle->accountOwner.isEmpty())
        co_return std::nullopt;
    co_return bundle->accountOwner;
}

Task<RequestAuthority> ClientIdentity::identityRequestContext(bool isForSession) {
    RequestAuthority authority{.key = co_await ensureIdentityKey()};
    if (isForSession) {
        authority.sessionToken = (co_await readSessionToken()).value_or(QString());
        authority.accountOwner = (co_await readAccountOwner()).value_or(QString());
    }
    co_return authority;
}

} // namespace vossik

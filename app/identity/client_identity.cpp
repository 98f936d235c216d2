#include "identity/client_identity.h"

#include "identity/key_bundle.h"

namespace vossik {

Task<DeviceScope> ClientIdentity::deviceScope() {
    const QString airportId = m_airport.effectiveAirportId();
    co_return DeviceScope{airportId, co_await deviceId()};
}

Task<std::optional<QString>> ClientIdentity::readSessionToken() {
    const std::optional<KeyBundle> bundle = co_await readBundle();
    co_return bundle ? bundle->sessionToken : std::nullopt;
}

Task<std::optional<QString>> ClientIdentity::readAccountOwner() {
    const std::optional<KeyBundle> bundle = co_await readBundle();
    if (!bundle || bundle->accountOwner.isEmpty())
        co_return std::nullopt;
    co_return bundle->accountOwner;
}

} // namespace vossik

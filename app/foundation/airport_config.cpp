/*
 * Holds the present airport's profile together with the address that served it, and hands each
 * profile that is set to the listeners. The overloads that take an address store it first, so a
 * listener that asks for serviceOrigin already finds the new one.
 */
#include "foundation/airport_config.h"

#include "foundation/product_settings.h"

namespace vossik {

void AirportConfig::setConfig(AirportProfile profile) {
    m_current = profile;
    m_updates.emit(profile);
}

void AirportConfig::acceptConfig(AirportProfile profile, QString serviceOrigin) {
    // The contract tells what the service takes, not which airport it is.
    const auto documentOf = [](AirportProfile whole) {
        whole.providerV3Contract.reset();
        whole.providerApiSelection.reset();
        return whole;
    };
    const bool isSame =
        m_current && m_serviceOrigin == serviceOrigin && documentOf(*m_current) == documentOf(profile);
    m_serviceOrigin = std::move(serviceOrigin);
    // Adds 1 for a change and 0 for a repeat, so a mere refresh does not make running work look
    // outdated.
    m_generation += !isSame;
    setConfig(std::move(profile));
}

void AirportConfig::setConfig(AirportProfile profile, QString serviceOrigin) {
    m_serviceOrigin = std::move(serviceOrigin);
    setConfig(std::move(profile));
}

void AirportConfig::clearConfig() {
    m_current.reset();
    m_serviceOrigin.clear();
}

// The address counts only while the stored profile belongs to the effective airport; once another
// airport is chosen, there is none until a matching profile is set.
std::optional<QString> AirportConfig::serviceOrigin() const {
    const bool isOfThisAirport = m_current && m_current->airportId == effectiveAirportId();
    return isOfThisAirport && !m_serviceOrigin.isEmpty() ? std::optional(m_serviceOrigin) : std::nullopt;
}

Subscription AirportConfig::listen(std::function<void(const AirportProfile&)> listener) {
    return m_updates.listen(std::move(listener));
}

QString AirportConfig::effectiveAirportId() const {
    return m_currentAirportId.isEmpty() ? product::defaultAirportId.toString() : m_currentAirportId;
}

CachedAirportConfig::CachedAirportConfig(Json config, std::chrono::system_clock::time_point obtainedAt)
    : m_config(std::move(config))
    , m_obtainedAt(obtainedAt) {}

} // namespace vossik

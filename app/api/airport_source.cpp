#include "api/airport_source.h"

namespace vossik {

AirportSource::AirportSource(std::optional<ClientBootstrapTransportMode> transportMode,
                             AirportConfig& airport, ProviderSelection& selection,
                             SecureStorageService& storage, std::function<Task<QString>()> readDeviceId,
                             LogLine log)
    : m_transportMode(transportMode)
    , m_airport(airport)
    , m_selection(selection)
    , m_storage(storage)
    , m_readDeviceId(std::move(readDeviceId))
    , m_log(std::move(log)) {}

Task<> AirportSource::restoreRuntimeAirportId() {
    if (!m_airport.currentAirportId().isEmpty())
        co_return;
    try {
        const std::optional<QString> stored = co_await m_storage.read(storedNames::runtimeAirportId);
        if (m_airport.currentAirportId().isEmpty())
            m_airport.setCurrentAirportId(stored.value_or(QString()));
    } catch (const Error& failure) {
        log(QStringLiteral("Restore runtime airport failed: ") + failure.text());
    }
}

Task<AirportProfile> AirportSource::withSelection(AirportProfile profile, std::optional<Json> contract) {
    profile.providerV3Contract.reset();
    profile.providerApiSelection.reset();
    if (!contract)
        co_return profile;
    try {
        Json selection =
            co_await m_selection.providerV3Decision(contract, profile.airportId, co_await m_readDeviceId());
        log(QStringLiteral("V3 client contract published: provider_api=") +
            textOf(member(selection, "decision")).value_or(QString()));
        profile.providerV3Contract = std::move(contract);
        // Without a core nothing is decided: the next change asks again.
        if (textOf(member(selection, "reason_code")) != u"provider_v3_core_contract_unavailable")
            profile.providerApiSelection = std::move(selection);
    } catch (const Error& failure) {
        log(QStringLiteral("V3 client contract enrichment skipped: ") + failure.typeName());
    }
    co_return profile;
}

} // namespace vossik

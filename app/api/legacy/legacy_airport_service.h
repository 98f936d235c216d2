// Finds the airport where its service does not speak the new contract yet.
#pragma once

#include "api/airport_source.h"
#include "api/legacy/api_domain_manager.h"

namespace vossik {

// The last configuration is kept on the disk: with it a start does not wait for the service.
class LegacyAirportService final : public AirportSource {
public:
    struct Services {
        AirportConfig& airport;
        ProviderSelection& selection;
        SecureStorageService& storage;
        HttpClient& http;
        ApiDomainManager& domains;
        std::function<Task<QString>()> deviceId;
        QStringList addresses; // that the client was built with, the first one first
        // The keys on the disk were made for another airport.
        std::function<Task<>()> forgetKeys;
        Clock& clock;
        LogLine log;
    };
    explicit LegacyAirportService(Services services);

    // What the disk has, so that the first screen already looks as the airport wants it.
    Task<> loadCachedConfig();
    Task<Outcome> ensureConfig() override;
    Task<Outcome> reload() override;
    // One that came with the answer to something else.
    Task<> applyConfigMap(Json config);

    Task<> ensureContract() override;
    void noteUnreachable(const QUrl&) override {}
    std::optional<ClientBootstrapFailure> lastBootstrapFailure() const override { return std::nullopt; }
    bool isServedFromCache() const override { return false; }

private:
    Task<Outcome> initialize();
    Task<Outcome> refresh();
    Task<std::optional<AirportProfile>> readCached();
    Task<> leaveAirport(QString cachedId);
    Task<AirportProfile> fetchConfig();
    Task<AirportProfile> fetchFrom(QString address);
    Task<Json> fetch(QString address, std::string_view path, qsizetype largest);
    Task<std::optional<Json>> fetchContract(QString address);
    Task<> save(AirportProfile profile);
    void accept(const AirportProfile& profile);

    const Services m_services;
    std::optional<AirportProfile> m_cached;
    QString m_servedBy; // of the addresses
    bool m_watchesDomains = false;
    SingleFlight<Outcome> m_initializing;
    SingleFlight<Outcome> m_refreshing;
};

} // namespace vossik

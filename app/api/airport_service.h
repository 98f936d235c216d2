// Finds the airport that the client serves: its configuration and the address that its requests go to.
#pragma once

#include "api/bootstrap_client.h"
#include "api/provider_selection.h"
#include "foundation/secure_storage.h"
#include "identity/request_scope.h"

namespace vossik {

// What it finds stands in AirportConfig. The last good configuration is kept on the disk for a start without
// a network.
class AirportService {
public:
    // None when all went well.
    using Outcome = std::optional<AirportConfigError>;

    // The device's identifier may be empty. Without the mode `v3Required` every attempt fails.
    AirportService(std::optional<ClientBootstrapTransportMode> transportMode, AirportConfig& airport,
                   BootstrapClient& bootstrap, ProviderSelection& selection, SecureStorageService& storage,
                   std::function<Task<QString>()> readDeviceId, Clock& clock, LogLine log);

    std::optional<ClientBootstrapTransportMode> transportMode() const { return m_transportMode; }

    // As reload(), unless the configuration from the disk had to do: then it does.
    Task<Outcome> ensureConfig();
    // Asks the service. At the first start a failed attempt is repeated twice. The present configuration
    // stays unless the service itself takes it away. Callers side by side share one run.
    Task<Outcome> reload();
    // A request to this address found no way. If it is the service's, another one may serve.
    void noteUnreachable(const QUrl& url);
    // Without its contract the service takes no changes. Asks for it once more if it did not come with the
    // configuration.
    Task<> ensureContract();

    // How the last attempt failed, if it did for a reason of the service or the network.
    std::optional<ClientBootstrapFailure> lastFailure() const { return m_lastFailure; }
    // The configuration in force is the one from the disk, because the network failed.
    bool isServedFromCache() const { return m_isServedFromCache; }

private:
    // Overtaken when a later one begins or another airport is chosen.
    struct Attempt {
        std::uint64_t number;
        QString airportId;
    };

    Task<Outcome> bootstrapWithRetry();
    Task<Outcome> bootstrapOnce();
    Task<Outcome> accept(Attempt attempt, BootstrapClient::Result result);
    Task<> fetchMissingContract();
    Task<AirportProfile> withSelection(AirportProfile profile, std::optional<Json> contract);
    Task<bool> acceptCached(Attempt attempt, ClientBootstrapFailure failure);
    Task<std::optional<BootstrapClient::Result>> readCache();
    Task<> writeCache(Attempt attempt, std::optional<BootstrapClient::Result> result);
    Outcome fail(const Attempt& attempt, AirportConfigError error, const QString& detail,
                 std::optional<ClientBootstrapFailure> failure = {});
    bool isCurrent(const Attempt& attempt) const;
    bool isFirst() const { return m_airport.generation() == 0 && !m_airport.current(); }
    void log(const QString& line) const { m_log(QStringLiteral("[AirportService] ") + line); }

    const std::optional<ClientBootstrapTransportMode> m_transportMode;
    AirportConfig& m_airport;
    BootstrapClient& m_bootstrap;
    ProviderSelection& m_selection;
    SecureStorageService& m_storage;
    const std::function<Task<QString>()> m_readDeviceId;
    Clock& m_clock;
    const LogLine m_log;

    SingleFlight<Outcome> m_bootstrapping;
    QString m_soughtAirportId; // by the run that is under way
    std::chrono::nanoseconds m_nextSearch{};
    SingleFlight<> m_negotiating;
    std::uint64_t m_latestAttempt = 0;
    std::optional<ClientBootstrapFailure> m_lastFailure;
    bool m_isServedFromCache = false;
    Serial m_cacheChanges;
    std::uint64_t m_latestCacheChange = 0;
};

} // namespace vossik

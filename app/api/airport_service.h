// Finds the airport by the service's public bootstrap.
#pragma once

#include "api/airport_source.h"
#include "api/bootstrap_client.h"
#include "identity/request_scope.h"

namespace vossik {

// The last good configuration is kept on the disk for a start without a network.
class AirportService final : public AirportSource {
public:
    // The device's identifier may be empty. Without the mode `v3Required` every attempt fails.
    AirportService(std::optional<ClientBootstrapTransportMode> transportMode, AirportConfig& airport,
                   BootstrapClient& bootstrap, ProviderSelection& selection, SecureStorageService& storage,
                   std::function<Task<QString>()> readDeviceId, Clock& clock, LogLine log);

    Task<Outcome> ensureConfig() override;
    // At the first start a failed attempt is repeated twice. Callers side by side share one run.
    Task<Outcome> reload() override;
    Task<> ensureContract() override;
    // If it is the service's, another one may serve: those behind it are asked first.
    void noteUnreachable(const QUrl& url) override;
    void noteNetworkChange() override { m_bootstrapping.forget(); }

    std::optional<ClientBootstrapFailure> lastBootstrapFailure() const override {
        return m_lastBootstrapFailure;
    }
    bool isServedFromCache() const override { return m_isServedFromCache; }

private:
    // Overtaken when a later one begins or another airport is chosen.
    struct Attempt {
        std::uint64_t number;
        QString airportId;
    };
    // What the disk has.
    struct Stored : BootstrapClient::Result {
        std::optional<std::int64_t> refusedSince = {}; // Unix seconds; none after a good answer
    };

    Task<Outcome> bootstrapWithRetry();
    Task<Outcome> bootstrapOnce(Attempt attempt);
    Attempt nextAttempt() { return {++m_bootstrapRequestSeq, m_airport.effectiveAirportId()}; }
    Task<Outcome> accept(Attempt attempt, BootstrapClient::Result result);
    Task<> fetchMissingContract();
    Task<bool> acceptCached(Attempt attempt, ClientBootstrapFailure failure);
    Task<bool> noteRefusal(Attempt attempt);
    Task<std::optional<Stored>> readCache();
    Task<> writeCache(Attempt attempt, std::optional<Stored> stored);
    Outcome fail(const Attempt& attempt, AirportConfigError error, const QString& detail,
                 std::optional<ClientBootstrapFailure> failure = {});
    bool isCurrent(const Attempt& attempt) const;
    bool isFirst() const { return m_airport.generation() == 0 && !m_airport.current(); }

    BootstrapClient& m_bootstrap;
    Clock& m_clock;

    SingleFlight<Outcome> m_bootstrapping;
    QString m_soughtAirportId; // by the run that is under way
    std::chrono::nanoseconds m_nextSearch{};
    SingleFlight<> m_negotiating;
    std::uint64_t m_bootstrapRequestSeq = 0;
    std::optional<ClientBootstrapFailure> m_lastBootstrapFailure;
    bool m_isServedFromCache = false;
    bool m_isContractKept = false; // from the disk, since the service did not give it
    Serial m_cacheOpChain;
    std::uint64_t m_cacheOpSeq = 0;
};

} // namespace vossik

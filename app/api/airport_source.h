// Finds the airport that the client serves: its configuration and the address that its requests go to, which
// then stand in AirportConfig. There is one way for each form of the API that a service may speak.
#pragma once

#include "api/provider_selection.h"
#include "foundation/airport_config.h"
#include "foundation/secure_storage.h"

namespace vossik {

class AirportSource {
public:
    // None when all went well.
    using Outcome = std::optional<AirportConfigError>;

    virtual ~AirportSource() = default;

    std::optional<ClientBootstrapTransportMode> transportMode() const { return m_transportMode; }

    // Another airport than the one that the client was built for, if one was chosen. Comes before all else.
    Task<> restoreRuntimeAirportId();

    // As reload(), unless there is a configuration.
    virtual Task<Outcome> ensureConfig() = 0;
    // Asks the service. The present configuration stays unless the service itself takes it away.
    virtual Task<Outcome> reload() = 0;
    // Without its contract the service takes no changes. Asks for it once more if it did not come with the
    // configuration, and as long as the one that came lets none through.
    virtual Task<> ensureContract() = 0;
    // A request to this address found no way.
    virtual void noteUnreachable(const QUrl& url) = 0;
    // What is under way leads through the former network: whoever asks next does not wait for it.
    virtual void noteNetworkChange() {}

    // How the last attempt failed, if it did for a reason of the service or the network.
    virtual std::optional<ClientBootstrapFailure> lastBootstrapFailure() const = 0;
    // The configuration in force is the one from the disk, because the network failed.
    virtual bool isServedFromCache() const = 0;

protected:
    // The device's identifier may be empty.
    AirportSource(std::optional<ClientBootstrapTransportMode> transportMode, AirportConfig& airport,
                  ProviderSelection& selection, SecureStorageService& storage,
                  std::function<Task<QString>()> readDeviceId, LogLine log);

    // Adds the contract and what the core makes of it.
    Task<AirportProfile> withSelection(AirportProfile profile, std::optional<Json> contract);
    void log(const QString& line) const { m_log(QStringLiteral("[AirportService] ") + line); }

    const std::optional<ClientBootstrapTransportMode> m_transportMode;
    AirportConfig& m_airport;
    ProviderSelection& m_selection;
    SecureStorageService& m_storage;
    const std::function<Task<QString>()> m_readDeviceId;

private:
    const LogLine m_log;
};

} // namespace vossik

// The road to the service: finding it, telling it who the client is, and asking it.
#pragma once

#include "api/airport_key_server.h"
#include "api/airport_service.h"
#include "api/api_host_resolver.h"
#include "api/api_http_client.h"
#include "api/api_reality_service.h"
#include "api/direct_http_client.h"
#include "api/legacy/legacy_api_service.h"
#include "api/legacy/legacy_road.h"
#include "api/name_resolver.h"
#include "api/server_connector.h"
#include "engine/plugins/connectivity.h"
#include "engine/plugins/plugins.h"
#include "identity/device_fingerprint.h"
#include "identity/scoped_identity.h"
#include "shell/services/core_services.h"

namespace vossik {

struct ServiceRoad {
private:
    const ClientPlace& m_place;
    StorageServices& m_storage;
    CoreServices& m_core;
    Clock& m_clock = m_storage.clock;
    RandomSource& m_random = m_storage.random;
    const LogLine& m_log = m_storage.log;

public:
    // `reportWrongCertificate` is told of a server that is not the one it should be.
    ServiceRoad(const ClientPlace& place, const Plugins& plugins, StorageServices& storage,
                CoreServices& core, std::function<Task<>(Json)> reportWrongCertificate);

    AirportConfig airport;
    SessionGeneration session;
    Notifier<bool> isOnline;

    SecureSocketContextProvider trust;
    CertificatePinning pinning;
    NameResolver nameResolver{airport, m_clock, m_random, m_log};
    ServerConnector connector{[this](QString host) { return nameResolver.resolve(std::move(host)); },
                              trust,
                              pinning,
                              m_clock,
                              m_random,
                              m_log};
    ConnectionPool connections{
        [this](QUrl url, RequestDeadline deadline) { return connector.connect(url, deadline); }, m_clock,
        m_log};
    DirectHttpClient directHttp{connections, m_clock, m_log};
    ApiHostResolver hostResolver{[this](QString host) { return nameResolver.resolve(std::move(host)); },
                                 directHttp, product::dnsOverHttpsAddress.toString(), m_clock};
    NativeApiTransport coreTransport{m_core.bindings};
    ApiRealityService reality{product::apiTransportDocument.toString(),
                              product::defaultAirportId.toString(),
                              coreTransport,
                              [this](QString host, std::chrono::milliseconds limit) {
                                  return hostResolver.lookup(std::move(host), limit);
                              },
                              directHttp,
                              m_storage.secureStorage,
                              m_clock,
                              m_random};
    ApiHttpClient http{reality, directHttp, m_clock};
    Completer<> httpReady; // once requests can be sent

    // --- Who the client is for the service ---

    DeviceFingerprint fingerprint;
    InstallationIdentifier installation{m_storage.secureStorage, m_random,
                                        [this] { return fingerprint.machineIds(); }, m_log};
    IdentityStorage identityStorage{m_storage.secureStorage, m_storage.preferences, m_log};
    ProviderSelection selection{m_core.bindings, m_clock};
    // What takes the place of others where the service does not speak the new contract yet; null elsewhere.
    const std::unique_ptr<LegacyRoad> legacy = makeLegacyRoad();
    const bool isLegacy = legacy != nullptr;
    AirportKeyServer keyServer{http, airport, [this](const QString& address) { noteFailure(QUrl(address)); }};
    ScopedIdentity scopedIdentity{identityStorage,
                                  m_storage.secureStorage,
                                  installation,
                                  airport,
                                  session,
                                  keyServer,
                                  m_clock,
                                  m_random,
                                  m_log};
    ClientIdentity& identity = legacy ? static_cast<ClientIdentity&>(legacy->identity) : scopedIdentity;
    const std::function<Task<QString>()> readDeviceId = [this] { return identity.deviceId(); };

    // --- Requests ---

    KeyManager keys{[this](bool isForced) { return identity.ensureIdentityKey(isForced); }, m_clock, m_log};
    BootstrapClient bootstrap{http, m_clock, m_place.serviceAddresses};
    AirportService bootstrapAirport{m_place.transportMode,   airport,      bootstrap, selection,
                                    m_storage.secureStorage, readDeviceId, m_clock,   m_log};
    AirportSource& airportService = legacy ? static_cast<AirportSource&>(legacy->airport) : bootstrapAirport;
    EncryptedHttpClient encryptedHttp{
        {.http = http,
         .keys = keys,
         .airport = airport,
         .session = session,
         .deviceId = readDeviceId,
         .candidateBaseUrls = [this] { return serviceOrigins(); },
         .capabilityHeaders = [this] { return selection.capabilityHeaders(); },
         .clock = m_clock,
         .random = m_random,
         .log = m_log,
         .isLegacy = isLegacy,
         .reports = [this](const RequestScope& scope) { return makeReports(scope); }}};
    ClientMutationJournal mutationJournal{identityStorage};
    const std::function<Json()> geoCapabilities = [this] { return m_core.geo.geoCapsBlock(); };
    ClientMutationSender mutations{
        {.client = encryptedHttp,
         .journal = mutationJournal,
         .selection = selection,
         .airport = airport,
         .deviceId = readDeviceId,
         .authority = [this](bool isForSession) { return identity.identityRequestContext(isForSession); },
         .geoCapabilities = geoCapabilities,
         .clock = m_clock,
         .random = m_random}};

private:
    const std::unique_ptr<ApiService> m_api =
        makeApi({.client = encryptedHttp,
                 .mutations = mutations,
                 .selection = selection,
                 .airportService = airportService,
                 .airport = airport,
                 .session = session,
                 .deviceId = readDeviceId,
                 .sessionToken = [this] { return identity.readSessionToken(); },
                 .geoCapabilities = geoCapabilities,
                 .clock = m_clock});

public:
    ApiService& api = *m_api;

    // All that belong to the service, whichever of them answers now.
    QStringList serviceAddresses() const;
    // Those that the airport has named beside them; none where it names a single address.
    QStringList gateways() const;

private:
    std::unique_ptr<LegacyRoad> makeLegacyRoad();
    std::unique_ptr<ApiService> makeApi(ApiService::Services services) const;
    std::shared_ptr<AddressReports> makeReports(const RequestScope& scope);
    // Where requests go, the best first.
    QStringList serviceOrigins() const;
    // Nobody answers there, or not the service.
    void noteFailure(const QUrl& url);
    void forgetAddresses();

    const Connectivity& m_network;
    const Subscription m_connectivity;
    const Subscription m_appState;
    const Subscription m_unreachable;
};

// By what this machine is connected now.
std::vector<NetworkKind> networkKindsOf(const Connectivity& connectivity);

} // namespace vossik

/*
 * Sets up the client's way to the service and keeps it usable when the network changes. The
 * constructor subscribes to the plugins: a change of network drops idle connections and found
 * addresses, tells reality and airportService, and at last sets isOnline. Addresses that could not
 * be reached end in noteFailure. In legacy transport a LegacyRoad exists, and reports, api and
 * address lists turn to it; otherwise legacy is null and the plain answers hold.
 */
#include "shell/services/service_road.h"

#include "engine/plugins/device_identifier.h"
#include "engine/plugins/displays.h"
#include "engine/plugins/window_manager.h"

namespace vossik {

// An additional root counts in development builds alone. Elsewhere the parameter is not even read,
// hence the attribute that keeps the compiler quiet.
static SecureSocketContextProvider makeTrust(const LogLine& log,
                                             [[maybe_unused]] const QByteArray& additionalRoot) {
#ifdef VOSSIK_DEVELOPMENT
    if (!additionalRoot.isEmpty())
        return SecureSocketContextProvider(log, additionalRoot);
#endif
    return SecureSocketContextProvider(log);
}

// The fingerprints come as one text with commas: "AA, BB,,CC" gives AA, BB and CC.
static QStringList pinnedCertificates() {
    QStringList fingerprints;
    for (const QStringView fingerprint : product::pinnedCertificates.split(u',', Qt::SkipEmptyParts))
        fingerprints += fingerprint.trimmed().toString();
    return fingerprints;
}

// The names are passed as text to the legacy domains, so they are part of what those understand. A
// state outside the three gives an empty text.
static QString nameOf(LifecycleState state) {
    switch (state) {
    case LifecycleState::Resumed:
        return QStringLiteral("resumed");
    case LifecycleState::Inactive:
        return QStringLiteral("inactive");
    case LifecycleState::Hidden:
        return QStringLiteral("hidden");
    }
    return {};
}

// Only an explicit None means offline; an empty list counts as online.
static bool hasNetwork(const QList<ConnectivityKind>& kinds) {
    return !kinds.contains(ConnectivityKind::None);
}

std::vector<NetworkKind> networkKindsOf(const Connectivity& connectivity) {
    // The cast below carries the bare number over, so both enums have to count alike. The build
    // stops here if their values for wifi part.
    static_assert(int(NetworkKind::wifi) == int(ConnectivityKind::Wifi));
    std::vector<NetworkKind> kinds;
    for (const ConnectivityKind kind : connectivity.kinds.value())
        kinds.push_back(NetworkKind(kind));
    return kinds;
}

// What the plugins tell of this machine.
static DeviceFingerprint::Platform platformOf(const Plugins& plugins) {
    // Each capture binds to the plugin itself and not to the parameter, so the functions stay
    // valid after the return, for as long as the plugins live.
    return {.machineIdentifier = [&device = plugins.deviceIdentifier] { return device.machineIdentifier(); },
            .screenResolution = [&displays = plugins.displays] { return displays.resolution(); },
            .networkKinds = [&connectivity = plugins.connectivity] { return networkKindsOf(connectivity); }};
}

// The observers capture this and touch many members, so those have to exist before the first call
// and outlive the subscriptions. The order of declaration in the class decides that, not the order
// of this list.
ServiceRoad::ServiceRoad(const ClientPlace& place, const Plugins& plugins, StorageServices& storage,
                         CoreServices& core, std::function<Task<>(Json)> reportWrongCertificate)
    : m_place(place)
    , m_storage(storage)
    , m_core(core)
    , isOnline(hasNetwork(plugins.connectivity.kinds.value()))
    , trust(makeTrust(storage.log, place.serviceRoot))
    , pinning({QUrl(product::apiOrigin.toString()).host()}, pinnedCertificates(),
              std::move(reportWrongCertificate), storage.log)
    , fingerprint(storage.readMachine, platformOf(plugins), storage.log)
    , m_network(plugins.connectivity)
    , m_connectivity(plugins.connectivity.kinds.observe([this](const auto& kinds) {
        connections.closeIdle(); // they lead through the former network
        forgetAddresses();
        if (!kinds.contains(ConnectivityKind::Vpn))
            hostResolver.forget();
        // These two are told under a VPN as well, unlike the resolvers, which then keep what they
        // know.
        reality.noteNetworkChange();
        airportService.noteNetworkChange();
        // Comes last: whoever waits for the network, as the policy fetcher does, may ask again
        // right away and should not meet the connections and addresses of the former one.
        isOnline.set(hasNetwork(kinds));
    }))
    , m_appState(plugins.windowManager.lifecycleState.observe([this](LifecycleState state) {
        if (legacy)
            legacy->domains.setAppState(nameOf(state));
    }))
    , m_unreachable(http.listenForUnreachable([this](const QUrl& url) { noteFailure(url); })) {}

// Reached from the http listener and, without a legacy road, from the reports of makeReports as
// well.
void ServiceRoad::noteFailure(const QUrl& url) {
    forgetAddresses();
    airportService.noteUnreachable(url);
}

// Under a tunnel, what was found outside of it may be all that leads past it.
void ServiceRoad::forgetAddresses() {
    if (!m_network.kinds.value().contains(ConnectivityKind::Vpn))
        nameResolver.forget();
}

std::shared_ptr<AddressReports> ServiceRoad::makeReports(const RequestScope& scope) {
    // Holds the road by reference, so reports must not be used after the road is gone. The scope
    // matters to the legacy road alone.
    struct Failures final : AddressReports {
        explicit Failures(ServiceRoad& itsRoad)
            : road(itsRoad) {}
        void failed(const QString& address) override { road.noteFailure(QUrl(address)); }
        ServiceRoad& road;
    };
    return legacy ? legacy->reports(scope) : std::make_shared<Failures>(*this);
}

// Null in any other transport mode, which is what the rest of this class tests for. The api is
// reached through this and only when something is asked: makeApi looks at legacy to choose its
// type, so the legacy road has to be there before the api.
std::unique_ptr<LegacyRoad> ServiceRoad::makeLegacyRoad() {
    if (m_place.transportMode != ClientBootstrapTransportMode::legacy)
        return nullptr;
    return std::make_unique<LegacyRoad>(LegacyRoad::Services{
        .http = http,
        .storage = m_storage.secureStorage,
        .preferences = m_storage.preferences,
        .installation = installation,
        .airport = airport,
        .session = session,
        .selection = selection,
        .ask = [this](QString action,
                      Json parameters) { return api.request(std::move(action), std::move(parameters)); },
        .addresses = m_place.serviceAddresses,
        .clock = m_clock,
        .random = m_random,
        .log = m_log});
}

std::unique_ptr<ApiService> ServiceRoad::makeApi(ApiService::Services services) const {
    if (legacy)
        return std::make_unique<LegacyApiService>(std::move(services));
    return std::make_unique<ApiService>(std::move(services));
}

// Without a legacy road these are the configured addresses, whatever the airport says;
// serviceOrigins() is the one that follows the airport.
QStringList ServiceRoad::serviceAddresses() const {
    return legacy ? legacy->addresses() : m_place.serviceAddresses;
}

// Empty without a legacy road, so error texts and entry labels then have no gateways to work with.
QStringList ServiceRoad::gateways() const {
    QStringList urls;
    if (legacy)
        for (const MiddlewareNode& node : legacy->middlewares.nodes())
            urls += node.url;
    return urls;
}

QStringList ServiceRoad::serviceOrigins() const {
    if (legacy)
        return legacy->addresses();
    // No origin known gives an empty list, not a list with an empty text.
    const std::optional<QString> origin = airport.serviceOrigin();
    return origin ? QStringList(*origin) : QStringList();
}

} // namespace vossik

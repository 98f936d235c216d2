#include "shell/services/service_road.h"

#include "engine/plugins/connectivity.h"
#include "engine/plugins/device_identifier.h"
#include "engine/plugins/displays.h"

namespace vossik {

static SecureSocketContextProvider makeTrust(const LogLine& log,
                                             [[maybe_unused]] const QByteArray& additionalRoot) {
#ifdef VOSSIK_DEVELOPMENT
    if (!additionalRoot.isEmpty())
        return SecureSocketContextProvider(log, additionalRoot);
#endif
    return SecureSocketContextProvider(log);
}

static QStringList pinnedCertificates() {
    QStringList fingerprints;
    for (const QStringView fingerprint : product::pinnedCertificates.split(u',', Qt::SkipEmptyParts))
        fingerprints += fingerprint.trimmed().toString();
    return fingerprints;
}

static bool hasNetwork(const QList<ConnectivityKind>& kinds) {
    return kinds != QList{ConnectivityKind::None};
}

std::vector<NetworkKind> networkKindsOf(const Connectivity& connectivity) {
    static_assert(int(NetworkKind::wifi) == int(ConnectivityKind::Wifi));
    std::vector<NetworkKind> kinds;
    for (const ConnectivityKind kind : connectivity.kinds.value())
        kinds.push_back(NetworkKind(kind));
    return kinds;
}

// What the plugins tell of this machine.
static DeviceFingerprint::Platform platformOf(const Plugins& plugins) {
    return {.machineIdentifier = [&device = plugins.deviceIdentifier] { return device.machineIdentifier(); },
            .screenResolution = [&displays = plugins.displays] { return displays.resolution(); },
            .networkKinds = [&connectivity = plugins.connectivity] { return networkKindsOf(connectivity); }};
}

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
    , m_connectivity(plugins.connectivity.kinds.observe([this](const auto& kinds) {
        connections.closeIdle(); // they lead through the former network
        isOnline.set(hasNetwork(kinds));
    })) {}

QStringList ServiceRoad::serviceOrigins() const {
    const std::optional<QString> origin = airport.serviceOrigin();
    return origin ? QStringList(*origin) : QStringList();
}

} // namespace vossik

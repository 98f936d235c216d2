// The native core: loading and calling it, and what it tells of itself.
#pragma once

#include "core_bridge/core_capabilities.h"
#include "core_bridge/core_flows.h"
#include "core_bridge/core_traffic.h"
#include "core_bridge/cored_traffic_rate.h"
#include "foundation/app_runtime_info.h"
#include "foundation/product_settings.h"
#include "rule_subscriptions/geo_capability.h"
#include "shell/services/storage_services.h"
#include "tunnel/core_data_mirror.h"

namespace vossik {

// Answers questions about the core by passing them on to the bindings and the capabilities, and
// keeps no answer itself. It holds both by reference, so they have to outlive it; in CoreServices
// they do, being declared above versions.
class CoreVersions final : public CoreVersionSource {
public:
    CoreVersions(RustFfiBindings& core, CoreCapabilities& capabilities)
        : m_core(core)
        , m_capabilities(capabilities) {}

    Task<bool> ensureLoaded() override { return m_core.initialize(); }
    std::optional<Json> capabilities() override { return m_capabilities.runtimeCapabilities(false); }
    std::optional<Json> runtimeStatus() override { return m_capabilities.runtimeStatus(); }
    QString binaryVersion() override { return m_core.coreVersionText(); }

private:
    RustFfiBindings& m_core;
    CoreCapabilities& m_capabilities;
};

// Builds the core's parts in the order in which they need one another: first the place of the
// library, then the bindings, then what asks the core through them.
struct CoreServices {
private:
    const ClientPlace& m_place;
    StorageServices& m_storage;
    const LogLine& m_log = m_storage.log;

public:
    // `connectedNode` gives the tag of the node through which the traffic goes, or an empty text.
    CoreServices(const ClientPlace& place, StorageServices& storage, std::function<QString()> connectedNode)
        : m_place(place)
        , m_storage(storage)
        , outboundRates(cored, std::move(connectedNode), storage.log) {}

    const CoreLibraryPlace place{m_place.programFolder, m_place.supportFolder,
                                 product::coreSignerThumbprint.toString()};
    RustFfiBindings bindings{place, m_storage.commands, m_log};
    GeoDiagnosis geoDiagnosis{m_log};
    // The callback passes what was read to geoDiagnosis, which therefore stands above.
    CoreCapabilities capabilities{bindings, m_log, [this](const Json& read) { geoDiagnosis.check(read); }};
    // Gets the cached capabilities through a function, and so can see those that were read after
    // it was built.
    GeoCapability geo{[this] { return capabilities.cachedCapabilities(); },
                      installedCoreData(m_place.programFolder) + QStringLiteral("/rs.bin"), m_log};
    CoreFlows flows{bindings};
    CoreTraffic traffic{bindings, m_storage.clock, m_log};
    CoredClient cored{bindings, capabilities, m_storage.clock, m_log};
    // Set in the constructor, since connectedNode comes from there. It is still built after cored,
    // which it needs: the order of declaration decides, not that of the initializer list.
    CoredTrafficRate outboundRates;
    CoreVersions versions{bindings, capabilities};
    AppRuntimeInfo runtimeInfo{
        {product::version.toString(), product::buildNumber.toString(), {}}, versions, m_log};
};

} // namespace vossik

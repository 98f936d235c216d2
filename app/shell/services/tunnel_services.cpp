#include "shell/services/tunnel_services.h"

namespace vossik {

LocalPorts TunnelServices::localPorts() const {
    const ConnectionState& state = coreService.state();
    if (state.isRunning)
        return {.http = state.httpPort, .socks = state.socksPort};
    const Settings& settings = m_storage.settings.current();
    return {.http = settings.localHttpPort, .socks = settings.localSocksPort};
}

QStringList TunnelServices::airportDnsServers() const {
    const std::optional<AirportProfile>& profile = m_road.airport.current();
    return profile ? profile->dnsList : QStringList();
}

} // namespace vossik

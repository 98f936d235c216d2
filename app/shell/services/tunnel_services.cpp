#include "shell/services/tunnel_services.h"

#include "identity/account_identifier.h"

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

Task<ProbeOutcome> TunnelServices::probeRunningNode(ServerNode node) {
    const ProbeOutcome outcome = co_await latencyTest.probeLiveness(node);
    if (outcome.success)
        m_nodes.list.setLatency(node, *outcome.rttMs);
    co_return outcome;
}

Task<std::optional<EgressScope>> TunnelServices::egressScope() {
    const QString deviceId = co_await m_road.identity.deviceId();
    co_return deriveEgressScope(accountScopeOf(m_account.session.accountId()),
                                m_road.airport.effectiveAirportId(), deviceId);
}

} // namespace vossik

// The rules by which traffic goes through the proxy, past it or nowhere.
#pragma once

#include "rule_subscriptions/routing_rules.h"
#include "shell/services/service_road.h"

namespace vossik {

struct RuleServices {
private:
    const ClientPlace& m_place;
    StorageServices& m_storage;
    CoreServices& m_core;
    ServiceRoad& m_road;

public:
    RuleServices(const ClientPlace& place, StorageServices& storage, CoreServices& core, ServiceRoad& road)
        : m_place(place)
        , m_storage(storage)
        , m_core(core)
        , m_road(road) {}

    RuleBlobDownloads downloads{{.http = m_road.http,
                                 .airport = m_road.airport,
                                 .session = m_road.session,
                                 .deviceId = m_road.readDeviceId,
                                 .keyId = [this] { return readKeyId(); },
                                 .accessToken = [this] { return m_road.identity.readSessionToken(); },
                                 .serviceAddresses = [this] { return m_place.serviceAddresses; },
                                 .log = m_storage.log}};
    RoutingRules routing{
        {.accountBound = m_storage.accountBound,
         .calls = m_road.api,
         .downloads = downloads,
         .geo = m_core.geo,
         .airport = m_road.airport,
         .session = m_road.session,
         .accessToken = [this] { return m_road.identity.readSessionToken(); },
         .isLegacy = m_road.airportService.transportMode() == ClientBootstrapTransportMode::legacy,
         .supportFolder = m_place.supportFolder,
         .clock = m_storage.clock,
         .log = m_storage.log}};

private:
    Task<QString> readKeyId() { co_return (co_await m_road.keys.getMasterKey()).id; }
};

} // namespace vossik

// The name servers of the core, and which domains each answers for.
#pragma once

#include "proxy_config/routing_section.h"

namespace vossik {

Json buildDns(bool allowIntranetDns, const QStringList& apiDnsServers, const RoutingSettings& routing,
              const LogLine& print);

} // namespace vossik

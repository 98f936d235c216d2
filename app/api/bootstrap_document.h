// The public document with which the service tells a client about its airport. Nothing of it is used before
// all of it is as it should be.
#pragma once

#include "foundation/airport_profile.h"

namespace vossik {

// An airport's identifier that may be asked for.
bool isAirportScope(QStringView airportId);

// "https://api.example:8443" of an address without a path; none for anything else.
std::optional<QString> httpsOrigin(const Json& address);

// Fails with a ClientBootstrapException; its detail names the first wrong member ("config.dns_list.items").
AirportProfile readBootstrapDocument(const Json& document, const QString& airportId);

} // namespace vossik

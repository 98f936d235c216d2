// Finds the airport that the client serves: its configuration and the address that its requests go to.
#pragma once

#include "base/async/task.h"
#include "foundation/enumerations.h"

namespace vossik {

// What it finds stands in AirportConfig. The last good configuration is kept on the disk for a start without
// a network.
class AirportService {
public:
    // None when all went well.
    using Error = std::optional<AirportConfigError>;

    // Callers side by side share one run. At the first start a failed attempt is repeated twice.
    Task<Error> ensureConfig();
    // Asks the service anew although there is a configuration. That one stays when only the network failed.
    Task<Error> reload();

    // How the last attempt failed, if it did for a reason of the service or the network.
    std::optional<ClientBootstrapFailure> lastFailure() const;
    // The configuration in force is the one from the disk, because the network failed.
    bool isServedFromCache() const;
};

} // namespace vossik

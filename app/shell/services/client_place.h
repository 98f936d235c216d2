// What tells one client from another: where its files lie, which service it asks, and whose settings it
// changes.
#pragma once

#include "api/bootstrap_client.h"
#include "foundation/debug_log.h"
#include "foundation/encrypted_log.h"
#include "foundation/product_settings.h"
#include "system_proxy/windows_settings.h"

namespace vossik {

struct ClientPlace {
    QString programFolder;
    QString supportFolder; // the user's own; nobody else writes there
    QString logFolder = vossik::logFolder();
    QStringList serviceAddresses = builtInApiBaseUrls();
    // Which form of its API the service speaks. A release has that of its build.
    std::optional<ClientBootstrapTransportMode> transportMode = transportModeOf(product::transportMode);
    QByteArray serviceRoot = {}; // PEM of one more trusted root, which only development builds take
    WindowsSettings* windowsSettings = systemWindowsSettings(); // those of the user's network
};

} // namespace vossik

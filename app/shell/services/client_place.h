// What tells one client from another: where its files lie, which service it asks, and whose settings it
// changes.
#pragma once

#include "api/bootstrap_client.h"
#include "foundation/debug_log.h"
#include "foundation/encrypted_log.h"
#include "system_proxy/windows_settings.h"

namespace vossik {

struct ClientPlace {
    QString programFolder;
    QString supportFolder; // the user's own; nobody else writes there
    QString logFolder = vossik::logFolder();
    QStringList serviceAddresses = builtInApiBaseUrls();
    QByteArray serviceRoot = {}; // PEM of one more trusted root, which only development builds take
    WindowsSettings* windowsSettings = systemWindowsSettings(); // those of the user's network
};

} // namespace vossik

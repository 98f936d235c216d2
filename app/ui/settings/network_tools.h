// The tools that tell why a network does not work. Each gives the text that its card shows.
#pragma once

#include "diagnostics/host_probes.h"
#include "diagnostics/own_addresses.h"
#include "diagnostics/speed_test.h"
#include "identity/device_fingerprint.h"
#include "ui/settings/tool_section_card.h"

namespace vossik {

struct NetworkTools {
    Clock& clock;
    CommandRunner& commands;
    HttpClient& http;
    QUrl addressSource; // answers each caller with his own address
    std::function<std::vector<NetworkKind>()> networks;
};

ScopedTaskOf<QString> diagnoseNetwork(ToolSectionCard* card, NetworkTools tools);
ScopedTaskOf<QString> checkWifi(ToolSectionCard* card, NetworkTools tools);
ScopedTaskOf<QString> measureSpeed(ToolSectionCard* card, SpeedTest* test, SpeedTestMode mode);
ScopedTaskOf<QString> lookUpDomain(ToolSectionCard* card, NetworkTools tools, QString domain);
// Looks the domain up again afterwards.
ScopedTaskOf<QString> forgetDomains(ToolSectionCard* card, NetworkTools tools, QString domain);
ScopedTaskOf<QString> ping(ToolSectionCard* card, NetworkTools tools, QString host);
ScopedTaskOf<QString> tcping(ToolSectionCard* card, NetworkTools tools, QString host, QString port);

// What the tools look up when the user has named nothing.
inline constexpr QStringView testDomain = u"example.com";

} // namespace vossik

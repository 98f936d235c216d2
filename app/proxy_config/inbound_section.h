// The ports on which the core takes connections.
#pragma once

#include "base/json.h"

#include <QString>

namespace vossik {

// The account that other machines need.
struct LanCredentials {
    QString user;
    QString password;
};

struct InboundSettings {
    bool socksEnabled = true;
    int socksPort = 0;
    int httpPort = 0;
    // When given, the listeners are open to other machines.
    std::optional<LanCredentials> lanCredentials;
    bool mixedInboundSupported = false;
};

// A listener that the core reports as open.
struct ListenerSummary {
    QString tag;
    QString protocol;
    QString addr;
    int port;
    bool udp;
    QString security;
};

// A StateError for an account without user or password.
Json buildInbounds(const InboundSettings& settings);
std::optional<ListenerSummary> parseListenerSummary(const Json& value);

} // namespace vossik

// By which addresses others know this computer: in its own networks, and outside.
#pragma once

#include "foundation/http_client.h"

namespace vossik {

struct LocalAddress {
    QString adapter; // as the user knows it: "Ethernet", "vEthernet (WSL)"
    QString address; // IPv4
};

// Those of all interfaces that are up, in the system's order. May take a while: call it on a worker.
QList<LocalAddress> readLocalAddresses();

// By which other devices in the local network reach this computer. An adapter that only exists in software
// counts when there is no other.
std::optional<QString> lanAddress(const QList<LocalAddress>& addresses);

bool isPrivateIpv4(const QString& address);

// As `url` answers it, which tells everybody his address. Never fails.
Task<std::optional<QString>> lookupPublicIp(HttpClient& http, QUrl url);

} // namespace vossik

// What a Windows user's proxy settings were before we changed them, and what we write in their place.
#pragma once

#include "system_proxy/system_proxy.h"

#include <QSet>

namespace vossik {

struct InternetSettingsSnapshot {
    RegistryValues values;
    QList<WinInetConnectionConfig> connections; // the network (LAN) first, then dial-up and VPN entries
    bool isIncomplete = false;                  // some entry could not be read
    QList<WinInetConnectionConfig> applied;     // what setting our proxy writes for each connection
    QString formerServer;                       // our own address until the ports changed, if they did

    // Fails with a FormatError unless the network and each entry are there once. One without connections gets
    // the network as its registry values tell it.
    static InternetSettingsSnapshot fromJson(const Json& value);
    Json toJson() const;

    // Settings that point to our own proxy already are saved without it.
    void removeOwnedProxy(LocalPorts ports, const QStringList& apiUrls);
    // They stay there to be switched on again.
    void switchOff(const QSet<QString>& servers);
    // The same, for a proxy of ours that goes from one port to another.
    void moveOwnedProxy(LocalPorts ports);
    // What setting our proxy writes for this connection.
    WinInetConnectionConfig appliedConnectionFor(const WinInetConnectionConfig& saved, LocalPorts ports,
                                                 const QStringList& apiUrls) const;
};

const WinInetConnectionConfig* findConnection(const QList<WinInetConnectionConfig>& configs,
                                              const std::optional<QString>& connection);

// The network's options that these values stand for, and the other way round.
WinInetConnectionConfig lanConfigFromRegistry(const RegistryValues& values);
RegistryValues registryViewOf(const WinInetConnectionConfig& config);

} // namespace vossik

// By what kinds of network this machine is connected.
#pragma once

#include "base/async/notifier.h"
#include "engine/plugins/plugin.h"
#include <QList>

namespace vossik {

enum class ConnectivityKind { Bluetooth, Ethernet, Mobile, None, Other, Vpn, Wifi };

class Connectivity : public Plugin {
public:
    // None alone when the machine is offline.
    Notifier<QList<ConnectivityKind>> kinds;
};

} // namespace vossik

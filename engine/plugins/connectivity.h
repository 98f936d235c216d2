// By what kinds of network this machine is connected.
#pragma once

#include "base/async/notifier.h"
#include "engine/plugins/plugin.h"
#include <QList>

namespace vossik {

enum class ConnectivityKind { Bluetooth, Ethernet, Mobile, None, Other, Vpn, Wifi };

class Connectivity : public Plugin {
public:
    // With None when the machine is offline; a tunnel may have stayed up then.
    Notifier<QList<ConnectivityKind>> kinds;
};

} // namespace vossik

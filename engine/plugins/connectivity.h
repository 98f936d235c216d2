// By what kinds of network this machine is connected, and when that changes.
#pragma once

#include <QList>
#include <QObject>

namespace vossik {

enum class ConnectivityKind { Bluetooth, Ethernet, Mobile, None, Other, Vpn, Wifi };

class Connectivity : public QObject {
    Q_OBJECT

public:
    // None alone when the machine is offline.
    virtual QList<ConnectivityKind> kinds() const = 0;

Q_SIGNALS:
    void kindsChanged();
};

} // namespace vossik

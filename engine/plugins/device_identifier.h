// Tells this machine from others.
#pragma once

#include <QObject>

namespace vossik {

class DeviceIdentifier : public QObject {
    Q_OBJECT

public:
    // What the operating system calls this installation; empty when it does not say.
    virtual QString machineIdentifier() const = 0;
};

} // namespace vossik

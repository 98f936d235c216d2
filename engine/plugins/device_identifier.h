// Tells this machine from others.
#pragma once

#include "engine/plugins/plugin.h"
#include <QString>

namespace vossik {

class DeviceIdentifier : public Plugin {
public:
    // What the operating system calls this installation; empty when it does not say.
    virtual QString machineIdentifier() const = 0;
};

} // namespace vossik

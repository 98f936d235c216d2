// What this computer and this process can do for a TUN connection.
#pragma once

#include "base/enumeration.h"

#include <QString>

namespace vossik {

VOSSIK_ENUMERATION(ElevatedRestartOutcome, spawned, cancelled, failed);

// The questions to the system itself; none of them fails.
class TunPlatform {
public:
    virtual ~TunPlatform() = default;
    virtual bool isArm64Host() = 0;
    virtual bool isAdministrator() = 0;
    virtual bool isWintunServiceRegistered() = 0;
    // Starts a program as administrator; Windows asks the user first. This program's next instance waits for
    // the present one to end, until that stays after all.
    virtual ElevatedRestartOutcome startElevated(const QString& program, const QString& arguments) = 0;
    virtual void stay() = 0;
};
// Lasts as long as the program, because a worker may still ask it when the client is gone.
TunPlatform& systemTunPlatform();

} // namespace vossik

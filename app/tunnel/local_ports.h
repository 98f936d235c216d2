// The ports on this computer that the core is to listen on: free before it starts, open afterwards.
#pragma once

#include "base/log_line.h"

#include <QList>

namespace vossik {

// Those of the ports that the core could not listen on.
QList<int> occupiedPorts(const QList<int>& ports, const LogLine& log);

// Binds a socket and closes it at once. Gives the system's error code, or 0.
int tryToBind(const char* address, int port);
bool isAddressInUse(int systemError);

} // namespace vossik

// Whether a program on this computer takes connections.
#pragma once

#include "base/async/clock.h"

namespace vossik {

// At a port of 127.0.0.1; takes at most 500 ms.
Task<bool> takesConnections(Clock& clock, int port);

} // namespace vossik

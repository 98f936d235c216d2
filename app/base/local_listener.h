// Whether a program on this computer takes connections.
#pragma once

#include "base/async/clock.h"

namespace vossik {

// Takes at most 500 ms.
Task<bool> takesConnections(Clock& clock, int port, QString host = QStringLiteral("127.0.0.1"));

} // namespace vossik

// A plain screen for signing out.
#pragma once

#include "shell/auth_gate.h"

class QWidget;

namespace vossik {

QWidget* makeAccountScreen(ClientServices& services, AuthGate& gate);

} // namespace vossik

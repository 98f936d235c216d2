// Plain screens for signing in and out.
#pragma once

#include "shell/auth_gate.h"

class QWidget;

namespace vossik {

QWidget* makeSignInScreen(ClientServices& services, AuthGate& gate);
QWidget* makeAccountScreen(ClientServices& services, AuthGate& gate);

} // namespace vossik

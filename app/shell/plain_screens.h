// The sign-in screen behind the auth gate, and a plain one for signing out.
#pragma once

#include "shell/auth_gate.h"

class QWidget;

namespace vossik {

QWidget* makeSignInScreen(ClientServices& services, AuthGate& gate);
QWidget* makeAccountScreen(ClientServices& services, AuthGate& gate);

} // namespace vossik

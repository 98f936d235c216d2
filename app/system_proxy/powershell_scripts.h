// The scripts that do what WinINet does when it cannot be called directly.
#pragma once

#include "system_proxy/windows_settings.h"

namespace vossik {

// A single-quoted literal, in which no character ends the text.
QString powershellLiteral(const QString& text);

QString applyConnectionScript(const WinInetConnectionConfig& config);
QString refreshSettingsScript();

} // namespace vossik

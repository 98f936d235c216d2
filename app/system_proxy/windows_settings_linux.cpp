#include "system_proxy/windows_settings.h"

namespace vossik {

std::unique_ptr<WindowsSettings> systemWindowsSettings() {
    return nullptr;
}

} // namespace vossik

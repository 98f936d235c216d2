#include "system_proxy/windows_settings.h"

namespace vossik {

WindowsSettings* systemWindowsSettings() {
    return nullptr;
}

} // namespace vossik

#include "engine/system.h"

#include <iostream>
#include <shellscalingapi.h>

namespace vossik {

unsigned dpiForMonitor(HMONITOR monitor) {
    UINT horizontal = 0;
    UINT vertical = 0;
    return SUCCEEDED(GetDpiForMonitor(monitor, MDT_EFFECTIVE_DPI, &horizontal, &vertical)) ? horizontal : 0;
}

void resyncOutputStreams() {
    std::ios::sync_with_stdio();
}

} // namespace vossik

// Services of the engine that need no engine to run: the runner calls them before it starts one.
#pragma once

#ifdef _WIN32
#include <windows.h>

namespace vossik {

// 0 when the system does not tell.
unsigned dpiForMonitor(HMONITOR monitor);

// Makes the engine's own output streams follow standard output and standard error after these were reopened.
void resyncOutputStreams();

} // namespace vossik
#endif

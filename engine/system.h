// Services of the engine that need no engine to run: the runner calls them before it starts one.
#pragma once

#ifdef _WIN32
#include <string>
#include <vector>
#include <windows.h>

namespace vossik {

// 0 when the system does not tell.
unsigned dpiForMonitor(HMONITOR monitor);

// Makes the engine's own output streams follow standard output and standard error after these were reopened.
void resyncOutputStreams();

// Gives the login link among the arguments of a second start, if there is one, to the window of the first.
void handOverLink(HWND runningInstance, const std::vector<std::string>& arguments);

} // namespace vossik
#endif

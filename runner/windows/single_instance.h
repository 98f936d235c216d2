// Keeps the program to one instance per logon session: a second start hands over to the running one.
#pragma once

#include <optional>
#include <string>
#include <vector>
#include <windows.h>

namespace vossik {

inline constexpr wchar_t WindowTitle[] = L"vossik";

// Waits a while for a closing instance to go. False when another one keeps running: it has then been
// brought to the front and given the login link among the arguments, or the user has been told.
bool becomeOnlyInstance(const std::vector<std::string>& arguments);

// The top-level window of another running instance, or null.
HWND FindSiblingWindow();

// Makes the window visible, on a display, in front of all others.
void bringToFront(HWND window);

// Asks a window of this program to bring itself to the front.
UINT bringToFrontMessage();

} // namespace vossik

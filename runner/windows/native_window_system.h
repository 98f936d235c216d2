// The real window and displays behind the window-geometry channel.
#pragma once

#include "runner/windows/window_geometry.h"
#include <windows.h>

namespace vossik {

class NativeWindowSystem final : public WindowSystem {
public:
    explicit NativeWindowSystem(HWND window)
        : m_window(window) {}

    std::optional<PhysicalRect> windowBounds() const override;
    bool isVisible() const override { return IsWindowVisible(m_window); }
    bool isMinimized() const override { return IsIconic(m_window); }
    bool moveWindow(const PhysicalRect& bounds) override;
    std::vector<Display> displays() const override;
    std::optional<Display> nearestDisplay(const PhysicalRect& bounds) const override;

private:
    HWND m_window;
};

} // namespace vossik

#include "runner/windows/native_window_system.h"

#include "engine/system.h"

namespace vossik {

namespace {

PhysicalRect fromNative(const RECT& rect) {
    return {std::int32_t(rect.left), std::int32_t(rect.top), std::int32_t(rect.right),
            std::int32_t(rect.bottom)};
}

std::optional<Display> readDisplay(HMONITOR monitor) {
    MONITORINFO information{};
    information.cbSize = sizeof(information);
    if (!monitor || !GetMonitorInfoW(monitor, &information))
        return {};
    return Display{fromNative(information.rcWork), (information.dwFlags & MONITORINFOF_PRIMARY) != 0,
                   dpiForMonitor(monitor)};
}

} // namespace

// Of a maximized window, those that it comes back to.
std::optional<PhysicalRect> NativeWindowSystem::windowBounds() const {
    RECT bounds{};
    if (!GetWindowRect(m_window, &bounds))
        return std::nullopt;
    WINDOWPLACEMENT placement{};
    placement.length = sizeof placement;
    MONITORINFO monitor{};
    monitor.cbSize = sizeof monitor;
    if (IsZoomed(m_window) && GetWindowPlacement(m_window, &placement) &&
        GetMonitorInfoW(MonitorFromWindow(m_window, MONITOR_DEFAULTTONEAREST), &monitor)) {
        bounds = placement.rcNormalPosition; // counts from where the work area begins
        OffsetRect(&bounds, monitor.rcWork.left - monitor.rcMonitor.left,
                   monitor.rcWork.top - monitor.rcMonitor.top);
    }
    return fromNative(bounds);
}

bool NativeWindowSystem::moveWindow(const PhysicalRect& bounds) {
    return SetWindowPos(m_window, nullptr, bounds.left, bounds.top, bounds.right - bounds.left,
                        bounds.bottom - bounds.top, SWP_NOZORDER | SWP_NOACTIVATE);
}

std::vector<Display> NativeWindowSystem::displays() const {
    std::vector<Display> displays;
    const auto visit = [](HMONITOR monitor, HDC, RECT*, LPARAM found) -> BOOL {
        if (const auto display = readDisplay(monitor))
            reinterpret_cast<std::vector<Display>*>(found)->push_back(*display);
        return TRUE;
    };
    EnumDisplayMonitors(nullptr, nullptr, visit, reinterpret_cast<LPARAM>(&displays));
    return displays;
}

std::optional<Display> NativeWindowSystem::nearestDisplay(const PhysicalRect& bounds) const {
    const RECT rect{bounds.left, bounds.top, bounds.right, bounds.bottom};
    return readDisplay(MonitorFromRect(&rect, MONITOR_DEFAULTTONEAREST));
}

} // namespace vossik

// Answers the application's questions about the window's place on the displays, in physical pixels, and
// moves the window while it is still hidden.
#pragma once

#include "engine/method_channel.h"
#include <cstdint>
#include <optional>
#include <vector>

namespace vossik {

struct PhysicalRect {
    std::int32_t left = 0;
    std::int32_t top = 0;
    std::int32_t right = 0;
    std::int32_t bottom = 0;

    bool operator==(const PhysicalRect&) const = default;
};

struct Display {
    PhysicalRect workArea;
    bool primary = false;
    unsigned dpi = 0; // 0 when the system does not tell
};

// The system's side: one window, which may be gone, and the displays.
class WindowSystem {
public:
    virtual ~WindowSystem() = default;

    virtual std::optional<PhysicalRect> windowBounds() const = 0;
    virtual bool isVisible() const = 0;
    virtual bool isMinimized() const = 0;
    virtual bool moveWindow(const PhysicalRect& bounds) = 0;
    virtual std::vector<Display> displays() const = 0;
    virtual std::optional<Display> nearestDisplay(const PhysicalRect& bounds) const = 0;
};

void HandleWindowGeometryCall(WindowSystem& system, const MethodCall& call, MethodResult& result);

// The nearest rectangle that lies inside the display's work area and is large enough to use.
std::optional<PhysicalRect> StabilizeBoundsInWorkArea(const PhysicalRect& bounds, const Display& display);

} // namespace vossik

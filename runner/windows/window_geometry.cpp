#include "runner/windows/window_geometry.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace vossik {

namespace {

constexpr std::int64_t LargestInt32 = std::numeric_limits<std::int32_t>::max();
constexpr std::int64_t SmallestInt32 = std::numeric_limits<std::int32_t>::min();

std::int64_t widthOf(const PhysicalRect& rect) {
    return std::int64_t{rect.right} - rect.left;
}
std::int64_t heightOf(const PhysicalRect& rect) {
    return std::int64_t{rect.bottom} - rect.top;
}

ValueMap BoundsToMap(const PhysicalRect& rect) {
    return {{"x", double(rect.left)},
            {"y", double(rect.top)},
            {"width", double(widthOf(rect))},
            {"height", double(heightOf(rect))}};
}

std::optional<double> ReadNumberArgument(const ValueMap& map, const std::string& key) {
    const auto entry = map.find(key);
    if (entry == map.end())
        return {};
    if (const auto* number = std::get_if<double>(&entry->second))
        return std::isfinite(*number) ? std::optional(*number) : std::nullopt;
    if (const auto* number = std::get_if<std::int32_t>(&entry->second))
        return *number;
    if (const auto* number = std::get_if<std::int64_t>(&entry->second))
        return double(*number);
    return {};
}

std::optional<std::int32_t> ReadInt32Argument(const ValueMap& map, const std::string& key) {
    const std::optional<double> number = ReadNumberArgument(map, key);
    if (!number || *number < double(SmallestInt32) || *number > double(LargestInt32))
        return {};
    return std::int32_t(std::round(*number));
}

void getPhysicalWindowBounds(const WindowSystem& system, MethodResult& result) {
    const std::optional<PhysicalRect> bounds = system.windowBounds();
    if (!bounds)
        return result.error("WINDOW_BOUNDS_UNAVAILABLE", "The main window bounds are unavailable.");
    ValueMap answer = BoundsToMap(*bounds);
    answer["visible"] = system.isVisible();
    answer["minimized"] = system.isMinimized();
    result.success(std::move(answer));
}

void getPhysicalDisplayWorkAreas(const WindowSystem& system, MethodResult& result) {
    ValueList areas;
    for (const Display& display : system.displays()) {
        ValueMap area = BoundsToMap(display.workArea);
        area["primary"] = display.primary;
        areas.emplace_back(std::move(area));
    }
    if (areas.empty())
        return result.error("DISPLAY_WORK_AREAS_UNAVAILABLE", "No display work areas are available.");
    result.success(std::move(areas));
}

std::optional<PhysicalRect> stabilizeOnNearestDisplay(const WindowSystem& system,
                                                      const PhysicalRect& bounds) {
    const std::optional<Display> display = system.nearestDisplay(bounds);
    return display ? StabilizeBoundsInWorkArea(bounds, *display) : std::nullopt;
}

void setPhysicalWindowBounds(WindowSystem& system, const Value& arguments, MethodResult& result) {
    const auto invalid = [&result](const char* message) { result.error("INVALID_PHYSICAL_BOUNDS", message); };
    const auto failed = [&result](const char* message) {
        result.error("SET_PHYSICAL_BOUNDS_FAILED", message);
    };

    const auto* map = std::get_if<ValueMap>(&arguments);
    const auto read = [map](const char* key) {
        return map ? ReadInt32Argument(*map, key) : std::optional<std::int32_t>();
    };
    const auto x = read("x"), y = read("y"), width = read("width"), height = read("height");
    if (!x || !y || !width || !height || *width <= 0 || *height <= 0)
        return invalid("Physical window bounds are invalid.");
    const std::int64_t right = std::int64_t{*x} + *width, bottom = std::int64_t{*y} + *height;
    if (right > LargestInt32 || bottom > LargestInt32)
        return invalid("Physical window bounds exceed Win32 limits.");

    // The user may already have moved a window that can be seen.
    if (system.isVisible())
        return result.success(false);

    const auto target =
        stabilizeOnNearestDisplay(system, {*x, *y, std::int32_t(right), std::int32_t(bottom)});
    if (!target)
        return failed("The target display work area is unavailable.");
    if (!system.moveWindow(*target))
        return failed("The main window bounds could not be applied.");
    auto applied = system.windowBounds();
    // The system scales a window that comes to a display with another resolution, but not one that is there.
    if (applied && *applied != *target && system.moveWindow(*target))
        applied = system.windowBounds();
    if (!applied)
        return failed("The applied window bounds could not be read back.");

    if (*applied != *target) {
        const auto corrected = stabilizeOnNearestDisplay(system, *applied);
        if (!corrected)
            return failed("The resulting display work area is unavailable.");
        if (*corrected != *applied && !system.moveWindow(*corrected))
            return failed("The stabilized window bounds could not be applied.");
    }
    const auto settled = system.windowBounds();
    if (!settled)
        return failed("The stabilized window bounds could not be read back.");
    if (stabilizeOnNearestDisplay(system, *settled) != settled)
        return failed("The resulting window bounds are not safely visible.");
    result.success(true);
}

} // namespace

std::optional<PhysicalRect> StabilizeBoundsInWorkArea(const PhysicalRect& bounds, const Display& display) {
    const PhysicalRect& work = display.workArea;
    const std::int64_t width = widthOf(bounds), height = heightOf(bounds);
    if (widthOf(work) <= 0 || heightOf(work) <= 0 || width <= 0 || height <= 0 || width > LargestInt32 ||
        height > LargestInt32)
        return {};

    const double dpi = display.dpi ? display.dpi : 96;
    const auto scaledUp = [dpi](int logical) {
        return std::int64_t(std::min(std::ceil(dpi * logical / 96), double(LargestInt32)));
    };
    const std::int64_t newWidth = std::min(widthOf(work), std::max(width, scaledUp(800)));
    const std::int64_t newHeight = std::min(heightOf(work), std::max(height, scaledUp(600)));
    const std::int64_t left =
        std::max<std::int64_t>(work.left, std::min<std::int64_t>(bounds.left, work.right - newWidth));
    const std::int64_t top =
        std::max<std::int64_t>(work.top, std::min<std::int64_t>(bounds.top, work.bottom - newHeight));
    return PhysicalRect{std::int32_t(left), std::int32_t(top), std::int32_t(left + newWidth),
                        std::int32_t(top + newHeight)};
}

void HandleWindowGeometryCall(WindowSystem& system, const MethodCall& call, MethodResult& result) {
    if (call.method == "getPhysicalWindowBounds")
        getPhysicalWindowBounds(system, result);
    else if (call.method == "getPhysicalDisplayWorkAreas")
        getPhysicalDisplayWorkAreas(system, result);
    else if (call.method == "setPhysicalWindowBounds")
        setPhysicalWindowBounds(system, call.arguments, result);
    else
        result.notImplemented();
}

} // namespace vossik

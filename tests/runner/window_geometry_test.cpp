/*
 * Checks the calls that read and set the window's bounds in physical pixels, without a real
 * window. A fake window system keeps bounds and displays in plain fields and counts its reads,
 * moves and lookups, so that a test can make a chosen one fail or end elsewhere. Requests pass
 * through HandleWindowGeometryCall with that system, and small helpers turn the reply into a text
 * or a yes or no. The counters run on as long as a system lives, so the cases that aim at a step
 * each begin with a new one.
 */
#include "runner/windows/window_geometry.h"

#include <cmath>
#include <gtest/gtest.h>
#include <limits>

namespace vossik {
namespace {

constexpr double Infinity = std::numeric_limits<double>::infinity();
const PhysicalRect WorkArea{0, 0, 1920, 1040};

// A hidden window on one display. Each step of a call can be made to fail.
struct FakeWindowSystem : WindowSystem {
    std::optional<PhysicalRect> windowBounds() const override {
        // Counted from 1 before the comparison, so 1 fails the first read and the default of 0
        // fails none. Moves and lookups work alike.
        return ++reads == failingRead ? std::nullopt : std::optional(bounds);
    }
    bool isVisible() const override { return visible; }
    bool isMinimized() const override { return minimized; }
    bool moveWindow(const PhysicalRect& target) override {
        // A move that fails still counts but leaves the bounds as they were.
        if (++moves == failingMove)
            return false;
        // With adjustedMoves at 2, moves 1 and 2 end at the adjustment whatever was asked, and
        // move 3 goes to its target.
        bounds = moves <= adjustedMoves ? adjustment : target;
        return true;
    }
    std::vector<Display> displays() const override { return attached; }
    std::optional<Display> nearestDisplay(const PhysicalRect&) const override {
        // The first display is the nearest to any place. The count goes up even when no display is
        // attached, as it stands on the left of the ||.
        return ++lookups == failingLookup || attached.empty() ? std::nullopt : std::optional(attached[0]);
    }

    PhysicalRect bounds{10, 20, 1310, 740};
    bool visible = false;
    bool minimized = false;
    std::vector<Display> attached{{WorkArea, true, 96}};
    PhysicalRect adjustment;
    int adjustedMoves = 0; // the first so many, which end where the system wants
    int failingRead = 0;
    int failingMove = 0;
    int failingLookup = 0;
    // Mutable, because the reading methods are const and yet must count.
    mutable int reads = 0;
    mutable int lookups = 0;
    int moves = 0;
};

MethodReply call(FakeWindowSystem& system, const char* method, Value arguments = {}) {
    MethodResult result;
    HandleWindowGeometryCall(system, {method, std::move(arguments)}, result);
    return result.reply();
}

// Takes values of any kind, not just numbers, so that a test can spoil one argument and leave the
// others good.
MethodReply setBounds(FakeWindowSystem& system, Value x = 100.0, Value y = 100.0, Value width = 1000.0,
                      Value height = 720.0) {
    return call(system, "setPhysicalWindowBounds",
                ValueMap{{"x", x}, {"y", y}, {"width", width}, {"height", height}});
}

std::string errorOf(const MethodReply& reply) {
    const auto* error = std::get_if<MethodError>(&reply);
    // A method that is not implemented also gives "no error"; it is tested by its own type
    // instead.
    return error ? error->code + ": " + error->message : "no error";
}

bool isSuccess(const MethodReply& reply, const Value& value) {
    const auto* success = std::get_if<Value>(&reply);
    return success && *success == value;
}

TEST(WindowGeometry, TellsWhereTheWindowAndTheDisplaysAre) {
    FakeWindowSystem system;
    system.minimized = true;
    // Edges, not sizes: from -1280 to 0 is a display 1280 wide to the left of the primary one.
    system.attached.push_back({{-1280, 0, 0, 1024}, false, 96});
    EXPECT_TRUE(isSuccess(call(system, "getPhysicalWindowBounds"), ValueMap{{"x", 10.0},
                                                                            {"y", 20.0},
                                                                            {"width", 1300.0},
                                                                            {"height", 720.0},
                                                                            {"visible", false},
                                                                            {"minimized", true}}));
    const auto area = [](double x, double width, double height, bool primary) {
        return ValueMap{{"x", x}, {"y", 0.0}, {"width", width}, {"height", height}, {"primary", primary}};
    };
    EXPECT_TRUE(isSuccess(call(system, "getPhysicalDisplayWorkAreas"),
                          ValueList{area(0, 1920, 1040, true), area(-1280, 1280, 1024, false)}));
    // Names are matched by case, so this one is unknown.
    EXPECT_TRUE(std::holds_alternative<MethodNotImplemented>(call(system, "getphysicalwindowbounds")));
}

TEST(WindowGeometry, MovesTheHiddenWindowIntoTheWorkArea) {
    struct Case {
        const char* name;
        PhysicalRect asked;
        PhysicalRect placed;
        unsigned dpi = 96;
    };
    // The smallest size is 800x600 at 96 dpi and grows with the scale: 1000x750 at 120, 1200x900
    // at 144. A dpi of 0 counts as 96. At 480 it would be 4000x3000, so the work area limits it. A
    // window off the edge is shifted, not cut: 2420 is 500 beyond 1920, so 1420 becomes 920.
    for (const Case& c : {
             Case{"fits", {100, 100, 1100, 820}, {100, 100, 1100, 820}},
             Case{"too small", {10, 10, 410, 310}, {10, 10, 810, 610}},
             Case{"too small at 120 dpi", {10, 10, 410, 310}, {10, 10, 1010, 760}, 120},
             Case{"too small at 144 dpi", {10, 10, 410, 310}, {10, 10, 1210, 910}, 144},
             Case{"too small at unknown dpi", {10, 10, 410, 310}, {10, 10, 810, 610}, 0},
             Case{"smallest size larger than the display", {0, 0, 400, 300}, WorkArea, 480},
             Case{"too large", {-50, -50, 4000, 3000}, WorkArea},
             Case{"half off the right edge", {1420, 100, 2420, 820}, {920, 100, 1920, 820}},
             Case{"left of and above the display", {-3000, -900, -2000, -180}, {0, 0, 1000, 720}},
         }) {
        FakeWindowSystem system;
        system.attached[0].dpi = c.dpi;
        // The height goes as a 64-bit integer, since the call must take whole numbers as well as
        // doubles.
        const auto reply = setBounds(system, c.asked.left, c.asked.top, c.asked.right - c.asked.left,
                                     std::int64_t{c.asked.bottom - c.asked.top});
        EXPECT_TRUE(isSuccess(reply, true)) << c.name << ": " << errorOf(reply);
        EXPECT_TRUE(system.bounds == c.placed) << c.name;
        // When the window lands where it was asked to, no correcting move may follow.
        EXPECT_EQ(system.moves, 1) << c.name;
    }
}

TEST(WindowGeometry, LeavesAVisibleWindowAlone) {
    FakeWindowSystem system;
    system.visible = true;
    // The answer is a success with the value false, not an error.
    EXPECT_TRUE(isSuccess(setBounds(system), false));
    EXPECT_EQ(system.moves, 0);
}

TEST(WindowGeometry, KeepsTheSizeThatTheSystemScalesOnTheWayToAnotherDisplay) {
    FakeWindowSystem system;
    system.adjustedMoves = 1;
    // The first move ends 1500x940 large instead of 1000x720, as if scaled for another display. A
    // further move must restore the size that was asked for.
    system.adjustment = {100, 100, 1600, 1040};
    EXPECT_TRUE(isSuccess(setBounds(system), true));
    EXPECT_TRUE(system.bounds == (PhysicalRect{100, 100, 1100, 820}));
}

TEST(WindowGeometry, CorrectsWhatTheSystemMadeOfTheMove) {
    FakeWindowSystem system;
    system.adjustedMoves = 2;
    // The right edge at 2500 is 580 beyond the work area. After two such moves the third must
    // shift the window left to 920, with its size kept.
    system.adjustment = {1500, 100, 2500, 820};
    EXPECT_TRUE(isSuccess(setBounds(system), true));
    EXPECT_TRUE(system.bounds == (PhysicalRect{920, 100, 1920, 820}));
}

TEST(WindowGeometry, RoundsHalvesAwayFromZero) {
    FakeWindowSystem system;
    // Reaches below zero, so that -11 comes from rounding alone and is not moved back to an edge
    // at 0.
    system.attached[0].workArea = {-100, -100, 1900, 1900};
    EXPECT_TRUE(isSuccess(setBounds(system, 10.5, -10.5), true));
    EXPECT_TRUE(system.bounds == (PhysicalRect{11, -11, 1011, 709}));
}

TEST(WindowGeometry, RefusesBoundsThatAreNone) {
    const std::string invalid = "INVALID_PHYSICAL_BOUNDS: Physical window bounds are invalid.";
    FakeWindowSystem system;
    // A text, nothing, a truth value, two doubles that are no finite number, and two numbers
    // beyond 32 bits.
    for (const Value& x : {Value("10"), Value(), Value(true), Value(std::nan("")), Value(Infinity),
                           Value(3e9), Value(std::int64_t{1} << 40)})
        EXPECT_EQ(errorOf(setBounds(system, x)), invalid) << "kind " << x.index();
    EXPECT_EQ(errorOf(setBounds(system, 0, 0, 0, 10)), invalid);
    EXPECT_EQ(errorOf(setBounds(system, 0, 0, 10, -1)), invalid);
    EXPECT_EQ(errorOf(call(system, "setPhysicalWindowBounds")), invalid);
    EXPECT_EQ(errorOf(call(system, "setPhysicalWindowBounds", ValueMap{{"x", 1}, {"y", 1}, {"width", 900}})),
              invalid);
    // Each number fits into 32 bits, but the right edge would be 2147484000, above the limit of
    // 2147483647. This has a message of its own.
    EXPECT_EQ(errorOf(setBounds(system, 2147483000, 0, 1000, 800)),
              "INVALID_PHYSICAL_BOUNDS: Physical window bounds exceed Win32 limits.");
    // Every refusal above must come before the window is touched.
    EXPECT_EQ(system.moves, 0);
}

TEST(WindowGeometry, TellsWhichStepFailed) {
    FakeWindowSystem nothing;
    nothing.failingRead = 1;
    nothing.attached.clear();
    EXPECT_EQ(errorOf(call(nothing, "getPhysicalWindowBounds")),
              "WINDOW_BOUNDS_UNAVAILABLE: The main window bounds are unavailable.");
    EXPECT_EQ(errorOf(call(nothing, "getPhysicalDisplayWorkAreas")),
              "DISPLAY_WORK_AREAS_UNAVAILABLE: No display work areas are available.");

    struct Case {
        const char* error;
        // Points to the field that picks the step to fail, so one table serves reads, moves and
        // lookups.
        int FakeWindowSystem::* failing;
        int step;
        int adjustedMoves = 0;
    };
    // The second lookup and the third move are reached only when the system has misplaced the
    // first two moves. The second read needs no such help. The last case fails no step: three
    // misplaced moves leave even the correction off the display.
    for (const Case& c : {
             Case{"The target display work area is unavailable.", &FakeWindowSystem::failingLookup, 1},
             Case{"The main window bounds could not be applied.", &FakeWindowSystem::failingMove, 1},
             Case{"The applied window bounds could not be read back.", &FakeWindowSystem::failingRead, 1},
             Case{"The resulting display work area is unavailable.", &FakeWindowSystem::failingLookup, 2, 2},
             Case{"The stabilized window bounds could not be applied.", &FakeWindowSystem::failingMove, 3, 2},
             Case{"The stabilized window bounds could not be read back.", &FakeWindowSystem::failingRead, 2},
             Case{"The resulting window bounds are not safely visible.", &FakeWindowSystem::adjustedMoves, 3},
         }) {
        FakeWindowSystem system;
        system.adjustment = {1500, 100, 2500, 820};
        system.adjustedMoves = c.adjustedMoves;
        // Must follow the line above: in the last case it points to adjustedMoves itself and
        // replaces the 0 with 3.
        system.*c.failing = c.step;
        EXPECT_EQ(errorOf(setBounds(system)), std::string("SET_PHYSICAL_BOUNDS_FAILED: ") + c.error);
    }
}

} // namespace
} // namespace vossik

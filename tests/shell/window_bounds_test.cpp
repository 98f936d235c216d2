/*
 * Checks how a saved rectangle is fitted to the displays at hand, and how the bounds of a window
 * are saved and found again over a messenger channel. The fixture answers that channel from the
 * map "window", which takes the place of the real window: a read returns it, a set call writes
 * into it. Tests change the map, move the fake clock until a scheduled save is due, call settle()
 * so that pending work runs, and then look at the map, the number of reads or the restore target.
 */
#include "engine/messenger.h"
#include "shell/desktop_window.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/fake_plugins.h"

#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace vossik {

using namespace std::chrono_literals;

TEST(FitBoundsToDisplays, KeepsTheWindowWhereItCanBeSeen) {
    const QRectF left(0, 0, 1920, 1040), right(1920, 0, 1280, 984);
    const QList<DisplayArea> both = {{left, false}, {right, true}};
    // In the second row the window spans 1800 to 2800, so 120 of its width lie on the left display
    // and 880 on the right, and it moves to x 1920. In the third it ends flush with the lower
    // right corner: 1920 + 1280 - 1000 = 2200 and 984 - 720 = 264.
    const struct {
        QRectF saved;
        QList<DisplayArea> displays;
        // Empty where there is nothing to fit: no display, or a saved rectangle without width.
        std::optional<QRectF> expected;
    } cases[] = {
        {{100, 100, 1000, 720}, both, QRectF(100, 100, 1000, 720)},
        {{1800, 100, 1000, 720}, both, QRectF(1920, 100, 1000, 720)},  // more of it is on the right
        {{5000, 3000, 1000, 720}, both, QRectF(2200, 264, 1000, 720)}, // that display is gone
        {{-50, -50, 4000, 3000}, {{left, true}}, left},                // larger than the display
        {{100, 100, 1000, 720}, {}, std::nullopt},
        {{100, 100, 0, 720}, both, std::nullopt},
    };
    for (const auto& [saved, displays, expected] : cases)
        EXPECT_EQ(fitBoundsToDisplays(saved, displays), expected) << saved.left();
}

// Plays the runner's side of the channel.
struct WindowBoundsTest : testing::Test {
    WindowBoundsTest() {
        messenger.setHandler("com.tolvenarx.app/windows_window_geometry", [this](const MethodCall& call,
                                                                                 MethodResult& result) {
            if (call.method == "getPhysicalDisplayWorkAreas")
                return result.success(ValueList{Value(ValueMap{
                    {"x", 0.0}, {"y", 0.0}, {"width", 1920.0}, {"height", 1040.0}, {"primary", true}})});
            if (call.method == "setPhysicalWindowBounds") {
                // Only the keys sent are replaced, so "visible" and "minimized" keep what the test
                // gave them.
                for (const auto& [key, value] : std::get<ValueMap>(call.arguments))
                    window[key] = value;
                return result.success(true);
            }
            // Whatever is not one of the two methods above counts as a read of the window.
            ++reads;
            result.success(window);
        });
        await(preferences.open());
    }
    // Pending work still uses the members, which are destroyed only after this body.
    ~WindowBoundsTest() override { settle(); }

    QTemporaryDir folder;
    FakeClock clock;
    PreferencesStore preferences{folder.filePath(QStringLiteral("p.json")), [](const QString&) {}};
    Messenger messenger;
    ValueMap window{{"x", 10.0},       {"y", 20.0},       {"width", 900.0},
                    {"height", 700.0}, {"visible", true}, {"minimized", false}};
    int reads = 0;
    WindowBounds bounds{messenger, preferences, clock, [](const QString&) {}};
};

TEST_F(WindowBoundsTest, RemembersWhereTheWindowCameToRest) {
    // Each call starts the wait anew. The last one comes at 1900 ms, so 100 ms have passed since
    // then after the loop, and 350 ms after the next advance.
    for (int moves = 0; moves < 20; ++moves) {
        bounds.scheduleBoundsSave();
        clock.advance(100ms);
    }
    EXPECT_EQ(reads, 0);
    clock.advance(250ms);
    settle();
    EXPECT_EQ(reads, 1);

    window["visible"] = false;
    // Differs from the saved 10, so the target can only come from the record.
    window["x"] = 500.0;
    const std::optional<QRectF> target = await(bounds.restoreTarget());
    ASSERT_EQ(target, QRectF(10, 20, 900, 700));
    EXPECT_TRUE(await(bounds.restorePhysicalBounds(*target)));
    EXPECT_EQ(std::get<double>(window["x"]), 10.0);
}

// The runner shows a window whose picture takes too long, and nobody moves it then.
TEST_F(WindowBoundsTest, PlacesTheWindowBeforeItsPictureIsThere) {
    await(preferences.write(QStringLiteral("settings_windows_physical_bounds_v1"),
                            QStringLiteral(R"({"version":1,"x":500,"y":100,"w":900,"h":700})")));
    window["visible"] = false;
    FakeWindowManager manager;
    DesktopWindow desktop(manager, messenger, preferences, {}, clock, [](const QString&) {});
    // Not awaited, because the window has to be in place while opening is still under way.
    desktop.open({}, [] {}).detach();
    settle();
    EXPECT_FALSE(manager.visible);
    EXPECT_EQ(std::get<double>(window["x"]), 500.0);
}

TEST_F(WindowBoundsTest, RemembersAMoveRightBeforeTheEnd) {
    bounds.scheduleBoundsSave();
    // The clock stands still here, so the save must not depend on its delay running out.
    await<void>(bounds.finishSaving());
    EXPECT_EQ(await(bounds.restoreTarget()), QRectF(10, 20, 900, 700));
}

TEST_F(WindowBoundsTest, PassesOverRecordsThatCannotBeMeant) {
    for (const char* record :
         {R"({"version":2,"x":1,"y":1,"w":900,"h":700})", R"({"version":1,"x":1,"y":1,"w":900})",
          R"({"version":1,"x":1,"y":1,"w":99,"h":700})", "[1", ""}) {
        await(preferences.write(QStringLiteral("settings_windows_physical_bounds_v1"),
                                QString::fromLatin1(record)));
        EXPECT_EQ(await(bounds.restoreTarget()), std::nullopt) << record;
    }
    bounds.scheduleBoundsSave();
    // A minimized window must not be recorded; the last record above was empty, so any target
    // would come from this save.
    window["minimized"] = true;
    clock.advance(400ms);
    settle();
    EXPECT_EQ(await(bounds.restoreTarget()), std::nullopt);
}

} // namespace vossik

/*
 * The tests check the window manager plugin through its event stream, its tasks and the current
 * value of its lifecycle state. They cover prevented closes, the wait for the first frame, sizes
 * and positions on the screen, and the change from working with the window to hiding it. The
 * fixture registers the plugin first and initializes it before any test uses it.
 */
#include "engine/plugins/window_manager.h"

#include "engine/engine.h"
#include "engine/plugins/register_plugins.h"
#include "engine/registrar.h"
#include "engine/view.h"
#include "tests/support/async.h"
#include <QScreen>
#include <QWidget>
#include <gtest/gtest.h>

namespace vossik {

struct WindowManagerTest : testing::Test {
    WindowManagerTest() {
        registerWindowManager(engine.registrarForPlugin("window_manager"));
        manager = dynamic_cast<WindowManager*>(engine.registrarForPlugin("window_manager").plugin());
        manager->ensureInitialized();
    }

    View view{1280, 720};
    Engine engine{view, EngineProject(L"data")};
    WindowManager* manager = nullptr;
};

TEST_F(WindowManagerTest, OnlyTellsOfACloseThatIsPrevented) {
    int requests = 0;
    const auto subscription =
        manager->events.listen([&](WindowEvent event) { requests += event == WindowEvent::Close; });
    manager->show();
    manager->setPreventClose(true);
    view.root().window()->close();
    EXPECT_EQ(requests, 1);
    EXPECT_TRUE(manager->isVisible());

    manager->setPreventClose(false);
    manager->close();
    EXPECT_EQ(requests, 1);
    EXPECT_FALSE(manager->isVisible());
}

TEST_F(WindowManagerTest, IsReadyWhenTheFirstFrameIs) {
    const Task<> ready = manager->waitUntilReadyToShow(
        {.size = {1000, 720}, .minimumSize = {800, 600}, .title = QStringLiteral("Name")});
    engine.holdFirstFrame();
    engine.beginFrames();
    settle();
    EXPECT_FALSE(ready.isFinished());
    engine.releaseFirstFrame();
    settle();
    EXPECT_TRUE(ready.isFinished());
    // The window may not exceed the free area of the screen. With 1920 x 1040 available it keeps
    // 1000 x 720, with 900 x 700 it would get 900 x 700.
    const QSize room = view.root().screen()->availableGeometry().size();
    EXPECT_EQ(view.root().window()->size(), QSize(1000, 720).boundedTo(room));
}

TEST_F(WindowManagerTest, FitsTheScreen) {
    // No frame is started here, so the task is let go instead of awaited. Size and position are
    // already set when the call returns.
    manager->waitUntilReadyToShow({.size = {9000, 9000}, .center = true}).detach();
    const QWidget& window = *view.root().window();
    EXPECT_TRUE(window.screen()->availableGeometry().contains(window.frameGeometry()));
    // A minimum of 9000 cannot be made to fit. Plain centring on a screen 1920 wide would start at
    // (1920 - 9000) / 2 = -3540, so the window begins at the top left of the free area instead.
    manager->waitUntilReadyToShow({.minimumSize = {9000, 9000}, .center = true}).detach();
    EXPECT_EQ(window.pos(), window.screen()->availableGeometry().topLeft());
}

TEST_F(WindowManagerTest, TellsWhetherTheUserWorksWithTheClient) {
    manager->show();
    manager->focus();
    settle();
    EXPECT_EQ(manager->lifecycleState.value(), LifecycleState::Resumed);
    manager->hide();
    settle();
    EXPECT_EQ(manager->lifecycleState.value(), LifecycleState::Hidden);
}

} // namespace vossik

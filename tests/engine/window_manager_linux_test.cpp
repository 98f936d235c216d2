/*
 * The tests work the window manager plugin on a view of its own and watch it through Qt signals
 * and a callback. Closing goes through the top-level window, readiness depends on the engine's
 * first frame, and the lifecycle follows showing, focusing and hiding. Events are processed by
 * hand before results that arrive later are checked.
 */
#include "engine/plugins/window_manager.h"

#include "engine/engine.h"
#include "engine/plugins/register_plugins.h"
#include "engine/registrar.h"
#include "engine/view.h"
#include <QApplication>
#include <QWidget>
#include <gtest/gtest.h>

namespace vossik {

// The plugin is created by registering it and then fetched through the registrar of the same name.
// The view is declared before the engine because the engine is built on it, and so it also
// outlives the engine.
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
    QObject::connect(manager, &WindowManager::closeRequested, [&] { ++requests; });
    manager->show();
    manager->setPreventClose(true);
    // A prevented close is reported once and the window stays. The second close, with prevention
    // off, hides it without a report, so the count remains 1.
    view.root().window()->close();
    EXPECT_EQ(requests, 1);
    EXPECT_TRUE(manager->isVisible());

    manager->setPreventClose(false);
    view.root().window()->close();
    EXPECT_EQ(requests, 1);
    EXPECT_FALSE(manager->isVisible());
}

TEST_F(WindowManagerTest, IsReadyWhenTheFirstFrameIs) {
    bool ready = false;
    manager->waitUntilReadyToShow(
        {.size = {1000, 720}, .minimumSize = {800, 600}, .title = QStringLiteral("Name")},
        [&] { ready = true; });
    // Frames run while the first one is held, so the callback must wait for the release and not
    // just for any frame.
    engine.holdFirstFrame();
    engine.beginFrames();
    QCoreApplication::processEvents();
    EXPECT_FALSE(ready);
    engine.releaseFirstFrame();
    QCoreApplication::processEvents();
    EXPECT_TRUE(ready);
    // The size asked for has replaced the 1280 x 720 that the view started with.
    EXPECT_EQ(view.root().window()->size(), QSize(1000, 720));
}

TEST_F(WindowManagerTest, TellsWhetherTheUserWorksWithTheClient) {
    QList<LifecycleState> states;
    QObject::connect(manager, &WindowManager::lifecycleStateChanged,
                     [&](LifecycleState state) { states << state; });
    manager->show();
    manager->focus();
    QCoreApplication::processEvents();
    EXPECT_EQ(manager->lifecycleState(), LifecycleState::Resumed);
    manager->hide();
    QCoreApplication::processEvents();
    // last() needs a list that is not empty, so the test stops here if no state was reported.
    ASSERT_FALSE(states.isEmpty());
    EXPECT_EQ(states.last(), LifecycleState::Hidden);
}

} // namespace vossik

#include "engine/engine.h"

#include "engine/plugins/plugins.h"
#include "engine/plugins/register_plugins.h"
#include "engine/plugins/window_manager.h"
#include "engine/view.h"
#include "engine/view_controller.h"
#include "tests/support/async.h"
#include <QApplication>
#include <QLabel>
#include <QWidget>
#include <gtest/gtest.h>

namespace vossik {

TEST(Engine, CallsBackAfterAFrameThatIsHeldBackAndShowsNothingUntilItIsReleased) {
    View view(800, 600);
    Engine engine(view, EngineProject(L"data"));
    bool framed = false;
    engine.holdFirstFrame();
    engine.afterNextFrame([&] { framed = true; });
    settle();
    EXPECT_FALSE(framed) << "the application has not started";

    engine.beginFrames();
    settle();
    EXPECT_TRUE(framed);
    EXPECT_FALSE(engine.firstFrameShown().isFinished());
    EXPECT_TRUE(view.root().isHidden());

    engine.releaseFirstFrame();
    settle();
    EXPECT_TRUE(engine.firstFrameShown().isFinished());
    EXPECT_FALSE(view.root().isHidden());
}

TEST(Engine, HasNoEngineWithoutAnApplicationLibrary) {
    const ViewController controller(800, 600, EngineProject(L"elsewhere"));
    EXPECT_EQ(controller.engine(), nullptr);
    EXPECT_EQ(controller.view(), nullptr);
}

TEST(Engine, StartsTheApplicationWhenTheRunnerHasRegisteredThePlugins) {
    ViewController controller(1280, 720, EngineProject(L"data"));
    ASSERT_NE(controller.engine(), nullptr);
    EXPECT_THROW(controller.engine()->plugins(), std::logic_error);
    registerPlugins(*controller.engine());
    const QWidget& root = controller.view()->root();
    EXPECT_TRUE(root.findChildren<QLabel*>().isEmpty());

    settle();
    EXPECT_FALSE(root.findChildren<QLabel*>().isEmpty());
    EXPECT_TRUE(root.isVisible());
}

} // namespace vossik

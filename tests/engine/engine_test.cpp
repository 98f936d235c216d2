#include "engine/engine.h"

#include "engine/plugins/plugins.h"
#include "engine/plugins/register_plugins.h"
#include "engine/plugins/window_manager.h"
#include "engine/view.h"
#include "engine/view_controller.h"
#include <QApplication>
#include <QLabel>
#include <QWidget>
#include <gtest/gtest.h>

namespace vossik {

TEST(Engine, CallsBackAfterAFrameThatIsHeldBackAndShowsNothingUntilItIsReleased) {
    View view(800, 600);
    Engine engine(view, EngineProject(L"data"));
    QStringList told;
    engine.holdFirstFrame();
    engine.afterNextFrame([&] { told << QStringLiteral("frame"); });
    engine.whenFirstFrameIsShown([&] { told << QStringLiteral("shown"); });
    QCoreApplication::processEvents();
    EXPECT_EQ(told, QStringList()) << "the application has not started";

    engine.beginFrames();
    QCoreApplication::processEvents();
    EXPECT_EQ(told, QStringList{QStringLiteral("frame")});
    EXPECT_TRUE(view.root().isHidden());

    engine.releaseFirstFrame();
    QCoreApplication::processEvents();
    EXPECT_EQ(told, (QStringList{QStringLiteral("frame"), QStringLiteral("shown")}));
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

    QCoreApplication::processEvents();
    EXPECT_FALSE(root.findChildren<QLabel*>().isEmpty());
    QCoreApplication::processEvents(); // the first frame
    EXPECT_TRUE(root.isVisible());
    EXPECT_EQ(root.window()->windowTitle(), QStringLiteral("vossik"));
}

} // namespace vossik

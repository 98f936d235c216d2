/*
 * The tests follow the engine from its creation to the first visible frame. Frames begin only on
 * request, and a hold on the first one keeps the view hidden while callbacks already run. A
 * ViewController adds the application library, which starts once the event loop runs after the
 * plugins have been registered.
 */
#include "engine/engine.h"

#include "engine/plugins/plugins.h"
#include "engine/plugins/register_plugins.h"
#include "engine/plugins/window_manager.h"
#include "engine/view.h"
#include "engine/view_controller.h"
#include "tests/support/async.h"
#include <QApplication>
#include <QFile>
#include <QTemporaryDir>
#include <QWidget>
#include <gtest/gtest.h>

namespace vossik {

TEST(Engine, CallsBackAfterAFrameThatIsHeldBackAndShowsNothingUntilItIsReleased) {
    View view(800, 600);
    Engine engine(view, EngineProject(L"data"));
    bool framed = false;
    // The hold is set before frames begin. It delays only the showing: the callback still comes,
    // while firstFrameShown() stays open until the release.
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
    // A missing library does not throw but leaves both pointers null, so callers have to check
    // engine() before using it.
    const ViewController controller(800, 600, EngineProject(L"elsewhere"));
    EXPECT_EQ(controller.engine(), nullptr);
    EXPECT_EQ(controller.view(), nullptr);
}

TEST(Engine, StartsTheApplicationWhenTheRunnerHasRegisteredThePlugins) {
    const QTemporaryDir folder;
    const QString report = folder.filePath(QStringLiteral("report"));
    EngineProject project(L"test_application/data");
    project.entryArguments = {report.toStdString(), "show"};
    ViewController controller(1280, 720, project);
    ASSERT_NE(controller.engine(), nullptr);
    // plugins() may not be used before the registration, which does not start the application by
    // itself: the report file appears only after settle().
    EXPECT_THROW(controller.engine()->plugins(), std::logic_error);
    registerRunnerPlugins(*controller.engine());
    EXPECT_FALSE(QFile::exists(report));

    settle();
    EXPECT_TRUE(QFile::exists(report));
    EXPECT_TRUE(controller.view()->root().isVisible());
}

} // namespace vossik

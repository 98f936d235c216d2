#include "engine/application.h"
#include "engine/view.h"
#include "tests/support/async.h"
#include "tests/support/fake_plugins.h"
#include <gtest/gtest.h>

extern "C" vossik::Application* vossikMain(vossik::Engine&, const vossik::Plugins&,
                                           const std::vector<std::string>&);

namespace vossik {

TEST(Entry, ShowsTheWindowOnlyWhenItIsReady) {
    View view(1280, 720);
    Engine engine(view, EngineProject(L"data"));
    FakePlugins fakes;
    const std::unique_ptr<Application> application(vossikMain(engine, fakes.plugins(), {}));
    settle();
    EXPECT_FALSE(fakes.windowManager.visible);
    fakes.windowManager.ready.complete();
    settle();
    EXPECT_TRUE(fakes.windowManager.visible);
}

} // namespace vossik

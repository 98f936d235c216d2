#include "tests/connection/connection_bench.h"

namespace vossik {
namespace {

using namespace std::chrono_literals;

TEST(TunPreflightTest, QuotesArgumentsAsWindowsReadsThem) {
    const std::pair<QStringList, const char16_t*> cases[] = {
        {{}, u""},
        {{QString(), QStringLiteral("plain")}, u"\"\" plain"},
        {{QStringLiteral("a b")}, u"\"a b\""},
        {{QStringLiteral("say \"hi\"")}, u"\"say \\\"hi\\\"\""},
        {{QStringLiteral("C:\\my dir\\")}, u"\"C:\\my dir\\\\\""},
        {{QStringLiteral("a\\\"b")}, u"\"a\\\\\\\"b\""},
    };
    for (const auto& [arguments, line] : cases)
        EXPECT_EQ(quoteWindowsArguments(arguments), line);
}

class DriverTest : public ConnectionBench {};

// The driver's installer never stands in the way of a connect.
TEST_F(DriverTest, IsInstalledBeforeTheConnect) {
    use(TunnelMode::tun);
    platform.hasDriver = false;
    EXPECT_EQ(preflight.readiness(), WindowsTunPreflightStatus::wintunDriverMissing);
    finish(preflight.run());
    EXPECT_TRUE(hasLine("returned non-zero exit=-1; falling through")) << "there is none";

    QFile installer(folder.filePath(QStringLiteral("wintun_installer.exe")));
    ASSERT_TRUE(installer.open(QIODevice::WriteOnly));
    finish(preflight.run());
    EXPECT_TRUE(hasLine("Wintun pre-installer succeeded (exit=0)"));
    runner.answer = [](const Command& command) -> CommandResult {
        throw CommandFailure(command, QStringLiteral("denied"));
    };
    finish(preflight.run());
    EXPECT_TRUE(hasLine("returned non-zero exit=-2; falling through"));
    runner.answer = [](const Command&) { return CommandResult(); };
    platform.isAdmin = false;
    EXPECT_THROW(finish(preflight.run()), WindowsTunRequiresAdminException);
}

// A client that is told to stay by one of them would send away the successor of the other.
TEST_F(DriverTest, TwoRestartsAreOne) {
    const auto quit = []() -> Task<bool> { co_return true; };
    const Task<ElevatedRestart> first = preflight.restartElevated(quit);
    const Task<ElevatedRestart> second = preflight.restartElevated(quit);
    EXPECT_EQ(finish(first), ElevatedRestart::spawned);
    EXPECT_EQ(finish(second), ElevatedRestart::spawned);
    EXPECT_EQ(platform.started.size(), 1u);
}

} // namespace
} // namespace vossik

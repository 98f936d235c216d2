// Starts at bad moments: there is always a screen that works or says what is wrong.
#include "tests/shell/whole_client.h"
#include "tests/support/patience.h"

#include <fstream>
#include <sys/stat.h>

namespace vossik {

using namespace std::chrono_literals;
using Screen = AuthGate::Screen;

struct HardStartsTest : WholeClientTest {
    Screen start() {
        client->start();
        passTimeUntil([this] { return client->startup->gate().state().screen != Screen::checking; });
        return client->startup->gate().state().screen;
    }
    QString preferencesFile() const { return folder.filePath(QStringLiteral("shared_preferences.json")); }
};

TEST_F(HardStartsTest, AlwaysLeadToAScreen) {
    const struct {
        const char* trouble;
        std::function<void()> make;
        Screen expected;
    } cases[] = {
        {"the service fails",
         [this] {
             service.control(
                 {{"fault", "status"}, {"for", "/api/v3/client/bootstrap"}, {"status", 500}, {"times", -1}});
         },
         Screen::issue},
        {"damaged preferences", [this] { writeFileDurably(preferencesFile(), "{\"a\": "); }, Screen::signIn},
        {"the clock is a year off", [this] { clock.setNow(clock.now() + 365 * 24h); }, Screen::signIn},
        {"the service is silent",
         [this] {
             service.control(
                 {{"fault", "slow"}, {"for", "/api/v3/client/bootstrap"}, {"ms", 300}, {"times", -1}});
         },
         Screen::signIn},
        {"nothing can be stored",
         [this] {
             QFile::remove(preferencesFile());
             QDir().mkpath(preferencesFile() + QStringLiteral("/in the way"));
         },
         Screen::issue},
    };
    for (const auto& [trouble, make, expected] : cases) {
        SCOPED_TRACE(trouble);
        service.control({{"clear_faults", true}});
        client.reset();
        make();
        makeClient();
        EXPECT_EQ(start(), expected);
        clock.advance(6s);
        EXPECT_TRUE(client->fakes.windowManager.visible);
    }
}

// A file that gives no answer, as on a drive that hangs.
TEST_F(HardStartsTest, TellOnceOfAStageThatHangs) {
    QFile::remove(preferencesFile());
    ASSERT_EQ(mkfifo(preferencesFile().toLocal8Bit().constData(), 0600), 0);
    makeClient().start();
    {
        const StuckWorkers stuck(1);
        clock.advance(26s);
        EXPECT_TRUE(client->fakes.windowManager.visible);
        std::ofstream answer(preferencesFile().toStdString());
        writeFileDurably(preferencesFile(), "{}"); // the next who reads it finds a plain file
        answer << "{}";
    }
    passTimeUntil([this] { return client->startup->gate().state().screen == Screen::signIn; });
    clock.advance(26s);
    for (const char* line : {"startup.prerequisite.slow | stage=preferences-recovery threshold_ms=20000",
                             "startup.report | startup_timeout"})
        EXPECT_EQ(client->countPrinted(line), 1) << line;
}

} // namespace vossik

/*
 * Checks what the client does about its own version: asking the service for an update, and
 * sweeping old caches once a new build starts. Both work on a preferences file in a temporary
 * folder that lasts for the whole test. start() makes a new PostUpdateCleanup each time, so a
 * second call acts as the next launch and finds what the first one stored. The sweep callbacks add
 * their names to swept, in the order they run, and the one named in broken throws instead.
 */
#include "bundles/post_update_cleanup.h"
#include "bundles/update_service.h"
#include "tests/foundation/no_core.h"
#include "tests/identity/fake_service_calls.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"

#include <QTemporaryDir>
#include <gmock/gmock.h>

namespace vossik {

using namespace std::chrono_literals;

namespace {

struct UpdateTest : testing::Test {
    // The body of a destructor runs before the members are destroyed, so work still queued can use
    // the log and the preferences here.
    ~UpdateTest() override { settle(); }

    CleanupResult start(const char* build) {
        return await(PostUpdateCleanup({.preferences = preferences,
                                        .supportFolder = folder.path(),
                                        .currentBuildId = QString::fromLatin1(build),
                                        .pendingReconnectKey = QStringLiteral("pending_reconnect"),
                                        .clearProviderClientCaches = [this] { return sweep("memory"); },
                                        .clearSubscriptionCache = [this] { return sweep("subscription"); },
                                        .clearRoutingRuleCache = [this] { return sweep("rules"); },
                                        .log = log})
                         .run());
    }
    // The text is taken by value so that the coroutine owns it; a reference could outlive the
    // temporary made by the overload below.
    Task<> sweep(QString what) {
        if (what == broken)
            throw StateError(QStringLiteral("no"));
        swept += what;
        co_return;
    }
    Task<> sweep(const char* what) { return sweep(QString::fromLatin1(what)); }

    QTemporaryDir folder;
    QStringList lines;
    const LogLine log = [this](const QString& line) { lines += line; };
    // Members are initialised in the order they are declared, so folder and log have to stand
    // above the store that uses them.
    PreferencesStore preferences{folder.path() + QStringLiteral("/preferences.json"), log};
    QStringList swept;
    QString broken;
    FakeClock clock;
};

} // namespace

TEST_F(UpdateTest, OffersAnUpdateOnlyWithALinkThatMayBeOpened) {
    await(preferences.open());
    NoCore core;
    AppRuntimeInfo runtimeInfo({QStringLiteral("1.12.3"), QStringLiteral("7"), {}}, core, log);
    FakeServiceCalls calls;
    UpdateService updates({.calls = calls,
                           .preferences = preferences,
                           .clock = clock,
                           .runtimeInfo = runtimeInfo,
                           .machine = []() -> Task<MachineFacts> {
                               co_return MachineFacts{.operatingSystemVersion = QStringLiteral(
                                                          "\"Windows 11\" 10.0 (Build 22631)")};
                           },
                           .log = log});
    // Held by reference, so that the changes made further down reach the next check.
    Json& answer = calls.answers[QStringLiteral("app.check_update")];
    // None of the three downloads may be opened: one lies on another host, one has no https and
    // one is no object. With no link left, both has_update and force_update are told as false.
    answer = {{"has_update", true},
              {"force_update", true},
              {"latest_version", "2.4.0"},
              {"download_urls",
               {{{"name", "A"}, {"url", "https://elsewhere.example/a.exe"}},
                {{"name", "B"}, {"url", "http://localhost/a.exe"}},
                7}}};
    std::optional<UpdateInfo> info = await(updates.checkForUpdate());
    EXPECT_FALSE(info->hasUpdate || info->forceUpdate);
    // 1.12.3 is sent as 1 * 10000 + 12 * 100 + 3 = 11203, and the system version loses its quotes
    // and parentheses.
    EXPECT_EQ(calls.sent.back().second, Json({{"platform", "windows"},
                                              {"version_code", 11203},
                                              {"os_version", "Windows 11 10.0 Build 22631"}}));
    answer["download_urls"].push_back({{"name", "C"}, {"url", "https://localhost/a.exe"}});
    info = await(updates.checkForUpdate());
    EXPECT_TRUE(info->hasUpdate && info->forceUpdate);
    ASSERT_EQ(info->downloads.size(), 1);
    EXPECT_EQ(info->downloads.first().name, QStringLiteral("C"));
    // Only a real boolean counts; the string "true" offers nothing.
    answer["has_update"] = "true";
    EXPECT_FALSE(await(updates.checkForUpdate())->hasUpdate);
    calls.refuse(QStringLiteral("app.check_update"), 5000);
    // A refused call gives no info at all, unlike an answer without an update.
    EXPECT_FALSE(await(updates.checkForUpdate()));

    EXPECT_TRUE(updates.shouldOfferAfterSkip());
    await(updates.recordSkip());
    // After exactly 24 hours the skip still holds; one millisecond more ends it.
    clock.advance(24h);
    EXPECT_FALSE(updates.shouldOfferAfterSkip());
    clock.advance(1ms);
    EXPECT_TRUE(updates.shouldOfferAfterSkip());
    // The skip now lies about a year in the future. Were it still honoured, no update would be
    // offered until the clock had caught up.
    clock.setNow(clock.now() - std::chrono::years(1));
    EXPECT_TRUE(updates.shouldOfferAfterSkip()) << "the clock was ahead";
}

TEST_F(UpdateTest, TellsVersionsByNumber) {
    // Blanks and a suffix are ignored, so " 2.1.3-beta" gives 2 * 10000 + 1 * 100 + 3 = 20103. The
    // largest version is 999.99.99; 1000.0.0 and the incomplete 1.2 fall back to 20000, the code
    // of 2.0.0.
    for (const auto& [version, code] : {std::pair{u"2.0.0", 20000},
                                        {u" 2.1.3-beta", 20103},
                                        {u"999.99.99", 9999999},
                                        {u"1000.0.0", 20000},
                                        {u"1.100.0", 20000},
                                        {u"1.2", 20000}})
        EXPECT_EQ(versionCodeOf(QStringView(version).toString()), code);
}

TEST_F(UpdateTest, SweepsOnceAfterEachUpdate) {
    CleanupResult result = start("2.0.0+1");
    // With no trace of an earlier build there is nothing to sweep, and only the build is noted for
    // the next launch.
    EXPECT_EQ(result.status, QStringLiteral("first_launch"));
    EXPECT_FALSE(result.previousBuild);

    // One preference that the sweep has to remove and one that it must leave to the user.
    await(preferences.write(QStringLiteral("update_last_skip_time"), 5));
    await(preferences.write(QStringLiteral("settings_language"), QStringLiteral("de")));
    result = start("2.0.0+2");
    EXPECT_EQ(result.status, QStringLiteral("swept"));
    EXPECT_EQ(result.previousBuild, QStringLiteral("2.0.0+1"));
    EXPECT_GE(result.removed, 4);
    // Each name appears once, which also shows that the first launch swept nothing.
    EXPECT_EQ(swept.join(u' '), QStringLiteral("memory subscription rules"));
    EXPECT_FALSE(preferences.contains(QStringLiteral("update_last_skip_time")));
    EXPECT_TRUE(preferences.contains(QStringLiteral("settings_language")));

    EXPECT_EQ(start("2.0.0+2").status, QStringLiteral("clean"));
    EXPECT_EQ(swept.size(), 3);
}

TEST_F(UpdateTest, AStepThatFailsStopsNoOther) {
    // This folder alone makes the launch count as an update from "pre-marker" instead of a first
    // launch.
    ASSERT_TRUE(QDir(folder.path()).mkpath(QStringLiteral("rule_sub_blobs"))); // of a build without a mark
    broken = QStringLiteral("subscription");
    const CleanupResult result = start("2.0.0+1");
    EXPECT_EQ(result.status, QStringLiteral("swept_with_errors"));
    EXPECT_EQ(result.previousBuild, QStringLiteral("pre-marker"));
    // The error is collected under the name of its step, and the rules after it are still swept.
    EXPECT_EQ(result.errors, QStringList(QStringLiteral("subscription cache: no")));
    EXPECT_EQ(swept.join(u' '), QStringLiteral("memory rules"));
    // The build is noted in spite of the error, so the failed step is not tried again at the next
    // launch of the same build.
    EXPECT_EQ(start("2.0.0+1").status, QStringLiteral("clean"));
}

} // namespace vossik

/*
 * Checks how AppRuntimeInfo puts together the app version, build number and core version, and how
 * a Windows version is read from text. The fixture supplies a core with settable answers, a
 * built-in version and a log kept in lines; each of its tests awaits a load, then compares
 * value(). The Windows test stands alone.
 */
#include "foundation/app_runtime_info.h"

#include "base/error.h"
#include "foundation/windows_version.h"
#include "tests/support/async.h"

#include <gtest/gtest.h>

using namespace vossik;

namespace {

struct FakeCore : CoreVersionSource {
    std::function<bool()> load = [] { return true; };
    std::optional<Json> knownCapabilities;
    std::optional<Json> knownStatus;
    int loads = 0;

    // Counts the call before it suspends and answers a turn later, so a load stays pending long
    // enough for a second caller to join it.
    Task<bool> ensureLoaded() override {
        ++loads;
        co_await nextTurn();
        co_return load();
    }
    std::optional<Json> capabilities() override { return knownCapabilities; }
    std::optional<Json> runtimeStatus() override { return knownStatus; }
    QString binaryVersion() override { return QStringLiteral("binary"); }
};

class AppRuntimeInfoTest : public testing::Test {
protected:
    QStringList lines;
    const LogLine log = [this](const QString& line) { lines += line; };
    FakeCore core;
    const RuntimeVersionInfo builtIn = {QStringLiteral(" 2.0.0 "), QStringLiteral("741")};
};

} // namespace

TEST_F(AppRuntimeInfoTest, TakesTheCoreVersionFromTheFirstThatKnowsIt) {
    const Json status = {{"core_version", " status "}};
    const Json capabilities = {{"core_version", "capabilities"}};
    const Json empty = {{"core_version", " "}};
    // Status goes before capabilities, and both before the binary. A version of nothing but spaces
    // counts as unknown. After a failed load the first two still answer, but the binary is passed
    // over, so the last row has no version.
    const struct {
        bool canLoad;
        std::optional<Json> status, capabilities;
        std::optional<QString> version;
    } cases[] = {
        {true, status, capabilities, QStringLiteral("status")},
        {true, empty, capabilities, QStringLiteral("capabilities")},
        {true, std::nullopt, std::nullopt, QStringLiteral("binary")},
        {false, status, capabilities, QStringLiteral("status")},
        {false, std::nullopt, capabilities, QStringLiteral("capabilities")},
        {false, std::nullopt, std::nullopt, std::nullopt},
    };
    for (const auto& known : cases) {
        core.load = [&known] { return known.canLoad; };
        core.knownStatus = known.status;
        core.knownCapabilities = known.capabilities;
        AppRuntimeInfo info(builtIn, core, log);
        await(info.load());
        EXPECT_EQ(info.value(),
                  (RuntimeVersionInfo{QStringLiteral("2.0.0"), QStringLiteral("741"), known.version}));
    }
}

TEST_F(AppRuntimeInfoTest, SharesOneQuestionAndNeverFails) {
    AppRuntimeInfo info(builtIn, core, log, []() -> RuntimeVersionInfo {
        ADD_FAILURE() << "asked although the version is built in";
        return {};
    });
    int told = 0;
    const Subscription subscription = info.observe([&](const RuntimeVersionInfo&) { ++told; });
    const Task<> load = info.load();
    // Joins the question that load() has under way; once that has ended, the next call asks anew.
    // The observer is not told again, as the second answer equals the first.
    await(info.loadCoreVersion());
    await(load);
    EXPECT_EQ(core.loads, 1);
    await(info.loadCoreVersion());
    EXPECT_EQ(core.loads, 2);
    EXPECT_EQ(told, 1);

    // An exception drops the version found before and ends in the log, not at the caller.
    core.load = []() -> bool { throw StateError(QStringLiteral("broken")); };
    await(info.loadCoreVersion());
    EXPECT_EQ(info.value().coreVersion, std::nullopt);
    EXPECT_EQ(lines, QStringList(QStringLiteral("[AppRuntimeInfo] Core version query failed: broken")));
}

TEST_F(AppRuntimeInfoTest, TakesFromTheInstalledProgramWhatTheBuildLeftOut) {
    // Just the gap is filled: 2.0.0 stays in spite of 9, and the missing build number becomes 8.
    AppRuntimeInfo info({QStringLiteral("2.0.0")}, core, log,
                        [] { return RuntimeVersionInfo{QStringLiteral("9"), QStringLiteral(" 8 ")}; });
    await(info.load());
    EXPECT_EQ(info.value().appVersion, QStringLiteral("2.0.0"));
    EXPECT_EQ(info.value().buildNumber, QStringLiteral("8"));

    AppRuntimeInfo failing({}, core, log,
                           []() -> RuntimeVersionInfo { throw SystemError(QStringLiteral("refused")); });
    await(failing.load());
    EXPECT_EQ(lines, QStringList(QStringLiteral("[AppRuntimeInfo] PackageInfo load failed: refused")));
}

// The numbers decide the name: build 22631 is Windows 11 although its text says 10. 6.0 is shown
// by number, and unreadable text counts as 10.0 with build 0.
TEST(WindowsVersion, ComesFromTheSystemsText) {
    const struct {
        const char* text;
        WindowsVersion version;
        const char* name;
    } cases[] = {
        {R"("Windows 10 Pro" 10.0 (Build 22631))", {10, 0, 22631}, "Windows 11"},
        {R"("Windows 10 Pro" 10.0 (Build 19045))", {10, 0, 19045}, "Windows 10"},
        {R"("Windows 8.1" 6.3 (Build 9600))", {6, 3, 9600}, "Windows 8.1"},
        {R"("Windows Server 2008" 6.0 (Build 6002))", {6, 0, 6002}, "Windows 6.0"},
        {"?", {10, 0, 0}, "Windows 10"},
    };
    for (const auto& known : cases) {
        const WindowsVersion version = windowsVersionOf(QString::fromLatin1(known.text));
        EXPECT_EQ(version, known.version) << known.text;
        EXPECT_EQ(version.name(), QString::fromLatin1(known.name));
    }
}

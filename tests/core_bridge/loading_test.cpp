#include "foundation/failures.h"
#include "tests/core_bridge/bridge.h"

using namespace vossik;

namespace {

const QString thumbprint = QStringLiteral("0123456789ABCDEF0123456789ABCDEF01234567");

QString copyLibrary(const QString& folder) {
    QDir().mkpath(folder);
    const QString path = folder + QStringLiteral("/vlkcore.dll");
    QFile::copy(QString::fromUtf8(VLKCORE_required), path);
    return path;
}

} // namespace

TEST(CoreLibrary, IsLoadedOnceForAllThatAsk) {
    Bridge bridge;
    EXPECT_THROW(bridge.bindings.queryCapabilities(), StateError);
    const Task<bool> first = bridge.bindings.initialize();
    const Task<bool> second = bridge.bindings.initialize();
    EXPECT_TRUE(await(first));
    EXPECT_TRUE(await(second));
    EXPECT_EQ(bridge.count("Searching for vlkcore.dll in 4 paths"), 1);
    EXPECT_EQ(bridge.count("initialize() joined in-flight library load"), 1);
    EXPECT_EQ(bridge.count("In-place outbound swap self-test passed"), 1);
    EXPECT_EQ(bridge.count("Embedded cored self-test passed"), 1);
    const qsizetype lines = bridge.lines.size();
    EXPECT_TRUE(await(bridge.bindings.initialize()));
    EXPECT_EQ(bridge.lines.size(), lines);
}

TEST(CoreLibrary, IsOpenedOnlyWhenItsSignerIsTheMaker) {
    const struct {
        const char* output;
        int exitCode;
        bool isLoaded;
    } cases[] = {{"UnknownError|0123456789abcdef0123456789abcdef01234567\r\n", 0, true},
                 {"Valid|0123456789ABCDEF0123456789ABCDEF01234567", 0, true},
                 {"Valid|1123456789ABCDEF0123456789ABCDEF01234567", 0, false},
                 {"HashMismatch|0123456789ABCDEF0123456789ABCDEF01234567", 0, false},
                 {"Valid|0123456789ABCDEF0123456789ABCDEF01234567", 1, false},
                 {"", 0, false}};
    for (const auto& [output, exitCode, isLoaded] : cases) {
        Bridge bridge(VLKCORE_required, thumbprint);
        bridge.runner.answer = [&](const Command&) {
            EXPECT_EQ(bridge.count("Loading library"), 0);
            return CommandResult{exitCode, output, {}};
        };
        EXPECT_EQ(await(bridge.bindings.initialize()), isLoaded) << output;
        EXPECT_EQ(bridge.count("Loading library"), isLoaded);
        EXPECT_EQ(bridge.count("refusing to load unsigned or unverifiable DLL"), !isLoaded);
        EXPECT_EQ(bridge.runner.commands.size(), 1);
    }
    Bridge withoutPowerShell(VLKCORE_required, thumbprint);
    withoutPowerShell.runner.answer = [](const Command& command) -> CommandResult {
        throw CommandFailure(command, QStringLiteral("not there"));
    };
    EXPECT_FALSE(await(withoutPowerShell.bindings.initialize()));
    EXPECT_EQ(withoutPowerShell.count("DLL signature check unavailable: "), 1);
}

TEST(CoreLibrary, IsLoadedAlthoughItsSignatureIsUnknownWhenNoSignerIsSet) {
    Bridge bridge(VLKCORE_required);
    bridge.runner.answer = [](const Command&) { return CommandResult{0, "NotSigned|", {}}; };
    EXPECT_TRUE(await(bridge.bindings.initialize()));
    settle();
    EXPECT_EQ(bridge.count("WARNING: DLL signature verification failed or unsigned"), 1);
}

TEST(CoreLibrary, IsSearchedInOrderAndCheckedByItsRealPath) {
    const QTemporaryDir folder;
    const QString installation = folder.filePath(QStringLiteral("a$b`c\u201Dd[1]"));
    const QString support = folder.filePath(QStringLiteral("support"));
    QStringList lines;
    FakeCommandRunner runner;
    const auto find = [&] {
        lines.clear();
        RustFfiBindings bindings({installation, support, thumbprint}, runner,
                                 [&](const QString& line) { lines += line; });
        await(bindings.initialize());
        return lines.value(1);
    };
    const auto found = [](const QString& path) {
        return QStringLiteral("[VlkCore] Found library at: ") + QDir::toNativeSeparators(path);
    };

    EXPECT_EQ(find(), QStringLiteral("[VlkCore] Library not found in any search path"));

#ifndef Q_OS_WIN // where the system's own folder is the only one
    const QByteArray searched = qgetenv("LD_LIBRARY_PATH");
    const QString system = folder.filePath(QStringLiteral("system"));
    copyLibrary(system);
    const QString workingFolder = QDir::currentPath();
    QDir::setCurrent(system);
    qputenv("LD_LIBRARY_PATH", ".");
    EXPECT_EQ(find(), QStringLiteral("[VlkCore] Library not found in any search path"));
    QDir::setCurrent(workingFolder);
    qputenv("LD_LIBRARY_PATH", system.toLocal8Bit());
    EXPECT_EQ(find(), QStringLiteral("[VlkCore] Found library in system path: vlkcore.dll"));
    EXPECT_TRUE(runner.commands.last().arguments.last().contains(QDir::toNativeSeparators(system)));
    qputenv("LD_LIBRARY_PATH", searched);
#endif

    copyLibrary(support + QStringLiteral("/bin"));
    EXPECT_EQ(find(), found(QStringLiteral("vlkcore.dll")));
    copyLibrary(installation);
    EXPECT_EQ(find(), found(QStringLiteral("vlkcore.dll")));
    EXPECT_TRUE(runner.commands.last().arguments.last().contains(QStringLiteral("a`$b``c`\u201Dd[1]")));
    EXPECT_TRUE(runner.commands.last().arguments.last().contains(QStringLiteral(" -LiteralPath \"")));
    copyLibrary(installation + QStringLiteral("/data/bundle/assets/bin"));
    EXPECT_EQ(find(), found(QStringLiteral("data/bundle/assets/bin/vlkcore.dll")));
    copyLibrary(installation + QStringLiteral("/data/vlk-rt"));
    EXPECT_EQ(find(), found(QStringLiteral("data/vlk-rt/vlkcore.dll")));
}

TEST(CoreLibrary, IsBoundInWholeGroups) {
    Bridge withoutRequired(VLKCORE_without_qlog);
    for (int attempt = 1; attempt <= 2; ++attempt) {
        EXPECT_FALSE(await(withoutRequired.bindings.initialize()));
        EXPECT_EQ(withoutRequired.count("[VlkCore] Failed to load library: "), attempt);
    }
    EXPECT_THROW(withoutRequired.bindings.functions(), StateError);

    Bridge withoutCapabilities(VLKCORE_without_capabilities);
    withoutCapabilities.load();
    EXPECT_FALSE(withoutCapabilities.bindings.functions().vlk_query_pending_flows);
    EXPECT_EQ(withoutCapabilities.bindings.queryRuntimeStatus(), std::nullopt);

    Bridge carelessSwap(VLKCORE_careless_swap);
    ASSERT_TRUE(await(carelessSwap.bindings.initialize()));
    EXPECT_EQ(carelessSwap.count("In-place outbound swap SELF-TEST FAILED"), 1);
    EXPECT_EQ(await(carelessSwap.bindings.swapOutbound(QStringLiteral("{}"))), unsupportedByCore);
    EXPECT_EQ(carelessSwap.calls("vlk_set_active_outbound"), 2);

    Bridge qa(VLKCORE_qa);
    qa.load();
    EXPECT_TRUE(qa.bindings.hasDebugCrashTriggers());
}

TEST(CoreLibrary, AnswersForWhatAnOldCoreLacks) {
    Bridge bridge(VLKCORE_required);
    EXPECT_EQ(await(bridge.bindings.recoverOrphanedNativeTun()), unsupportedByCore);
    bridge.load();
    RustFfiBindings& core = bridge.bindings;
    EXPECT_EQ(await(core.startNativeTun({})), unsupportedByCore);
    EXPECT_EQ(await(core.updateNativeTunBypass({})), unsupportedByCore);
    EXPECT_THROW(await(core.reloadRouting({})), StateError);
    EXPECT_EQ(core.setUdpFailLoud(true), -1);
    EXPECT_EQ(core.setCrashDir({}), -1);
    for (const std::int64_t answer :
         {std::int64_t(core.coredStart()), std::int64_t(core.coredStop()),
          std::int64_t(core.coredListeningPort()), core.startNativeTunAsync({}),
          std::int64_t(core.nativeTunStartStatus(1)), std::int64_t(await(core.recoverOrphanedNativeTun())),
          std::int64_t(core.kestrilSubscribe({})), std::int64_t(core.setCoreFileLogEnabled(true))})
        EXPECT_EQ(answer, unsupportedByCore);
    EXPECT_EQ(core.probeTun(), std::nullopt);
    EXPECT_EQ(core.kestrilStatus(), std::nullopt);
    EXPECT_FALSE(core.hasDebugCrashTriggers());
    EXPECT_THROW(core.debugTriggerPanic(), StateError);
    EXPECT_THROW(await(core.ensureProviderV3Validator()), ProviderV3ContractIncompatibility);
}

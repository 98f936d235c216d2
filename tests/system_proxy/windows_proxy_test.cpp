#include "tests/system_proxy/proxied_computer.h"

#include "base/files.h"
#include "system_proxy/internet_settings_registry.h"
#include "system_proxy/powershell_scripts.h"
#include "system_proxy/windows_proxy_snapshot.h"

#include <QTcpServer>

using namespace vossik;
using namespace std::chrono_literals;

namespace {

using enum InternetSetting;
using Config = WinInetConnectionConfig;

const QString stateKey = QStringLiteral("ormic_core_desktop_proxy_state_v2");

class WindowsProxyTest : public testing::Test {
protected:
    WindowsProxyTest() { windows.userSets(own); }

    const RegistryValueState& value(InternetSetting setting) const { return windows.machine.values[setting]; }
    // Lets the call of this name fail from the n-th on, or until the m-th.
    void failCalls(const QString& name, int from = 1, int until = INT_MAX) {
        windows.onCall = [name, from, until, count = 0](const QString& call) mutable {
            if (call == name && ++count >= from && count < until)
                throw WindowsRegistryException(5, QStringLiteral("refused"));
        };
    }
    void expectOwnSettings() const {
        EXPECT_TRUE(windows.machine.network.sameAs(own))
            << jsonText(windows.machine.network.toJson()).toStdString();
        EXPECT_EQ(value(ProxyServer).trimmedText(), own.server);
        EXPECT_EQ(value(AutoConfigURL).trimmedText(), own.autoUrl);
        EXPECT_EQ(value(ProxyOverride).trimmedText(), own.bypass);
    }

    const Config own{std::nullopt, 3 | 4, QStringLiteral("10.0.0.5:3128"), QStringLiteral("corp.test"),
                     QStringLiteral("http://pac.test/")};
    ProxiedComputer computer;
    FakeWindowsSettings& windows = computer.windows;
};

} // namespace

TEST_F(WindowsProxyTest, TheUsersSettingsAreOnTheDiskBeforeAnythingChangesAndStay) {
    QByteArray atFirstWrite;
    windows.onCall = [&](const QString& call) {
        if (atFirstWrite.isEmpty() && call.startsWith(QStringLiteral("delete")))
            atFirstWrite = readFile(computer.preferencesPath());
    };
    ProxiedComputer::Run run(computer);
    EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
    EXPECT_TRUE(atFirstWrite.contains("10.0.0.5:3128"));
    const QString first = run.preferences.readText(stateKey).value();
    EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
    EXPECT_EQ(run.preferences.readText(stateKey), first);
    EXPECT_EQ(await(run.proxy.observe()), SystemProxyState::healthy);
    windows.userSets(own);
    EXPECT_EQ(await(run.proxy.observe()), SystemProxyState::mismatch);

    EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
    const Task<> disabling = run.proxy.disable({});
    EXPECT_NE(await(run.proxy.observe()), SystemProxyState::healthy) << "it is about to be given back";
    EXPECT_TRUE(disabling.isFinished());
}

TEST_F(WindowsProxyTest, WhereNothingIsSetNothingIsWrong) {
    ProxiedComputer::Run run(computer, false);
    EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
    EXPECT_EQ(await(run.proxy.observe()), SystemProxyState::healthy);
}

TEST_F(WindowsProxyTest, ClaimsNoProxyThatTheUsersProgramsDoNotFollow) {
    windows.isOfDesktopUser = false; // an administrator's password has started the client
    ProxiedComputer::Run run(computer);
    EXPECT_EQ(computer.failureOf(run.proxy.enable({})),
              QStringLiteral("The client runs as another Windows user than your programs"));
    EXPECT_NE(await(run.proxy.observe()), SystemProxyState::healthy);
    EXPECT_EQ(computer.failureOf(run.proxy.disable({})), QString());
    expectOwnSettings();
}

TEST_F(WindowsProxyTest, OpensNoDirectWayWhileItsPortsChange) {
    const auto isOurs = [this] {
        return isProxyOn(windows.machine.values) && (windows.machine.network.flags & Config::proxy) &&
               value(ProxyServer).trimmedText().startsWith(QStringLiteral("127.0.0.1:")) &&
               windows.machine.network.server.startsWith(QStringLiteral("127.0.0.1:"));
    };
    ProxiedComputer::Run run(computer);
    EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
    windows.onCall = [&](const QString& call) { EXPECT_TRUE(isOurs()) << "before " << call.toStdString(); };
    EXPECT_EQ(computer.failureOf(run.proxy.enable({.http = 31081, .socks = 31080})), QString());
    EXPECT_EQ(value(ProxyServer).data, QStringLiteral("127.0.0.1:31081"));

    // One that cannot be moved may not stay at a port where nobody listens.
    failCalls(QStringLiteral("setValue"), 1, 2);
    EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
    EXPECT_EQ(value(ProxyServer).data, QStringLiteral("127.0.0.1:21081"));

    failCalls(QStringLiteral("read connection LAN"));
    EXPECT_NE(computer.failureOf(run.proxy.enable({.http = 31081, .socks = 31080})), QString());
    windows.onCall = {};
    EXPECT_EQ(value(ProxyServer).data, QStringLiteral("127.0.0.1:21081"));
    EXPECT_EQ(await(run.proxy.observe()), SystemProxyState::mismatch) << "and the client must not deny it";
    EXPECT_EQ(computer.failureOf(run.proxy.disable({})), QString());
    expectOwnSettings();
}

TEST_F(WindowsProxyTest, ASwitchedOffLeftoverKeepsNobodyFromConnecting) {
    for (const bool hasRecord : {true, false}) {
        {
            ProxiedComputer::Run run(computer);
            EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
        }
        Config off = windows.machine.network;
        off.flags = Config::direct;
        windows.userSets(off);
        if (!hasRecord)
            computer.setFiles({});
        for (int start = 0; start < 2; ++start) {
            ProxiedComputer::Run run(computer);
            EXPECT_EQ(computer.failureOf(run.proxy.recover({})), QString());
            EXPECT_EQ(value(ProxyServer).trimmedText(), hasRecord ? own.server : QString());
            EXPECT_EQ(windows.machine.network.server, value(ProxyServer).trimmedText());
        }
    }
    ProxiedComputer::Run run(computer);
    EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
}

TEST_F(WindowsProxyTest, AFailedWritePutsAllValuesBack) {
    const RegistryValues before = windows.machine.values;
    failCalls(QStringLiteral("set ProxyServer"), 1, 2);
    computer.commands.answer = [](const Command&) { return CommandResult{1, {}, "denied"}; };
    ProxiedComputer::Run run(computer);
    EXPECT_EQ(computer.failureOf(run.proxy.enable({})),
              QStringLiteral("Write Windows proxy registry value ProxyServer, exit=1, stderr=denied"));
    EXPECT_TRUE(windows.machine.values.sameAs(before));
}

TEST_F(WindowsProxyTest, ADiskThatTakesNothingKeepsNobodyFromHisSettings) {
    ProxiedComputer::Run run(computer);
    EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
    const QString path = computer.preferencesPath();
    ASSERT_TRUE(QFile::rename(path, path + u'~') && QDir().mkpath(path));
    EXPECT_EQ(computer.failureOf(run.proxy.disable({})), QString());
    expectOwnSettings();

    // What he sets now is what the next connection gives back.
    ASSERT_TRUE(QDir().rmdir(path) && QFile::rename(path + u'~', path));
    const Config newer{std::nullopt, 3, QStringLiteral("10.0.0.6:80"), QStringLiteral("new.test"), {}};
    windows.userSets(newer);
    EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
    EXPECT_EQ(computer.failureOf(run.proxy.disable({})), QString());
    EXPECT_TRUE(windows.machine.network.sameAs(newer));
    EXPECT_TRUE(run.preferences.keys().isEmpty());
}

TEST_F(WindowsProxyTest, ARecordThatStaysUndoesNothingLater) {
    {
        ProxiedComputer::Run run(computer);
        EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
        const QString copy = computer.recordCopyPath();
        ASSERT_TRUE(QFile::remove(copy) && QDir().mkpath(copy)); // which cannot be removed as a file
        EXPECT_EQ(computer.failureOf(run.proxy.disable({})), QString());
        expectOwnSettings();
    }
    Config withoutScript = own;
    withoutScript.flags = 3;
    windows.userSets(withoutScript);
    ProxiedComputer::Run next(computer);
    EXPECT_EQ(computer.failureOf(next.proxy.recover({})), QString());
    EXPECT_EQ(windows.machine.network.toJson(), withoutScript.toJson());
}

TEST_F(WindowsProxyTest, VerificationLooksThreeTimesAndNamesWhatDiffers) {
    int looks = 0;
    windows.onCall = [&](const QString& call) {
        if (!isProxyOn(windows.machine.values) || call != QStringLiteral("query ProxyEnable"))
            return;
        ++looks;
        windows.machine.values[AutoDetect] = RegistryValueState::number(1);
        windows.machine.values[AutoConfigURL] = RegistryValueState::text(QStringLiteral("http://x/"));
    };
    windows.userSets({std::nullopt, 1, {}, {}, {}});
    ProxiedComputer::Run run(computer);
    const auto start = computer.clock.steady();
    const QString failure = computer.failureOf(run.proxy.enable({}));
    EXPECT_TRUE(failure.startsWith(
        QStringLiteral("Windows proxy verify mismatch after apply: AutoConfigURL still set "
                       "(\"http://x/\"); AutoDetect=1 (expected 0). ")))
        << failure.toStdString();
    EXPECT_EQ(looks, 3);
    EXPECT_GE(computer.clock.steady() - start, 240ms);

    windows.onCall = nullptr;
    EXPECT_EQ(computer.failureOf(run.proxy.disable({})), QString());
    // Twice wrong, then right: the apply has succeeded.
    windows.onCall = [&, count = 0](const QString& call) mutable {
        if (isProxyOn(windows.machine.values) && call == QStringLiteral("query ProxyEnable"))
            windows.machine.values[AutoDetect] = RegistryValueState::number(++count < 3 ? 1 : 0);
    };
    EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
}

TEST_F(WindowsProxyTest, WhatAnotherProgramChangesDuringTheRestoreStays) {
    ProxiedComputer::Run run(computer);
    EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
    windows.onCall = [&, isPlanned = false](const QString& call) mutable {
        if (isPlanned && call == QStringLiteral("query ProxyEnable"))
            windows.machine.values[ProxyServer] = RegistryValueState::text(QStringLiteral("10.8.8.8:80"));
        isPlanned |= call == QStringLiteral("read connection LAN");
    };
    EXPECT_EQ(computer.failureOf(run.proxy.disable({})),
              QStringLiteral("WinInet restore unconfirmed for 1 connection(s)"));
    EXPECT_EQ(value(ProxyServer).data, QStringLiteral("10.8.8.8:80"));
    EXPECT_TRUE(run.preferences.contains(stateKey));
    windows.onCall = nullptr;
    EXPECT_EQ(computer.failureOf(run.proxy.disable({})), QString());
    EXPECT_EQ(value(ProxyServer).data, QStringLiteral("10.8.8.8:80"));
    EXPECT_TRUE(isProxyOn(windows.machine.values));
}

TEST_F(WindowsProxyTest, WhicheverReadOfARestoreAnotherProgramMeetsItsProxyStays) {
    bool hasMet = true;
    for (int moment = 0; std::exchange(hasMet, false); ++moment) {
        windows.onCall = nullptr;
        windows.userSets(own);
        ProxiedComputer::Run run(computer);
        ASSERT_EQ(computer.failureOf(run.proxy.enable({})), QString());
        windows.onCall = [&, reads = 0](const QString& call) mutable {
            if ((call != u"query ProxyServer" && call != u"read connection LAN") || reads++ != moment)
                return;
            hasMet = true;
            windows.machine.values[ProxyServer] = RegistryValueState::text(QStringLiteral("10.8.8.8:80"));
            windows.machine.values[ProxyEnable] = RegistryValueState::number(1);
        };
        computer.failureOf(run.proxy.disable({}));
        windows.onCall = nullptr;
        ASSERT_EQ(computer.failureOf(run.proxy.disable({})), QString()) << moment;
        if (hasMet)
            ASSERT_EQ(value(ProxyServer).trimmedText(), QStringLiteral("10.8.8.8:80")) << moment;
    }
}

// It took our place while we were connected.
TEST_F(WindowsProxyTest, AProgramThatPutsOurSettingsBackAfterTheDisconnectLeavesNobodyOffline) {
    QTcpServer listener;
    ASSERT_TRUE(listener.listen(QHostAddress::LocalHost));
    const LocalPorts ports{.http = listener.serverPort(), .socks = listener.serverPort()};
    ProxiedComputer::Run run(computer);
    const auto expectToStay = [this](const Config& config) {
        windows.userSets(config);
        computer.clock.advance(30s);
        settle();
        EXPECT_EQ(windows.network().toJson(), config.toJson());
    };
    EXPECT_EQ(computer.failureOf(run.proxy.enable(ports)), QString());
    const Config ours = windows.network();
    expectToStay({std::nullopt, 3, QStringLiteral("127.0.0.1:8888"), {}, {}});
    EXPECT_EQ(computer.failureOf(run.proxy.disable(ports)), QString());
    expectToStay(ours); // another client like this one is connected
    listener.close();
    expectToStay({std::nullopt, 3, ours.server, QStringLiteral("<local>"), {}}); // by hand
    windows.userSets(ours);
    computer.clock.advance(30s);
    runUntil([&] { return windows.network().sameAs(own); });
    settle();
    expectOwnSettings();

    // While a connection stands, its core may be away for a moment.
    EXPECT_EQ(computer.failureOf(run.proxy.enable(ports)), QString());
    windows.userSets(own);
    EXPECT_EQ(computer.failureOf(run.proxy.enable(ports)), QString());
    expectToStay(ours);
}

TEST_F(WindowsProxyTest, DialUpEntriesAreSetAndGivenBackToo) {
    const Config vpn{QStringLiteral("VPN"), 1 | 8, {}, {}, {}};
    const Config gone{QStringLiteral("gone"), 1, {}, {}, {}};
    windows.machine.entries = {vpn, gone};
    ProxiedComputer::Run run(computer);
    EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
    EXPECT_EQ(windows.machine.entries[0].server, QStringLiteral("127.0.0.1:21081"));
    windows.machine.entries.removeLast();
    EXPECT_EQ(computer.failureOf(run.proxy.disable({})), QString());
    EXPECT_TRUE(windows.machine.entries[0].sameAs(vpn));
    expectOwnSettings();

    for (const char* call : {"list entries", "write connection VPN"}) {
        failCalls(QString::fromLatin1(call));
        EXPECT_EQ(computer.failureOf(run.proxy.enable({})),
                  QStringLiteral("System proxy applied partially; some RAS profiles could not be verified"));
        EXPECT_TRUE(isProxyOn(windows.machine.values));
        EXPECT_EQ(computer.failureOf(run.proxy.disable({})), QString());
    }

    windows.onCall = nullptr;
    EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
    const Config newer{QStringLiteral("VPN"), 3, QStringLiteral("10.1.1.2:80"), {}, {}};
    windows.machine.entries[0] = newer;
    EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
    EXPECT_EQ(computer.failureOf(run.proxy.disable({})), QString());
    EXPECT_EQ(windows.machine.entries[0].toJson(), newer.toJson()) << "a connection has begun anew";
}

TEST_F(WindowsProxyTest, AnEntryThatCannotBeReadIsToldOnceHoldsUpNobodyAndIsGivenBackLater) {
    const Config vpn{QStringLiteral("VPN"), 3, QStringLiteral("10.1.1.1:80"), QStringLiteral("vpn.test"), {}};
    constexpr LocalPorts others{.http = 21091, .socks = 21090};
    for (const std::optional<LocalPorts> next : {std::optional<LocalPorts>(), {LocalPorts()}, {others}}) {
        SCOPED_TRACE(next ? next->http : 0);
        windows.machine.entries = {vpn};
        ProxiedComputer::Run run(computer);
        EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
        failCalls(QStringLiteral("read connection VPN"));
        EXPECT_EQ(computer.failureOf(run.proxy.disable({})), QString());
        expectOwnSettings();
        EXPECT_EQ(run.proxy.takeLostEntries(), QStringList(QStringLiteral("VPN")));
        EXPECT_EQ(run.proxy.takeLostEntries(), QStringList());
        windows.onCall = nullptr;
        if (next)
            EXPECT_EQ(computer.failureOf(run.proxy.enable(*next)), QString());
        EXPECT_EQ(computer.failureOf(run.proxy.disable(next.value_or(LocalPorts()))), QString());
        EXPECT_EQ(windows.machine.entries[0].toJson(), vpn.toJson());
    }
}

TEST_F(WindowsProxyTest, APowerCutAfterTheDisconnectTakesNothing) {
    ProxiedComputer::Run run(computer);
    EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
    windows.onCall = [this](const QString& call) {
        if (call == QStringLiteral("flush"))
            EXPECT_TRUE(readFile(computer.preferencesPath()).contains("10.0.0.5"))
                << "the record has gone first";
    };
    EXPECT_EQ(computer.failureOf(run.proxy.disable({})), QString());
    EXPECT_TRUE(windows.onDisk.network.sameAs(own));
    EXPECT_TRUE(windows.onDisk.values.sameAs(windows.machine.values));
}

// The client is killed while connected by ports of the user's choice, and the preferences are torn.
TEST_F(WindowsProxyTest, ALostRecordLeavesNoDeadProxy) {
    const LocalPorts ports{.http = 31081, .socks = 31080};
    const Config vpn{QStringLiteral("VPN"), 3, QStringLiteral("10.1.1.1:80"), {}, {}};
    for (const bool hasCopy : {true, false}) {
        SCOPED_TRACE(hasCopy);
        windows.userSets(own);
        windows.machine.entries = {vpn};
        EXPECT_EQ(computer.failureOf(ProxiedComputer::Run(computer).proxy.enable(ports)), QString());
        computer.setFiles({"{}", hasCopy ? computer.files().recordCopy : QByteArray()});

        ProxiedComputer::Run run(computer);
        EXPECT_EQ(computer.failureOf(run.proxy.recover({})), QString());
        EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
        EXPECT_EQ(computer.failureOf(run.proxy.disable({})), QString());
        EXPECT_EQ(windows.machine.entries[0].server, hasCopy ? vpn.server : QString());
        EXPECT_EQ(value(ProxyServer).trimmedText(), hasCopy ? own.server : QString());
        EXPECT_EQ(isProxyOn(windows.machine.values), hasCopy) << "nobody takes connections there";
    }
}

// Whoever is offline after a disconnect has gained nothing: a program that has ended is switched off, no
// more.
TEST_F(WindowsProxyTest, TheProxyOfAnotherProgramHereComesBackUnlessItHasEnded) {
    struct Case {
        const char* name;
        bool isOn, runsBefore, runsAfter;
        QHostAddress address = QHostAddress::LocalHost;
    };
    const Case cases[] = {
        {"runs on", true, true, true},
        {"ended meanwhile", true, true, false},
        {"starts after the client", true, false, true},
        {"has ended before and is switched off", false, false, false},
        {"knows the newer protocol alone", true, true, true, QHostAddress::LocalHostIPv6},
    };
    for (const Case& program : cases) {
        SCOPED_TRACE(program.name);
        QTcpServer server;
        if (!server.listen(program.address))
            continue; // a computer without that protocol
        const quint16 port = server.serverPort();
        if (!program.runsBefore)
            server.close();
        Config expected{std::nullopt,
                        program.isOn ? 3u : 1u,
                        QStringLiteral("localhost:%1").arg(port),
                        QStringLiteral("<local>;localhost;10.*;corp.test"),
                        {}};
        windows.userSets(expected);
        ProxiedComputer::Run run(computer);
        EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
        if (!program.runsAfter)
            server.close();
        else if (!server.isListening())
            ASSERT_TRUE(server.listen(program.address, port));
        EXPECT_EQ(computer.failureOf(run.proxy.disable({})), QString());
        if (!program.runsAfter)
            expected.flags = Config::direct;
        EXPECT_EQ(windows.machine.network.toJson(), expected.toJson());
        EXPECT_TRUE(windows.machine.values.sameAs(registryViewOf(expected)));
    }
}

TEST_F(WindowsProxyTest, ARecordThatCannotBeUsedEndsWithOurProxyOff) {
    const char* const states[] = {
        "no JSON",
        "[1]",
        R"({"schema":2})",
        R"({"owner":{"platform":"windows","httpPort":0,"socksPort":1},"snapshot":{"platform":"windows","windows":{}}})",
        R"({"owner":{"platform":"windows","httpPort":"21081","socksPort":21080},"snapshot":{"platform":"windows"}})",
        R"({"owner":{"platform":"windows","httpPort":21081,"socksPort":21080},"snapshot":{"windows":{"connections":[
            {"flags":1,"server":"","bypass":"","autoUrl":""},{"flags":1,"server":"","bypass":"","autoUrl":""}]}}})",
        R"({"owner":{"platform":"windows","httpPort":31081,"socksPort":31080},"snapshot":{"platform":"windows"}})",
    };
    for (const char* state : states) {
        const bool hasOtherPorts = QByteArray(state).contains("31081");
        windows.userSets(
            {std::nullopt,
             3,
             hasOtherPorts ? QStringLiteral("127.0.0.1:31081") : QStringLiteral("127.0.0.1:21081"),
             {},
             {}});
        ProxiedComputer::Run run(computer);
        ASSERT_TRUE(await(run.preferences.write(stateKey, state)));
        EXPECT_FALSE(await(run.proxy.recover({}))) << state;
        EXPECT_FALSE(isProxyOn(windows.machine.values)) << state;
        EXPECT_EQ(windows.machine.network.server, QString()) << state;
        EXPECT_FALSE(run.preferences.contains(stateKey)) << state;
        EXPECT_TRUE(computer.hasLogged("composite desktop proxy state unreadable"));
    }
}

TEST_F(WindowsProxyTest, RecordsOfOlderReleasesAreGivenBack) {
    const Json owner{{"platform", "windows"}, {"httpPort", 21081}, {"socksPort", "21080"}};
    const Json snapshot{{"windows",
                         {{"ProxyEnable", RegistryValueState::number(1).toJson()},
                          {"ProxyServer", RegistryValueState::text(own.server).toJson()}}}};
    for (const QString& stored : {jsonText(snapshot), QString(), QStringLiteral("damaged")}) {
        const bool hasSnapshot = stored == jsonText(snapshot);
        windows.userSets({std::nullopt, 3, QStringLiteral("127.0.0.1:21081"), {}, {}});
        ProxiedComputer::Run run(computer);
        await(run.preferences.write(QStringLiteral("ormic_core_desktop_proxy_owner_v1"), jsonText(owner)));
        await(run.preferences.write(QStringLiteral("ormic_core_desktop_proxy_snapshot_v1"), stored));
        EXPECT_TRUE(await(run.proxy.recover({.http = 5, .socks = 6})));
        EXPECT_EQ(value(ProxyServer).trimmedText(), hasSnapshot ? own.server : QString());
        EXPECT_EQ(isProxyOn(windows.machine.values), hasSnapshot);
        EXPECT_TRUE(run.preferences.keys().isEmpty());
    }
}

// As old log-on scripts write it.
TEST_F(WindowsProxyTest, ASwitchThatIsNoNumberStaysOn) {
    windows.machine.values[ProxyEnable] = {true, QStringLiteral("REG_BINARY"), QStringLiteral("01000000")};
    windows.machine.imported = windows.machine.values;
    ProxiedComputer::Run run(computer);
    EXPECT_EQ(computer.failureOf(run.proxy.recover({})), QString());
    EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
    EXPECT_EQ(computer.failureOf(run.proxy.disable({})), QString());
    EXPECT_TRUE(isProxyOn(windows.machine.values));
    expectOwnSettings();
}

// Some programs write the whole buffer in which a text stands.
TEST_F(WindowsProxyTest, WhatFollowsTheEndOfATextCountsForNothing) {
    windows.machine.values[ProxyOverride].data += QChar(0) + QStringLiteral("rest");
    windows.machine.imported = windows.machine.values;
    ProxiedComputer::Run run(computer);
    EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
    EXPECT_EQ(computer.failureOf(run.proxy.disable({})), QString());
    expectOwnSettings();
}

TEST_F(WindowsProxyTest, AForeignProxyStaysUntouched) {
    const FakeWindowsSettings::Machine before = windows.machine;
    ProxiedComputer::Run run(computer);
    EXPECT_FALSE(await(run.proxy.recover({})));
    EXPECT_TRUE(computer.hasLogged("proxy_restore_skipped_foreign"));
    EXPECT_TRUE(windows.machine.values.sameAs(before.values));
    expectOwnSettings();
}

// Else it would refuse every kind of connection, and would not end.
TEST_F(WindowsProxyTest, ANetworkThatCannotBeReadHoldsUpNobodyWhoHasNoRecord) {
    for (const char* server : {"10.0.0.5:3128", "127.0.0.1:21081"}) {
        windows.userSets({std::nullopt, 3, QLatin1StringView(server), {}, {}});
        failCalls(QStringLiteral("read connection LAN"));
        ProxiedComputer::Run run(computer);
        EXPECT_EQ(computer.failureOf(run.proxy.recover({})), QString());
        EXPECT_EQ(value(ProxyServer).trimmedText(),
                  own.server == QLatin1StringView(server) ? own.server : QString());
        windows.onCall = nullptr;
    }
}

TEST_F(WindowsProxyTest, WhatCannotBeCalledIsDoneByPrograms) {
    windows.onCall = [](const QString&) { throw WindowsWinInetException(QStringLiteral("missing")); };
    computer.commands.answer = [](const Command&) {
        return CommandResult{0, "\r\nHKEY_CURRENT_USER\\...\r\n    proxyenable    REG_DWORD    0x1\r\n"
                                "    ProxyOverride    REG_SZ    a  b\r\n"};
    };
    InternetSettingsRegistry registry(windows, computer.commands, [](const QString&) {});
    EXPECT_EQ(await(registry.readValue(ProxyEnable)).asNumber(), 1);
    EXPECT_EQ(await(registry.readValue(ProxyOverride)).data, QStringLiteral("a  b"));
    EXPECT_FALSE(await(registry.readValue(AutoDetect)).exists);
    await(registry.writeValue(ProxyEnable, {true, QStringLiteral("REG_DWORD"), QStringLiteral("0x1")}));
    EXPECT_EQ(computer.commands.commands.last().arguments.value(7), QStringLiteral("1"));
    const auto count = computer.commands.commands.size();
    await(registry.writeValue(AutoConfigURL, {}));
    EXPECT_EQ(computer.commands.commands.size(), count + 1); // it has only looked: nothing to delete

    // No quotation mark that PowerShell knows ends the text.
    EXPECT_EQ(powershellLiteral(QStringLiteral("Bob’s ‘VPN‚ ‛'; x")),
              QStringLiteral("'Bob’’s ‘‘VPN‚‚ ‛‛''; x'"));
    Config config = own;
    config.connection = QStringLiteral("Bob’s VPN");
    EXPECT_TRUE(applyConnectionScript(config).endsWith(QStringLiteral(
        "SetManualProxy(7, '10.0.0.5:3128', 'corp.test', 'http://pac.test/', 'Bob’’s VPN');\n")));
}

TEST_F(WindowsProxyTest, TheEndOfTheSessionWaitsForNoWindow) {
    ProxiedComputer::Run run(computer);
    EXPECT_EQ(computer.failureOf(run.proxy.enable({})), QString());
    windows.notifications = 0;
    EXPECT_EQ(computer.failureOf(run.proxy.disableBeforeSessionEnds({})), QString());
    EXPECT_EQ(windows.notifications, 0);
    expectOwnSettings();
    EXPECT_NE(computer.failureOf(run.proxy.enable({})), QString()) << "of a connect that was under way";
    expectOwnSettings();
}

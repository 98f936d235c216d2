/*
 * Runs the settings service over a real preferences file and checks what it reads, changes and
 * leaves on disk. The fixture builds a store on the file and the service on the store; a restart
 * builds both anew, so what is equal after it has come from the file and not from memory. A change
 * returns a task whose result tells whether it was stored. After a refused write, a new route mode
 * or favourite still holds in memory and is stored later, while the ports and the last used node
 * keep their old values.
 */
#include "foundation/settings_service.h"

#include "base/error.h"
#include "base/files.h"
#include "foundation/crypto.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/refused_file.h"

#include <QDir>
#include <QTemporaryDir>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vossik;

namespace {

class SettingsServiceTest : public testing::Test {
protected:
    // What a client that starts with these entries has.
    Settings startWith(const char* entries) {
        writeFileDurably(path, entries);
        restart();
        return settings->current();
    }
    void restart() {
        // Emptied first, so that linesWith counts only what the new start logs.
        lines.clear();
        // The service was built on the store, so it has to go before the store is replaced.
        settings.reset();
        store.emplace(path, log);
        settings.emplace(*store, clock, log, [](const QString&) {});
        await(settings->init());
    }
    // A folder in the file's place cannot be replaced, whoever runs the test.
    void breakDisk() { ASSERT_TRUE(refuseFile(path)); }
    qsizetype linesWith(const char* text) const { return lines.filter(QString::fromUtf8(text)).size(); }

    const QTemporaryDir folder;
    const QString path = folder.filePath(QStringLiteral("shared_preferences.json"));
    FakeClock clock;
    QStringList lines;
    const LogLine log = [this](const QString& line) { lines += line; };
    std::optional<PreferencesStore> store;
    std::optional<SettingsService> settings;
};

} // namespace

TEST_F(SettingsServiceTest, ReadsDamagedEntriesAsAbsent) {
    EXPECT_EQ(startWith("{}"), Settings());
    EXPECT_EQ(
        startWith(R"({"settings_notifications":"false","settings_theme":"pink","settings_tunnel_mode":"",
                            "settings_connection_history_v1":"{}"})"),
        Settings());
    EXPECT_EQ(linesWith("Failed to read \"settings_notifications\" (corrupted type?): "), 1);
    // Four entries are damaged but only two lines are logged, so a default can also take a bad
    // value's place in silence.
    EXPECT_EQ(lines.size(), 2);
}

// A port has to lie in 1024 to 65535 and the two must differ; otherwise the defaults return, 21081
// for HTTP and 21080 for SOCKS.
TEST_F(SettingsServiceTest, NeverGivesBothListenersOnePort) {
    const struct {
        const char* entries;
        int http, socks;
        int complaints;
    } cases[] = {
        {R"({"settings_local_http_port":1024,"settings_local_socks_port":65535})", 1024, 65535, 0},
        {R"({"settings_local_http_port":1023,"settings_local_socks_port":65536})", 21081, 21080, 2},
        {R"({"settings_local_http_port":3000,"settings_local_socks_port":3000})", 21081, 21080, 2},
        {R"({"settings_local_http_port":21080,"settings_local_socks_port":21081})", 21080, 21081, 0},
        {R"({"settings_local_http_port":21080})", 21081, 21080, 1},
        {R"({"settings_local_socks_port":21081,"settings_local_http_port":80})", 21081, 21080, 2},
    };
    // With only HTTP stored, as 21080, it meets the SOCKS default, so HTTP goes back to 21081 with
    // one complaint. In the last row HTTP 80 is out of range and becomes 21081, which is the
    // stored SOCKS port, so SOCKS falls back to 21080 as well and two complaints are logged. The
    // two defaults swapped are accepted, as nothing clashes.
    for (const auto& [entries, http, socks, complaints] : cases) {
        EXPECT_EQ(startWith(entries).localProxyPorts(), (QList<int>{http, socks})) << entries;
        EXPECT_EQ(linesWith("falling back to default"), complaints) << entries;
    }
    EXPECT_EQ(startWith(R"({"settings_enable_socks_proxy":false})").localProxyPorts(), QList<int>{21081});
}

TEST_F(SettingsServiceTest, TakesOverOldEntries) {
    // Colours are trimmed and put in capitals, so " #ff00aa " ends as this value, while "red" and
    // the three-digit #F0A count as no colour.
    const UserThemeColors red = {.primary = QStringLiteral("#FF00AA")};
    const struct {
        const char* entries;
        bool enableSocksProxy;
        UserThemeColors colors;
        // Entries left in the store after the takeover. It is 1 even where old and new entries
        // were both given, and 2 only for the record of version 3, which is not used but stays in
        // the file while the old colour entry supplies the value.
        int keptKeys;
    } cases[] = {
        {R"({"settings_local_proxy_enabled":false})", false, {}, 1},
        {R"({"settings_local_proxy_enabled":"no"})", true, {}, 1},
        {R"({"settings_local_proxy_enabled":false,"settings_enable_socks_proxy":true})", true, {}, 1},
        {R"({"settings_user_primary_color":" #ff00aa ","settings_user_dark_background_color":"red"})", true,
         red, 1},
        {R"({"settings_user_theme_colors_v1":"{\"version\":1,\"primaryColor\":\"#ff00aa\",\"darkBackgroundColor\":null}",
             "settings_user_primary_color":"#000000"})",
         true, red, 1},
        {R"({"settings_user_theme_colors_v1":"{\"version\":2,\"primaryColor\":\"#FF00AA\"}"})", true, red, 1},
        {R"({"settings_user_theme_colors_v1":"{\"version\":3}","settings_user_primary_color":"#FF00AA"})",
         true, red, 2},
        {R"({"settings_user_theme_colors_v1":"{\"version\":2,\"primaryColor\":\"#F0A\"}"})", true, {}, 1},
    };
    for (const auto& [entries, enableSocksProxy, colors, keptKeys] : cases) {
        startWith(entries);
        // The second round runs after a restart: the takeover must give the same result when it
        // meets its own output.
        for (int start = 1; start <= 2; ++start) {
            EXPECT_EQ(settings->current().enableSocksProxy, enableSocksProxy) << entries;
            EXPECT_EQ(settings->current().themeColors, colors) << entries;
            EXPECT_EQ(store->keys().size(), keptKeys) << entries;
            restart();
        }
    }
}

TEST_F(SettingsServiceTest, KeepsEveryChangeOverARestart) {
    startWith("{}");
    const UserThemeColors colors = {.darkNavigation = QStringLiteral("#A1B2C3")};
    // All changes are begun in this order before the first is awaited, so their writes may
    // overlap. Toggling a, b and a again leaves only b, and the blank DNS server is dropped while
    // the other is trimmed.
    const Task<bool> changes[] = {
        settings->setLanguage(QStringLiteral("de")),
        settings->setThemeMode(AppThemeMode::light),
        settings->setAutoConnect(true),
        settings->setKillSwitch(true),
        settings->setNotifications(false),
        settings->setAllowIntranetDns(true),
        settings->setUdpFailLoud(false),
        settings->setRouteMode(RouteMode::global),
        settings->setTunnelMode(TunnelMode::tun),
        settings->setCustomDnsServers({QStringLiteral(" 1.1.1.1 "), QStringLiteral(" ")}),
        settings->toggleFavoriteNode(QStringLiteral("a")),
        settings->toggleFavoriteNode(QStringLiteral("b")),
        settings->toggleFavoriteNode(QStringLiteral("a")),
        settings->setUserThemeColors({.darkNavigation = QStringLiteral(" #a1b2c3 ")}),
        settings->setLocalProxyPorts(2000, 3000),
        settings->setSocksProxyEnabled(false),
        settings->setLanProxyEnabled(true),
        settings->setLastUsedNode(QStringLiteral(" node ")),
    };
    for (const Task<bool>& change : changes)
        EXPECT_TRUE(await(change));
    // setLocalProxyPorts takes the SOCKS port first, hence 2000 for SOCKS and 3000 for HTTP.
    // Fields not named here must still have their defaults.
    const Settings expected = {
        .language = QStringLiteral("de"),
        .themeMode = AppThemeMode::light,
        .themeColors = colors,
        .autoConnect = true,
        .killSwitch = true,
        .notifications = false,
        .routeMode = RouteMode::global,
        .tunnelMode = TunnelMode::tun,
        .allowIntranetDns = true,
        .udpFailLoud = false,
        .customDnsServers = {QStringLiteral("1.1.1.1")},
        .enableSocksProxy = false,
        .lanProxyEnabled = true,
        .localHttpPort = 3000,
        .localSocksPort = 2000,
        .favoriteNodes = {QStringLiteral("b")},
        .lastUsedNode = QStringLiteral("node"),
    };
    EXPECT_EQ(settings->current(), expected);
    restart();
    EXPECT_EQ(settings->current(), expected);

    // Going back to a default removes the entry instead of storing the default value.
    await(settings->setLanguage(QStringLiteral("auto")));
    await(settings->resetLocalProxyPorts());
    await(settings->setCustomDnsServers({}));
    for (const char* removed :
         {"settings_language", "settings_local_http_port", "settings_custom_dns_servers"})
        EXPECT_FALSE(store->contains(QString::fromLatin1(removed))) << removed;
}

TEST_F(SettingsServiceTest, NeverSaysSavedWhenItIsNot) {
    startWith("{}");
    breakDisk();
    EXPECT_FALSE(await(settings->setRouteMode(RouteMode::global)));
    EXPECT_EQ(settings->current().routeMode, RouteMode::global);
    // The value in memory already matches, but the file still lacks it, so asking again must not
    // answer true.
    EXPECT_FALSE(await(settings->setRouteMode(RouteMode::global)));
    EXPECT_FALSE(await(settings->toggleFavoriteNode(QStringLiteral("node"))));
    EXPECT_TRUE(settings->hasUnsaved().value());
    EXPECT_FALSE(await(settings->setLocalProxyPorts(2000, 3000)));
    EXPECT_EQ(settings->current().localHttpPort, 21081);
    EXPECT_FALSE(await(settings->setLastUsedNode(QStringLiteral("node"))));
    EXPECT_EQ(settings->current().lastUsedNode, QString());

    ASSERT_TRUE(QDir(path).removeRecursively());
    writeFileDurably(path, "{}"); // is read again
    EXPECT_TRUE(await(settings->setLastUsedNode(QStringLiteral("node"))));
    // The new file was empty, so the route mode must have been laid over it again from the unsaved
    // changes; the favourite in the last check came the same way.
    EXPECT_EQ(settings->current().routeMode, RouteMode::global);
    EXPECT_TRUE(await(settings->setRouteMode(RouteMode::global)));
    EXPECT_FALSE(settings->hasUnsaved().value());
    restart();
    EXPECT_EQ(settings->current().routeMode, RouteMode::global);
    EXPECT_EQ(settings->current().favoriteNodes, QStringList(QStringLiteral("node")));
}

TEST_F(SettingsServiceTest, StoresWhatWasRefusedBeforeTheClientEnds) {
    startWith("{}");
    breakDisk();
    EXPECT_FALSE(await(settings->setKillSwitch(true)));
    ASSERT_TRUE(QDir(path).removeRecursively());
    writeFileDurably(path, "{}");
    await(store->reload());
    settings->setAutoConnect(true).detach(); // is being written at the end
    // Has to cover both the change refused earlier and the one still under way.
    await(settings->finishWriting());
    EXPECT_THAT(readFile(path).toStdString(),
                testing::AllOf(testing::HasSubstr("kill_switch"), testing::HasSubstr("auto_connect")));
}

// A file that is read again may have the change that seemed to fail.
TEST_F(SettingsServiceTest, MakesNoChangeTwice) {
    startWith("{}");
    breakDisk();
    EXPECT_FALSE(await(settings->toggleFavoriteNode(QStringLiteral("a"))));
    EXPECT_FALSE(await(
        settings->addConnectionHistory({.date = utcDateTime(clock.now()), .node = QStringLiteral("a")})));
    const Settings changed = settings->current();
    ASSERT_TRUE(QDir(path).removeRecursively());
    writeFileDurably(path, R"({"settings_favorite_nodes":["a"],
                               "settings_connection_history_v1":"[{\"node\":\"a\"}]"})");
    EXPECT_TRUE(await(settings->setAutoConnect(true)));
    // A toggle done again would take a out of the list the file already has, and the connection
    // done again would make two records.
    EXPECT_EQ(settings->current().favoriteNodes, changed.favoriteNodes);
    EXPECT_EQ(settings->current().connectionHistory.size(), 1);
}

TEST_F(SettingsServiceTest, RefusesInvalidValues) {
    startWith("{}");
    EXPECT_THROW(await(settings->setLocalProxyPorts(80, 3000)), ArgumentError);
    EXPECT_THROW(await(settings->setLocalProxyPorts(3000, 65536)), ArgumentError);
    EXPECT_THROW(await(settings->setLocalProxyPorts(3000, 3000)), ArgumentError);
    EXPECT_THROW(await(settings->setUserThemeColors({.primary = QStringLiteral("#abc")})), ArgumentError);
    EXPECT_FALSE(await(settings->setLastUsedNode(QStringLiteral("  "))));
    EXPECT_TRUE(store->keys().isEmpty());
}

TEST_F(SettingsServiceTest, ChangesALateListOnlyAfterReadingIt) {
    writeFileDurably(path, R"({"settings_favorite_nodes":["a"]})");
    store.emplace(path, log);
    // Nothing calls init here: the toggle itself must fetch the list first, or b alone would be
    // written over a.
    settings.emplace(*store, clock, log, log);
    EXPECT_TRUE(await(settings->toggleFavoriteNode(QStringLiteral("b"))));
    EXPECT_EQ(settings->current().favoriteNodes, QStringList({QStringLiteral("a"), QStringLiteral("b")}));
}

TEST_F(SettingsServiceTest, KeepsTheLast80Connections) {
    // Of three records one survives: its unreadable date becomes the clock's present time and
    // 443.0 is taken as 443. The object with a text for uploadMb and the bare 5 are skipped with a
    // line each.
    startWith(R"({"settings_connection_history_v1":
        "[{\"date\":\"?\",\"node\":1,\"port\":443.0,\"accessLog\":[{\"dest\":\"x\"}]},{\"uploadMb\":\"1.5\"},5]"})");
    const ConnectionHistoryRecord oldest = settings->current().connectionHistory.value(0);
    EXPECT_EQ(settings->current().connectionHistory.size(), 1);
    EXPECT_EQ(linesWith("Skipped unparseable connection history record: "), 2);
    EXPECT_EQ(oldest.date.toMSecsSinceEpoch(), clock.now().time_since_epoch() / std::chrono::milliseconds(1));
    EXPECT_EQ(oldest.port, 443);
    EXPECT_EQ(ConnectionHistoryRecord::fromJson(oldest.toJson(), {}), oldest);

    // Brings the list to its limit: the old record and 79 new ones make 80, newest first. Number
    // 80 then pushes the old one out, leaving 80 down to 1. Index 80 is past the end and removes
    // nothing, though the answer is true; index 1 takes out node 79, so 79 records remain and 78
    // stands second.
    for (int i = 1; i < 80; ++i)
        settings->addConnectionHistory({.date = oldest.date, .node = QString::number(i)}).detach();
    EXPECT_EQ(settings->current().connectionHistory.last(), oldest);
    EXPECT_TRUE(await(settings->addConnectionHistory({.date = oldest.date, .node = QStringLiteral("80")})));
    EXPECT_TRUE(await(settings->removeConnectionHistory(80)));
    EXPECT_TRUE(await(settings->removeConnectionHistory(1)));
    restart();
    const QList<ConnectionHistoryRecord> history = settings->current().connectionHistory;
    EXPECT_EQ(history.size(), 79);
    EXPECT_EQ(history[0].node, QStringLiteral("80"));
    EXPECT_EQ(history[1].node, QStringLiteral("78"));
    EXPECT_EQ(history.last().node, QStringLiteral("1"));
    EXPECT_TRUE(await(settings->clearConnectionHistory()));
    EXPECT_TRUE(store->keys().isEmpty());
}

TEST_F(SettingsServiceTest, KeepsWhatAnAccountHasUsedFromTheNext) {
    startWith(R"({"settings_favorite_nodes":["Oslo"],"settings_last_used_node":"Oslo",
                  "settings_connection_history_v1":"[{\"node\":\"Oslo\"}]"})");
    const Settings used = settings->current();
    ASSERT_EQ(used.connectionHistory.size(), 1);
    const auto enter = [this](const char* airport, const char* account) {
        return await(settings->enterAccount(QString::fromLatin1(airport), QString::fromLatin1(account)));
    };
    // The first sign-in finds entries that no account has marked and lets the account keep them;
    // the second must know it again.
    for (int signIn = 0; signIn < 2; ++signIn) {
        ASSERT_TRUE(enter("A", "7"));
        restart();
        EXPECT_EQ(settings->current(), used);
    }
    ASSERT_TRUE(enter("B", "7"));
    EXPECT_EQ(settings->current(), Settings());
    restart();
    EXPECT_EQ(settings->current(), Settings());

    ASSERT_TRUE(await(settings->toggleFavoriteNode(QStringLiteral("Bergen"))));
    breakDisk();
    // The change of account cannot be stored, so the answer is false, but the former account's
    // entries must leave the memory all the same.
    EXPECT_FALSE(enter("B", "8"));
    EXPECT_EQ(settings->current(), Settings()) << "a full disk shows him what is Ben's";
}

TEST_F(SettingsServiceTest, KnowsTheAccountThatAnOlderVersionHasMarked) {
    const QString mark = CryptoService::sha256Text("7");
    startWith(R"({"settings_favorite_nodes":["Oslo"],"settings_account_mark":")" + mark.toUtf8() + R"("})");
    // The old mark is a hash of the account alone, yet it is accepted at airport A and the
    // favourite stays. Account 7 at B then finds nothing, so by that time the mark must also tell
    // airports apart.
    for (const auto& [airport, favorites] : {std::pair("A", 1), {"A", 1}, {"B", 0}}) {
        ASSERT_TRUE(await(settings->enterAccount(QString::fromLatin1(airport), QStringLiteral("7"))));
        EXPECT_EQ(settings->current().favoriteNodes.size(), favorites);
    }
}

TEST_F(SettingsServiceTest, TellsEachObserverWhatItWatches) {
    startWith("{}");
    int all = 0;
    QList<bool> killSwitch;
    const Subscription everything = settings->observe([&](const Settings&) { ++all; });
    const Subscription one = settings->observe(&Settings::killSwitch, [&](bool isOn) { killSwitch += isOn; });
    // Four calls make three notices, since setting auto-connect to true again changes nothing. The
    // second observer hears only the kill switch, and neither is called on subscribing.
    await(settings->setKillSwitch(true));
    await(settings->setAutoConnect(true));
    await(settings->setAutoConnect(true));
    await(settings->setKillSwitch(false));
    EXPECT_EQ(all, 3);
    EXPECT_EQ(killSwitch, QList<bool>({true, false}));
}

TEST_F(SettingsServiceTest, ChangesTheListsOfAFileThatComesLate) {
    restart();
    writeFileDurably(path, R"({"settings_favorite_nodes":["a","b"]})");
    await(store->open()); // by whoever else needs it
    // The service started with empty lists; adding c to those would store c alone and lose a and
    // b.
    EXPECT_TRUE(await(settings->toggleFavoriteNode(QStringLiteral("c"))));
    EXPECT_EQ(store->readStringList(QStringLiteral("settings_favorite_nodes")),
              QStringList({QStringLiteral("a"), QStringLiteral("b"), QStringLiteral("c")}));
}

// Proxy settings of Linux desktops and Macs, given back through programs of the same names that note their
// arguments.
#include "system_proxy/mac_system_proxy.h"
#include "system_proxy/system_route.h"

#include "base/files.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/fake_command_runner.h"
#include "tests/support/seeded_random.h"

#include <QFile>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vossik;

namespace {

// Programs in a folder of their own, which is all that PATH names beside the shell's.
class DesktopProgramsTest : public testing::Test {
protected:
    DesktopProgramsTest()
        : path(qgetenv("PATH")) {
        // The test's folder comes first, so an installed script wins over a program of the same
        // name in /usr/bin. FAKE tells the scripts where to note their calls.
        qputenv("PATH", folder.path().toUtf8() + ":/usr/bin:/bin");
        qputenv("FAKE", folder.path().toUtf8());
    }
    ~DesktopProgramsTest() override {
        qputenv("PATH", path);
        qunsetenv("FAKE");
        settle();
    }

    // Notes its arguments and then does what the script says.
    void install(const char* name, const QByteArray& script = {}) {
        // The name without its folder and the arguments are joined by bars into one line, so
        // "gsettings set a" is noted as "gsettings|set|a". The script's last command decides the
        // exit code; without a script it is that of the echo, which is 0.
        const QString file = folder.filePath(QLatin1StringView(name));
        writeFileDurably(file, "#!/bin/sh\nn=\"${0##*/}\"; for a in \"$@\"; do n=\"$n|$a\"; done; "
                               "echo \"$n\" >> \"$FAKE/calls\"\n" +
                                   script);
        QFile::setPermissions(file, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    }
    // Lines pile up over the whole test, so an index counts from the first program run, not from
    // the latest sweep. Before any program has run there is no file, and the list is empty.
    QStringList calls() const {
        const QString file = folder.filePath(QStringLiteral("calls"));
        return QFile::exists(file) ? QString::fromUtf8(readFile(file)).split(u'\n', Qt::SkipEmptyParts)
                                   : QStringList();
    }
    void store(const char* name, const char* value) {
        await(storage.write({QLatin1StringView(name)}, QLatin1StringView(value)));
    }
    bool has(const char* name) { return await(storage.containsKey({QLatin1StringView(name)})); }
    bool hasLogged(const char* text) const { return log.join(u'\n').contains(QLatin1StringView(text)); }
    // Each call builds a new route over the same storage, so a second sweep knows of the first one
    // only by what is stored. The user is looked up when the route asks, not when it is built.
    SystemRoute route(SystemRoute::System system) {
        return SystemRoute({system, commands, storage, clock, note,
                            [this](const QString&, const QString& line) { journal += line; },
                            [this] { return user; }});
    }

    // The order of these members matters, since later ones are built from earlier ones: the
    // preferences need the folder, the commands need the clock and the note, and the storage needs
    // the preferences and the random source.
    const QByteArray path;
    QTemporaryDir folder;
    QStringList log, journal;
    const LogLine note = [this](const QString& line) { log += line; };
    SystemClock clock;
    SystemCommandRunner commands{clock, note};
    PreferencesStore preferences{folder.filePath(QStringLiteral("p.json")), note};
    SeededRandom random{1};
    SecureStorageService storage{preferences, random,
                                 []() -> Task<MachineFacts> { co_return MachineFacts(); }, note,
                                 [](const QString&, const QString&) {}};
    // While it is empty, the tests see gsettings run directly; the GNOME test sets it and sees the
    // call go through sudo.
    std::optional<DesktopUser> user;
};

} // namespace

TEST_F(DesktopProgramsTest, GnomeGetsItsSettingsBackAsTheDesktopsUser) {
    install("gsettings");
    // Drops the options up to and including "--" and runs the rest, so that env and gsettings
    // really start and gsettings notes its own call.
    install("sudo", "while [ \"$1\" != -- ]; do shift; done; shift; exec \"$@\"\n");
    user = {QStringLiteral("ann"), 1000, true};
    store("linux_gnome_proxy_backup_marker", "1");
    // The blank and the quote show that the value travels as one argument and passes through no
    // shell that would split it.
    store("linux_gnome_proxy_backup_http_host", "a b'c");
    store("linux_gnome_proxy_backup_mode", "manual");
    EXPECT_TRUE(await(route(SystemRoute::System::linux).sweepStaleProxies()));
    EXPECT_EQ(
        calls().value(0),
        QStringLiteral("sudo|-n|-u|ann|-H|--|env|-u|XDG_CONFIG_HOME|DBUS_SESSION_BUS_ADDRESS=unix:path=/run/"
                       "user/1000/bus|XDG_RUNTIME_DIR=/run/user/1000|gsettings|set|"
                       "org.gnome.system.proxy.http|host|a b'c"));
    // Each setting leaves two lines, one from sudo and one from gsettings: the host is at 0 and 1,
    // the mode at 2 and 3. The mode comes after the host, so the proxy is not switched on before
    // its address is back.
    EXPECT_EQ(calls().value(3), QStringLiteral("gsettings|set|org.gnome.system.proxy|mode|manual"));
    EXPECT_FALSE(has("linux_gnome_proxy_backup_marker") || has("linux_gnome_proxy_backup_mode"));
    // The backups were removed after the success, so a second sweep has nothing to do and says so.
    EXPECT_FALSE(await(route(SystemRoute::System::linux).sweepStaleProxies()));
    EXPECT_TRUE(hasLogged("found no backups"));
}

TEST_F(DesktopProgramsTest, AFailedRestoreTurnsTheProxyOffAndIsTriedAgain) {
    // Fails for the https host alone: $2 is the schema and $3 the key, and any other setting
    // succeeds.
    install("gsettings", "[ \"$2.$3\" != org.gnome.system.proxy.https.host ] || { echo no >&2; exit 1; }\n");
    store("linux_gnome_proxy_backup_marker", "1");
    store("linux_gnome_proxy_backup_https_host", "h");
    store("linux_gnome_proxy_backup_mode", "manual");
    store("linux_kde_proxy_backup_marker", "1");
    EXPECT_THROW(await(route(SystemRoute::System::linux).sweepStaleProxies()), CommandFailure);
    // After the failure the mode becomes none instead of the stored manual, so the desktop is not
    // left with a half restored proxy. The marker stays, and a later start can try again.
    EXPECT_EQ(calls(), QStringList({QStringLiteral("gsettings|set|org.gnome.system.proxy.https|host|h"),
                                    QStringLiteral("gsettings|set|org.gnome.system.proxy|mode|none")}));
    EXPECT_EQ(journal,
              QStringList{QStringLiteral(
                  "GNOME proxy restore failed: set org.gnome.system.proxy.https host exit=1 stderr=no")});
    EXPECT_TRUE(has("linux_gnome_proxy_backup_marker"));
}

TEST_F(DesktopProgramsTest, KdeIsGivenBackByTheWriterThatIsThere) {
    store("linux_kde_proxy_backup_marker", "1");
    store("linux_kde_proxy_backup_ProxyType", "1");
    // Without a program to write the settings, the sweep reports that nothing was restored and
    // keeps the marker, so the backup waits until kwriteconfig5 is there.
    EXPECT_FALSE(await(route(SystemRoute::System::linux).sweepStaleProxies()));
    EXPECT_TRUE(has("linux_kde_proxy_backup_marker"));
    install("kwriteconfig5");
    install("dbus-send");
    EXPECT_TRUE(await(route(SystemRoute::System::linux).sweepStaleProxies()));
    const QString start = QStringLiteral("kwriteconfig5|--file|kioslaverc|--group|Proxy Settings|--key|");
    // Only ProxyType was stored. A key without a backup, such as httpProxy, is deleted; ProxyType
    // is written later, at index 6, and the signal to running programs follows at 7, once the file
    // is complete.
    EXPECT_EQ(calls().value(1), start + QStringLiteral("httpProxy|--delete"));
    EXPECT_EQ(calls().value(6), start + QStringLiteral("ProxyType|1"));
    EXPECT_TRUE(calls().value(7).startsWith(QStringLiteral("dbus-send|--type=signal|/KIO/Scheduler|")));
}

// In the script a delete fails, a query for the key alone succeeds and a query with something
// after the key fails: the key exists, the value does not. The sweep has to take such a failed
// delete as done, since a missing value is what it wanted.
TEST_F(DesktopProgramsTest, TheWindowsBackupOfAnOldReleaseIsGivenBack) {
    const QString key =
        QStringLiteral("HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings");
    // The value to delete is not there.
    install("reg", "[ \"$1\" != delete ] && { [ \"$1\" != query ] || [ -z \"$3\" ]; }\n");
    store("windows_proxy_backup_marker", "1");
    // The hexadecimal form with a capital X is understood too, and is written back as the decimal
    // 1.
    store("windows_proxy_backup_enable", "0X1");
    store("windows_proxy_backup_server", "127.0.0.1:8888");
    EXPECT_TRUE(await(route(SystemRoute::System::windows).sweepStaleProxies()));
    EXPECT_EQ(calls().value(0), QStringLiteral("reg|add|%1|/v|ProxyEnable|/t|REG_DWORD|/d|1|/f").arg(key));
    EXPECT_EQ(calls().value(1),
              QStringLiteral("reg|add|%1|/v|ProxyServer|/t|REG_SZ|/d|127.0.0.1:8888|/f").arg(key));
    // No override was stored, so the user had none and the value is deleted rather than set to an
    // empty text.
    EXPECT_EQ(calls().value(2), QStringLiteral("reg|delete|%1|/v|ProxyOverride|/f").arg(key));
    EXPECT_FALSE(has("windows_proxy_backup_marker") || has("windows_proxy_backup_server"));

    store("windows_proxy_backup_marker", "1");
    // One more than 4294967295, the largest number a REG_DWORD holds. It must be refused and not
    // wrap round to 0.
    store("windows_proxy_backup_enable", "4294967296");
    EXPECT_THROW(await(route(SystemRoute::System::windows).sweepStaleProxies()), FormatError);
    // The unreadable backup still ends with the proxy switched off, and the marker is kept.
    EXPECT_EQ(calls().last(), QStringLiteral("reg|add|%1|/v|ProxyEnable|/t|REG_DWORD|/d|0|/f").arg(key));
    EXPECT_TRUE(has("windows_proxy_backup_marker"));
    EXPECT_TRUE(
        hasLogged("Startup stale-proxy sweep failed: Windows ProxyEnable backup is not a valid REG_DWORD"));
}

TEST_F(DesktopProgramsTest, AProgramThatHadToBeEndedHasFailedWhateverItsExitCode) {
    FakeClock time;
    FakeCommandRunner hanging;
    // The clock moves on by the command's whole time limit before a default result comes back, so
    // the route can tell only by the time that the command was ended. Reading the limit needs a
    // command that has one.
    hanging.answer = [&time](const Command& command) {
        time.advance(*command.timeLimit);
        return CommandResult();
    };
    SystemRoute route({SystemRoute::System::linux, hanging, storage, time, note, {}, {}});
    EXPECT_THROW(await(route.runNetworksetup({QStringLiteral("-listallnetworkservices")})), TimeoutError);
}

// In the script a get prints the file for its service, as "-getwebproxy.Wi-Fi", or else the one
// shared by all services. Setting the automatic proxy's state rewrites its file, so a later read
// finds it switched on; the other set commands change no file.
TEST_F(DesktopProgramsTest, AMacGetsBackOnlyWhatStillIsOurs) {
    // Each setting is a file that holds what the program prints for it.
    install("networksetup", "case $1 in -get*) cat \"$FAKE/$1.$2\" 2>/dev/null || cat \"$FAKE/$1\" ;;\n"
                            "-setautoproxystate) printf 'Enabled: Yes\\nURL: http://pac/\\n' > "
                            "\"$FAKE/-getautoproxyurl\" ;; esac\n");
    const auto answer = [this](const char* name, const char* text) {
        writeFileDurably(folder.filePath(QLatin1StringView(name)), text);
    };
    answer("-getwebproxy.Wi-Fi",
           "Enabled: Yes\nServer: 127.0.0.1\nPort: 21081\nAuthenticated Proxy Enabled: 0\n");
    // The port is ours but the host is not, so this proxy belongs to someone else and USB must be
    // left alone.
    answer("-getwebproxy.USB", "Enabled: Yes\nServer: 10.0.0.1\nPort: 21081\n");
    answer("-getsocksfirewallproxy", "Enabled: Yes\nServer: 127.0.0.1\nPort: 21080\n");
    // The address already is the saved one and only the switch differs, so a single command puts
    // it right.
    answer("-getautoproxyurl", "URL: http://pac/\nEnabled: No\n");
    answer("-getproxyautodiscovery", "Auto Proxy Discovery: Off\n");
    // Differs from the snapshot's owned domains in capitals, order and a trailing blank, and must
    // still be recognised as ours.
    answer("-getproxybypassdomains", "*.local\nOwn.test\n");
    const Json snapshot =
        *parseJson(QByteArrayView(R"({"platform":"macos","httpPort":"21081","socksPort":21080,
        "services":[{"service":"Wi-Fi","enabled":true,"server":"127.0.0.1","port":21080}],
        "webServices":[{"service":"Wi-Fi","enabled":true,"server":"10.0.0.5","port":8080},
                       {"service":"USB","enabled":false,"server":"","port":0}],
        "bypassDomains":[{"service":"Wi-Fi","domains":[]}],"ownedBypassDomains":["own.test","*.local "],
        "automaticProxyServices":[{"service":"Wi-Fi","pacEnabled":true,"pacUrl":"http://pac/","discoveryEnabled":false}],
        "automaticProxyOwnedServices":["Wi-Fi"]})"));
    MacSystemProxy mac(commands, note);
    await(mac.restoreSnapshot(snapshot, {}));
    QStringList changes = calls();
    // Reads are left out, so that the comparison holds only the changes and their order.
    changes.removeIf(
        [](const QString& call) { return !call.startsWith(QStringLiteral("networksetup|-set")); });
    // The bar at the end stands for one empty argument, which clears the bypass list as the
    // snapshot's empty list asks.
    EXPECT_EQ(changes.join(u'\n'), QStringLiteral("networksetup|-setautoproxystate|Wi-Fi|on\n"
                                                  "networksetup|-setsocksfirewallproxystate|Wi-Fi|off\n"
                                                  "networksetup|-setwebproxy|Wi-Fi|10.0.0.5|8080\n"
                                                  "networksetup|-setwebproxystate|Wi-Fi|on\n"
                                                  "networksetup|-setproxybypassdomains|Wi-Fi|"));
    EXPECT_TRUE(hasLogged("proxy_restore_self_residue port=21081"));
    EXPECT_TRUE(hasLogged("Skipping macOS HTTP proxy restore for \"USB\""));
    EXPECT_THROW(await(mac.restoreSnapshot(Json::object(), {})), StateError);
}

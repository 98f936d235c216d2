// Plays on a computer in memory, so that Wine, where it would take longer, has nothing to add.
#include "tests/system_proxy/proxied_computer.h"

#include "base/files.h"
#include "system_proxy/proxy_rules.h"

#include <random>

using namespace vossik;

namespace {

using Config = WinInetConnectionConfig;
using Machine = FakeWindowsSettings::Machine;

// Differ from the default ports, so that connecting anew has to replace an address of ours by
// another one of ours.
const LocalPorts otherPorts{.http = 31081, .socks = 31080};
const QString script = QStringLiteral("http://pac.test/p.pac");

// What the user may have had before.
const Config userConfigs[] = {
    {std::nullopt, 1, {}, {}, {}},
    {std::nullopt, 3, QStringLiteral("10.0.0.5:3128"), QStringLiteral("<local>;corp.test"), {}},
    {std::nullopt, 1 | 4 | 8, QStringLiteral("10.0.0.5:3128"), QStringLiteral("corp.test"), script},
    {std::nullopt, 3 | 8, QStringLiteral("10.0.0.5:3128"), {}, {}},
};

// What he may do while the client is connected: gives the dialog's new content, and what he expects to find
// once the client has given his settings back.
struct Change {
    const char* name;
    // Works on the settings as they are while the client is connected, so parts the user leaves
    // alone still hold the client's values.
    std::function<void(Config& shown)> edit;
    // Gets a copy of the user's former settings and changes in it just what should survive the
    // disconnect.
    std::function<void(Config& before, const Config& shown)> expect;
};
// "nothing" has to stay first and be the only name that begins with n: the test finds the first
// round by its address and the missing edit by that letter.
const Change changes[] = {
    {"nothing", [](Config&) {}, [](Config&, const Config&) {}},
    {"switches the proxy off", [](Config& shown) { shown.flags &= ~Config::proxy; },
     [](Config& before, const Config&) { before.flags &= ~Config::proxy; }},
    {"sets a proxy of his own", [](Config& shown) { shown.server = QStringLiteral("10.9.9.9:80"); },
     [](Config& before, const Config& shown) { before = shown; }},
    {"turns the automatic detection on", [](Config& shown) { shown.flags |= Config::autoDetect; },
     [](Config& before, const Config&) { before.flags |= Config::autoDetect; }},
    {"sets a script",
     [](Config& shown) {
         shown.flags |= Config::autoProxyUrl;
         shown.autoUrl = QStringLiteral("http://new.test/");
     },
     [](Config& before, const Config& shown) {
         // Only the script goes over to the former settings; the server shown beside it is the
         // client's and must not.
         before.flags |= Config::autoProxyUrl;
         before.autoUrl = shown.autoUrl;
     }},
    {"adds an address to go around the proxy",
     [](Config& shown) { shown.bypass += QStringLiteral(";new.test"); },
     [](Config& before, const Config& shown) { before.bypass = shown.bypass; }},
};

// Puts the LAN settings, five registry values and the named connections into one text. Two
// machines are compared by it, and a search in it finds an address left in any of these places.
std::string describe(const Machine& machine) {
    Json json{{"LAN", machine.network.toJson()}};
    for (int i = 0; i < 5; ++i)
        json[key(name(InternetSetting(i)))] = machine.values[InternetSetting(i)].trimmedText();
    for (const Config& entry : machine.entries)
        json[key(*entry.connection)] = entry.toJson();
    return json.dump();
}

class LifeTest : public testing::TestWithParam<bool> {
protected:
    LifeTest() {
        // With the parameter true, the fake Windows takes over what is written straight into the
        // registry, which the random test's last kind of edit needs.
        computer.windows.isLinked = GetParam();
        // A second connection beside the LAN, with a name outside ASCII, shows that the client
        // gives those back as well.
        computer.windows.machine.entries = {
            {QStringLiteral("Bob’s VPN"), 3, QStringLiteral("10.1.1.1:80"), QStringLiteral("vpn.test"), {}}};
    }

    // A later start finds the machine and the file as they were at a moment of an earlier run.
    struct Moment {
        QString call;
        Machine machine;
        ProxiedComputer::Files files;
        std::string expected;
    };
    // Keeps the result expected at this moment along with the state, so expected has to be set
    // before the calls that are noted.
    void note(const QString& call) {
        moments += {call, computer.windows.machine, computer.files(), expected};
    }
    // Before and after each write, since reading changes nothing.
    void noteWrites() {
        computer.windows.onCall = [this, hasWritten = true](const QString& call) mutable {
            // Calls beginning with q, r or l only read. A write is noted as it comes, and so is
            // the call after it, which sees the result. As hasWritten begins as true, the first
            // call is noted as well: of read, read, write, read the second alone is left out.
            const bool writes = !call.startsWith(u'q') && !call.startsWith(u'r') && !call.startsWith(u'l');
            if (writes || hasWritten)
                note(call);
            hasWritten = writes;
        };
    }

    ProxiedComputer computer;
    std::string expected;
    QList<Moment> moments;
};

} // namespace

// Each round connects, lets the user change something and disconnects, collecting moments on the
// way. Then each moment is put back in turn, a new run recovers from it, and the machine must
// equal what was expected then. Four former settings and six changes make 24 rounds.
TEST_P(LifeTest, WhereverTheProcessEndsTheNextStartGivesTheUserHisSettingsBack) {
    for (const Config& before : userConfigs) {
        for (const Change& change : changes) {
            FakeWindowsSettings& windows = computer.windows;
            windows.userSets(before);
            expected = describe(windows.machine);
            moments.clear();
            noteWrites();
            {
                ProxiedComputer::Run run(computer);
                ASSERT_EQ(computer.failureOf(run.proxy.enable({})), QString());
                ASSERT_TRUE(isProxyOn(windows.machine.values));
                ASSERT_EQ(windows.machine.entries[0].server, QStringLiteral("127.0.0.1:21081"));
                note(QStringLiteral("connected"));
                if (&change != changes)
                    moments.clear(); // known from the first round

                // The fake works out the expected result itself: the VPN gets its old settings and
                // the user sets what he wants, as if no client had been there. That state is
                // described, and then the connected machine is put back for the real course of
                // events.
                const Machine connected = windows.machine;
                Config shown = windows.machine.network;
                change.edit(shown);
                Config wanted = before;
                change.expect(wanted, shown);
                windows.machine.entries[0] = {QStringLiteral("Bob’s VPN"),
                                              3,
                                              QStringLiteral("10.1.1.1:80"),
                                              QStringLiteral("vpn.test"),
                                              {}};
                windows.userSets(wanted);
                expected = describe(windows.machine);
                windows.machine = connected;
                if (*change.name != 'n')
                    windows.userSets(shown);
                // From here on even an end without a disconnect has to keep the user's change.
                note(QStringLiteral("changed"));
                ASSERT_EQ(computer.failureOf(run.proxy.disable({})), QString()) << change.name;
                note(QStringLiteral("disconnected"));
            }
            // The recoveries below call Windows too, and a hook still in place would add to
            // moments while the loop walks through it.
            windows.onCall = nullptr;
            // At most three of them were noted by hand, so a fourth shows that the hook has been
            // at work.
            ASSERT_GT(moments.size(), 3);
            for (const Moment& moment : moments) {
                // Machine and files go back together, since the next start finds both as the ended
                // process left them.
                windows.machine = moment.machine;
                computer.setFiles(moment.files);
                ProxiedComputer::Run next(computer);
                const std::string where = before.toJson().dump() + "; the user " + change.name +
                                          "; ended before: " + moment.call.toStdString() + "; left " +
                                          describe(moment.machine);
                ASSERT_EQ(computer.failureOf(next.proxy.recover({})), QString()) << where;
                ASSERT_EQ(describe(windows.machine), moment.expected) << where;
            }
        }
    }
}

namespace {

// What the user has asked for, whatever the client did meanwhile.
struct Wishes {
    Config config;
    // He has taken the whole dialog over while it showed our settings: then both are right, these and his
    // former.
    bool hasTakenOver = false;
    // Kept apart from config, whose bypass list stays as it was at the start; the final check
    // looks for both.
    QStringList addedAddresses;
};

} // namespace

TEST_P(LifeTest, NoSequenceOfChangesCrashesAndStartsLosesASettingOrLeavesOurAddress) {
    // The fixed seed and the plain remainder give the same sequences with any standard library,
    // which the library's own distributions would not promise.
    std::mt19937 random(4711);
    const auto below = [&random](int limit) { return int(random() % unsigned(limit)); };
    FakeWindowsSettings& windows = computer.windows;
    for (int sequence = 0; sequence < 200; ++sequence) {
        std::string story = "sequence " + std::to_string(sequence);
        // No file of the sequence before may lead the first recovery astray.
        computer.setFiles({});
        Wishes wishes{userConfigs[below(4)]};
        windows.userSets(wishes.config);
        // Empty while no process runs, as at the beginning and after a crash; the next step that
        // is not an edit must then be a start.
        std::optional<ProxiedComputer::Run> run;
        bool isConnected = false;
        LocalPorts ports;

        const auto edit = [&] {
            Config shown = windows.readConnection(std::nullopt);
            // From 1 to 250, so that it also fits as the last part of an IPv4 address. It may
            // repeat, which the checks bear.
            const QString unique = QString::number(below(250) + 1);
            switch (below(GetParam() ? 6 : 5)) { // the last needs a Windows that takes it over
            case 0:
                story += "; switches the proxy off";
                shown.flags &= ~Config::proxy;
                wishes.config.flags &= ~Config::proxy;
                break;
            case 1:
                story += "; sets a proxy of his own";
                wishes.hasTakenOver |= isLoopbackHost(shown.server.section(u':', 0, 0));
                shown.server = wishes.config.server = QStringLiteral("10.7.7.%1:80").arg(unique);
                shown.flags |= Config::proxy;
                wishes.config.flags |= Config::proxy;
                break;
            case 2:
                story += "; sets a script";
                shown.autoUrl = wishes.config.autoUrl = QStringLiteral("http://%1.test/").arg(unique);
                shown.flags |= Config::autoProxyUrl;
                wishes.config.flags |= Config::autoProxyUrl;
                break;
            case 3:
                story += "; turns the detection on";
                shown.flags |= Config::autoDetect;
                wishes.config.flags |= Config::autoDetect;
                break;
            case 4:
                story += "; adds an address";
                wishes.addedAddresses += QStringLiteral("host%1.test").arg(unique);
                // With an empty list this leaves an empty piece in front, which does not matter to
                // the search for the address at the end.
                shown.bypass += u';' + wishes.addedAddresses.last();
                break;
            case 5:
                story += "; another program writes its proxy into the registry";
                wishes.hasTakenOver |= isLoopbackHost(shown.server.section(u':', 0, 0));
                wishes.config.server = QStringLiteral("10.6.6.%1:80").arg(unique);
                wishes.config.flags |= Config::proxy;
                windows.machine.values[InternetSetting::ProxyServer] =
                    RegistryValueState::text(wishes.config.server);
                windows.machine.values[InternetSetting::ProxyEnable] = RegistryValueState::number(1);
                // The dialog plays no part here, so userSets below must not write the settings
                // read earlier over the registry's new ones.
                return;
            }
            windows.userSets(shown);
        };
        // Ends the process somewhere within the task, or lets it finish.
        const auto perform = [&](const char* name, auto task, bool mayCrash) {
            story += std::string("; ") + name;
            moments.clear();
            noteWrites();
            const QString failure = computer.failureOf(task());
            windows.onCall = nullptr;
            // Makes the finished task one of the moments to choose from, and keeps the list from
            // being empty, for which below() would divide by zero.
            note(QStringLiteral("the end"));
            // A failed ASSERT leaves only this lambda, which is why the loop and the end of the
            // sequence ask HasFatalFailure.
            ASSERT_EQ(failure, QString()) << story;
            if (!mayCrash)
                return;
            // The task has run to its end, and the crash consists in going back to one of its
            // moments. The run is dropped first, so that whatever its end still changes is
            // overwritten by the older state.
            const Moment& moment = moments[below(int(moments.size()))];
            story += " until " + moment.call.toStdString();
            run.reset();
            windows.machine = moment.machine;
            computer.setFiles(moment.files);
        };
        const auto start = [&](bool mayCrash) {
            run.emplace(computer);
            // A crash while connecting still leaves this true, as the caller sets it after perform
            // returns.
            isConnected = false;
            perform("start", [&] { return run->proxy.recover({}); }, mayCrash);
        };
        for (int step = 0; step < 8 && !HasFatalFailure(); ++step) {
            const bool mayCrash = below(2) == 0;
            if (below(2) == 0) {
                edit();
            } else if (!run) {
                start(mayCrash);
            } else if (isConnected && below(3) == 0) {
                // Half of the new connections change the ports, back and forth between the two
                // pairs; the others repeat the same ones.
                if (below(2) == 0)
                    ports = ports == LocalPorts() ? otherPorts : LocalPorts();
                perform("connect anew", [&] { return run->proxy.enable(ports); }, mayCrash);
            } else if (isConnected) {
                perform("disconnect", [&] { return run->proxy.disable(ports); }, mayCrash);
                isConnected = false;
            } else {
                perform("connect", [&] { return run->proxy.enable(ports); }, mayCrash);
                isConnected = true;
            }
        }
        // However the steps ended, even connected, the process goes away without a disconnect, and
        // one undisturbed start has to put everything right.
        run.reset();
        start(false);
        ASSERT_FALSE(HasFatalFailure());
        run.reset();

        const std::string left = story + "; left " + describe(windows.machine);
        const Config& network = windows.machine.network;
        ASSERT_EQ(describe(windows.machine).find("127.0.0.1"), std::string::npos) << left;
        ASSERT_EQ(network.server, wishes.config.server) << left;
        // The two lowest flags, with the proxy's switch among them, must match even after a
        // takeover; the others are compared below only without one.
        ASSERT_EQ(network.flags & 3, wishes.config.flags & 3) << left;
        // The registry and the connection settings have to tell the same story, since programs may
        // read either.
        ASSERT_EQ(isProxyOn(windows.machine.values), bool(network.flags & Config::proxy)) << left;
        ASSERT_EQ(windows.machine.values[InternetSetting::ProxyServer].trimmedText(), network.server) << left;
        // Each address must still be there, but further ones are allowed, as the user may have
        // taken over a list that held the client's.
        for (const QString& address :
             wishes.config.bypass.split(u';', Qt::SkipEmptyParts) + wishes.addedAddresses)
            ASSERT_TRUE(network.bypass.split(u';').contains(address)) << left;
        if (!wishes.hasTakenOver) {
            ASSERT_EQ(network.flags, wishes.config.flags) << left;
            ASSERT_EQ(network.autoUrl, wishes.config.autoUrl) << left;
            ASSERT_EQ(windows.machine.values[InternetSetting::AutoConfigURL].trimmedText(), network.autoUrl)
                << left;
        }
    }
}

// Runs both tests twice, with a Windows that is not linked and with one that is.
INSTANTIATE_TEST_SUITE_P(LinkedOrNot, LifeTest, testing::Bool());

/*
 * Works the connection controller as a window, the tray or a start of the client would, and
 * compares what the user is shown with the state of the core service, the system's proxy and the
 * events of the sessions. A test puts obstacles into the fields of the bench, begins a task and
 * advances the played clock, on which the waits depend: finish() drives a task to its end,
 * detach() leaves it running beside others. Tests that loop over cases share one bench, so they
 * undo what a case has changed. The tests at the end need no bench and follow a node through lists
 * that replace one another.
 */
#include "nodes/chain_exit.h"
#include "nodes/subscription_failures.h"
#include "proxy_config/own_link_parsers.h"
#include "tests/connection/connection_bench.h"
#include "tests/support/refused_file.h"
#include "tunnel/lan_proxy_creds.h"

#include <QTcpSocket>

namespace vossik {
namespace {

using namespace std::chrono_literals;
using enum ShellConnectionState;

class ConnectionControllerTest : public ConnectionBench {};

// The whole round of a connection: what is shown, the system's proxy, the events of the session
// and the record in the history have to agree at both ends.
TEST_F(ConnectionControllerTest, ConnectsAndDisconnectsByOneButton) {
    finish(controller->toggleConnection());
    EXPECT_EQ(shown().status, connected) << text().toStdString();
    EXPECT_EQ(text(), QStringLiteral("Connected Oslo (Rule)"));
    EXPECT_FALSE(shown().isBusy);
    EXPECT_EQ(system.ourPort, httpPort);
    EXPECT_EQ(policyFetches, 1);
    EXPECT_EQ(settings.current().lastUsedNode, QStringLiteral("Oslo"));

    // The wall clock goes back 8 h before 10 s pass. A duration taken from wall times alone would
    // be about minus 8 h and miss the 10 s expected below.
    clock.setNow(clock.now() - 8h); // the computer has learnt what time it is
    clock.advance(10s);
    finish(controller->toggleConnection());
    EXPECT_EQ(shown().status, disconnected);
    EXPECT_EQ(text(), QStringLiteral("Disconnected"));
    EXPECT_EQ(system.ourPort, std::nullopt);
    EXPECT_EQ(view.reloads, 1);
    EXPECT_EQ(outcomes(),
              QStringList({QStringLiteral("start: explicit_connect"), QStringLiteral("connected: connected"),
                           QStringLiteral("ended: disconnected")}));
    ASSERT_EQ(settings.current().connectionHistory.size(), 1);
    const ConnectionHistoryRecord& record = settings.current().connectionHistory.first();
    EXPECT_EQ(record.node, QStringLiteral("Oslo"));
    EXPECT_GE(record.durationSeconds, 10);
    // The bench reports a download rate of 2, so 10 s carry about 20. The bound of 18 is nine
    // seconds' worth and leaves room for a sample not yet taken.
    EXPECT_GE(record.downloadMb, 18);
}

TEST_F(ConnectionControllerTest, ConnectsToAnotherNodeWhileConnected) {
    finish(controller->toggleConnection());
    finish(controller->connectNode(node("Bergen")));
    EXPECT_EQ(text(), QStringLiteral("Connected Bergen (Rule)"));
    EXPECT_EQ(list.shown().selected->name(), QStringLiteral("Bergen"));
    // The first two events belong to the connection to Oslo. The new session starts before the old
    // one is ended, so the end stands between the start and the success of the new one.
    EXPECT_EQ(outcomes().mid(2), QStringList({QStringLiteral("start: explicit_connect"),
                                              QStringLiteral("ended: replaced_by_new_session"),
                                              QStringLiteral("connected: connected")}));
}

// Lists replace one another while a node is selected, sometimes with a connection through it and
// sometimes without. Selection and connection must keep to the same node as far as the list still
// lets them.
TEST_F(ConnectionControllerTest, FollowsTheSelectedNodeByItsNameAndTakesTheFirstWhenItIsGone) {
    const auto selected = [this] {
        return list.shown().selected->name() + u' ' + *list.shown().selected->credential();
    };
    const auto withCredential = [](const char* name, const char* credential,
                                   const char* server = "127.0.0.1") {
        ServerNodeFields fields = node(name, server).fields();
        fields.credential = QString::fromLatin1(credential);
        return node(name).withFields(fields);
    };
    // Both nodes have new credentials and Bergen now stands first. The selection follows the name
    // Oslo and takes over the new credential; it does not fall to the head of the list.
    list.replace({withCredential("Bergen", "new"), withCredential("Oslo", "new")});
    EXPECT_EQ(selected(), u"Oslo new");
    finish(controller->toggleConnection());
    EXPECT_EQ(shown().status, connected);

    // Oslo is gone from the list, but a connection still runs through it, so it stays selected.
    // The first press ends the connection, the second takes the first node there is, Bergen.
    list.replace({withCredential("Bergen", "newer")});
    EXPECT_EQ(selected(), u"Oslo new") << "the connection goes through it";
    finish(controller->toggleConnection());
    finish(controller->toggleConnection());
    EXPECT_EQ(selected(), u"Bergen newer");
    EXPECT_EQ(text(), QStringLiteral("Connected Bergen (Rule)"));

    // Withdrawn, and its name given to the next one.
    list.replace({node("Alta", "c.test"), node("Bergen", "a.test"), node("Oslo", "b.test")});
    finish(controller->toggleConnection());
    // The selected Bergen stood at a.test, which is gone, and its name now belongs to b.test,
    // where Oslo was. With nothing left at the old address the name decides, and b.test is
    // dialled.
    list.replace({node("Alta", "c.test"), node("Bergen", "b.test")});
    finish(controller->toggleConnection());
    EXPECT_EQ(text(), QStringLiteral("Connected Bergen (Rule)"));
    EXPECT_EQ(service->state().activeNode->server(), QStringLiteral("b.test"));

    // A new name and new credentials at once.
    list.replace({withCredential("Bergen", "new", "a.test"), withCredential("Oslo", "new", "b.test")});
    // Bergen at b.test was selected. Now b.test is called Oslo, and a Bergen exists at a.test: the
    // address outweighs the name here, although the credential differs as well.
    EXPECT_EQ(selected(), u"Oslo new");
}

// Whatever the user presses and however fast: he gets what he asked for last.
TEST_F(ConnectionControllerTest, TheLastWishCounts) {
    const char* const names[] = {"Oslo", "Bergen", "Tromso"};
    // Forty rounds of random presses, stopped by the first failure, so that the story in the trace
    // belongs to it.
    for (int round = 0; round < 40 && !HasFailure(); ++round) {
        std::vector<Task<>> wishes;
        QString last;
        QStringList story;
        // Gives two to six presses a round.
        for (std::uint64_t presses = 2 + random.below(5); presses > 0; --presses) {
            // The button does nothing while it is shown as busy.
            if (random.below(2) && !shown().isBusy) {
                // Read before the press, which changes the status. A press while connected means a
                // disconnect, noted as an empty name; otherwise it means the node selected at this
                // moment.
                last = shown().status == connected ? QString() : list.shown().selected->name();
                wishes.push_back(controller->toggleConnection());
                story += QStringLiteral("button");
            } else {
                const char* name = names[random.below(3)];
                last = QString::fromUtf8(name);
                wishes.push_back(controller->connectNode(node(name)));
                story += last;
            }
            // Two waits in three are shorter than 100 ms and fall into a connect under way; the
            // others last up to 9 s and may let it finish.
            clock.advance(
                std::chrono::milliseconds(random.below(3) ? random.below(100) : random.below(9'000)));
        }
        // The overtaken presses have to end as well; a task that hung would leave its caller
        // waiting for good.
        for (const Task<>& wish : wishes)
            finish(wish);
        clock.advance(10s);
        SCOPED_TRACE(story.join(QStringLiteral(", ")).toStdString());
        EXPECT_FALSE(shown().isBusy);
        EXPECT_EQ(shown().status, last.isEmpty() ? disconnected : connected) << text().toStdString();
        EXPECT_EQ(service->state().isRunning, !last.isEmpty());
        if (!last.isEmpty())
            EXPECT_EQ(text(), QStringLiteral("Connected %1 (Rule)").arg(last));
        // A session is open exactly when the last wish was a connection, so the overtaken ones
        // must have closed theirs.
        EXPECT_EQ(sessions.currentSessionId().has_value(), !last.isEmpty()) << "each session ends";
    }
}

// Whatever breaks meanwhile: what stands on the screen at the end is so.
TEST_F(ConnectionControllerTest, ComesToRestWithATrueSentence) {
    // Each act is begun and left to itself, so the next one can fall into the middle of it. The
    // names go into the story that is shown when a sequence fails.
    const std::pair<const char*, std::function<void()>> acts[] = {
        {"button", [this] { controller->toggleConnection().detach(); }},
        {"another node", [this] { controller->connectNode(node("Bergen")).detach(); }},
        {"another mode", [this] { controller->changeTunnelMode(TunnelMode(random.below(3))).detach(); }},
        {"other ports",
         [this] {
             // Swapping the two ports gives settings that differ from those in force, without the
             // need to look for free ports.
             std::swap(socksPort, httpPort);
             await(settings.setLocalProxyPorts(socksPort, httpPort));
             controller->restartToApplyProxyPorts().detach();
         }},
        {"another route",
         [this] {
             routeMode.choose(RouteMode(random.below(2))).ignoreFailure();
             // Connects again only where a tunnel is up. Without one this act would begin a
             // connection instead of merely changing the route.
             if (tunnel.isConnected())
                 controller->connectNode(node()).detach();
         }},
        {"the kill switch", [this] { await(settings.setKillSwitch(!settings.current().killSwitch)); }},
        {"the tray disconnects", [this] { service->disconnect().detach(); }},
        {"start of the client", [this] { startClient().detach(); }},
        {"the core dies",
         [this] {
             // vlk_end can be called only once the library is loaded. The qualified name picks the
             // function of RustFfiBindings itself and passes by an override in the type of core.
             if (core.isLoaded())
                 core.RustFfiBindings::callOnWorker({"vlk_end"}).detach();
         }},
        {"a start hangs", [this] { core.delays["vlk_begin"] = std::chrono::seconds(random.below(60)); }},
        {"a stop hangs", [this] { core.delays["vlk_end"] = std::chrono::seconds(random.below(40)); }},
        {"the rules are slow", [this] { rulesTime = std::chrono::seconds(random.below(80)); }},
        {"the system's proxy fails", [this] { system.failures = int(random.below(3)); }},
        {"the service pauses", [this] { pause = pause ? std::nullopt : std::optional(ServicePause()); }},
        {"a sign-out",
         [this] {
             // The epoch moves on before the account is left, so work begun for the old account
             // can tell that it is out of date. A node is selected again for the acts that follow.
             epoch.bump();
             controller->leaveAccount().detach();
             list.select(node());
         }},
    };
    // Without this setting the act that starts the client would have nothing to connect.
    await(settings.setAutoConnect(true));
    for (int sequence = 0; sequence < 60 && !HasFailure(); ++sequence) {
        lines.clear();
        QStringList story;
        for (std::uint64_t steps = 2 + random.below(6); steps > 0; --steps) {
            const auto& [name, act] = acts[random.below(std::size(acts))];
            act();
            // Half of the pauses stay below 500 ms, to hit a step under way. The others reach up
            // to 70 s, which is beyond the minute after which a connect is given up.
            const std::chrono::milliseconds time(random.below(2) ? random.below(500) : random.below(70'000));
            clock.advance(time);
            story += QStringLiteral("%1 %2").arg(QString::fromUtf8(name)).arg(time.count());
        }
        // Obstacles go, settings stay: what the user has chosen must still be in force at the end.
        // Four minutes then give repeated attempts and late clean-ups the time to finish.
        core.delays.clear();
        rulesTime = {};
        system.failures = 0;
        pause.reset();
        clock.advance(4min);
        SCOPED_TRACE(
            QStringLiteral("%1: %2").arg(sequence).arg(story.join(QStringLiteral(", "))).toStdString());
        EXPECT_FALSE(shown().isBusy);
        // The heart of the test: the screen says connected if and only if the service runs a
        // connection, and the session below follows the same rule.
        EXPECT_EQ(shown().status == connected, service->state().isRunning) << text().toStdString();
        EXPECT_TRUE(shown().status == connected || shown().status == disconnected || shown().status == error)
            << name(shown().status).toStdString();
        EXPECT_EQ(sessions.currentSessionId().has_value(), service->state().isRunning);
        // Looks for the word in the name of the act, “the service pauses”. With another name those
        // sequences would be held to the settings below, which a pause may have kept from being
        // taken over. The disconnect gives the next sequence a clean beginning.
        if (story.join(u' ').contains(QStringLiteral("pauses"))) {
            finish(service->disconnect()); // it may have refused what would have changed the connection
        } else if (shown().status == connected) {
            EXPECT_TRUE(service->followsSettings());
            // The route that is shown, the one that is stored and the one in the core must be the
            // same.
            EXPECT_EQ(routeMode.current(), settings.current().routeMode);
            EXPECT_EQ(routeMode.current(), service->state().effectiveRouteMode);
        }
    }
}

// The rules take 70 s, the press gives up after 60: busy at 59 s, failed at 61 s. The work behind
// it is not cut off, so when the rules arrive the connection still comes about, and the screen has
// to go from the error to connected.
TEST_F(ConnectionControllerTest, GivesUpAfterAMinuteAndStillTellsTheTruth) {
    rulesTime = 70s;
    const Task<> connecting = controller->toggleConnection();
    clock.advance(59s);
    EXPECT_TRUE(shown().isBusy);
    clock.advance(2s);
    EXPECT_TRUE(connecting.isFinished());
    EXPECT_EQ(shown().status, error);
    EXPECT_EQ(shown().failure->code, QStringLiteral("TV-C301"));
    EXPECT_TRUE(text().endsWith(QStringLiteral("Diagnostic code: TV-C301\nTrace ID: trace-1")));
    EXPECT_FALSE(shown().isBusy);
    EXPECT_EQ(outcomes().last(), QStringLiteral("failed: timeout"));
    for (int steps = 0; shown().status != connected && steps < 1000; ++steps)
        clock.advance(25ms);
    EXPECT_EQ(text(), QStringLiteral("Connected"));
}

// Where a tunnel already runs, changing the node is not bound to the minute: 65 s in, still
// waiting for rules of 70 s, it is shown as connecting and ends well.
TEST_F(ConnectionControllerTest, TakesItsTimeWhereTunAlreadyRuns) {
    use(TunnelMode::tun);
    finish(controller->toggleConnection());
    ASSERT_EQ(shown().status, connected) << text().toStdString();
    rulesTime = 70s;
    const Task<> connecting = controller->connectNode(node("Bergen"));
    clock.advance(65s);
    EXPECT_EQ(text(), QStringLiteral("Connecting... Bergen..."));
    finish(connecting);
    EXPECT_EQ(text(), QStringLiteral("Connected Bergen (Rule)"));
}

// The press returns before the 12 s of the core are over. The status has to stay at disconnecting
// and the button busy until the core is done; nothing is reported, as a slow stop is no failure.
TEST_F(ConnectionControllerTest, StaysBusyUntilACleanUpIsDone) {
    finish(controller->toggleConnection());
    core.delays["vlk_end"] = 12s;
    finish(controller->toggleConnection());
    EXPECT_EQ(shown().status, disconnecting);
    EXPECT_EQ(text(), QStringLiteral("Disconnect..."));
    EXPECT_TRUE(shown().isBusy);
    EXPECT_TRUE(hasLine("Tunnel cleanup remains pending; connection controls stay disabled"));
    clock.advance(20s);
    EXPECT_EQ(shown().status, disconnected);
    EXPECT_FALSE(shown().isBusy);
    EXPECT_EQ(outcomes().last(), QStringLiteral("ended: disconnected"));
    EXPECT_TRUE(reported.isEmpty());
}

// The true reason, for each way of failing that can be provoked here.
TEST_F(ConnectionControllerTest, SaysWhyThereIsNoConnection) {
    using L = AppLocalizations;
    // The core gives its reason in words.
    const auto coreSays = [this](const char* error) {
        control({{"calls", {{"vlk_begin", {{"result", 3}, {"error", error}}}}}});
    };
    // Here vlk_begin fails without a text, and the reason has to come from the class in the
    // runtime status.
    const auto statusSays = [this](const char* failureClass) {
        control({{"calls", {{"vlk_begin", {{"result", 3}}}}},
                 {"runtime_status", {{"last_error_class", failureClass}}}});
    };
    // The outcome is what the session's event says. Rows where the core's start failed share the
    // default; a failure before it, or a limit that ran out, names its own.
    struct Case {
        const char* what;
        std::function<void()> provoke;
        QString (L::*message)() const;
        const char* code;
        const char* outcome = "connect_failed";
    };
    // Rows provoke their failure in one of three places: in the answers of the core, in the time
    // that something takes, or in what is prepared before the core is asked. The clean-up after
    // each row undoes all three kinds.
    const Case cases[] = {
        {"wrong credentials", [&] { coreSays("proxy authentication failed"); }, &L::connectionBlockedByPolicy,
         "TV-C306"},
        {"account or policy", [&] { statusSays("auth_or_policy"); }, &L::connectionBlockedByPolicy,
         "TV-C306"},
        {"an old core", [&] { statusSays("capability_missing"); }, &L::nodeNeedsUnsupportedFeature,
         "TV-C203"},
        {"a slow core", [&] { statusSays("retryable_warmup"); }, &L::engineWarmupIncomplete, "TV-C308"},
        {"a bad route", [&] { statusSays("route_fallback_recommended"); }, &L::routeFailed, "TV-C501"},
        {"no way to the node", [&] { coreSays("dial tcp: no route to host"); }, &L::networkUnavailable,
         "TV-C303"},
        {"the node refuses", [&] { coreSays("dial tcp: connection refused"); }, &L::nodeRefusedConnection,
         "TV-C304"},
        {"the node hangs up", [&] { coreSays("read: connection reset by peer"); },
         &L::connectionResetDuringSetup, "TV-C305"},
        {"no such name", [&] { coreSays("lookup a.test: no such host"); }, &L::nodeAddressUnresolved,
         "TV-C302"},
        {"a wrong clock", [&] { coreSays("TLS handshake: certificate is not yet valid"); },
         &L::secureHandshakeFailed, "TV-C307"},
        {"a bad node", [&] { coreSays("failed to parse config"); }, &L::nodeConfigInvalid, "TV-C202"},
        {"a crash", [&] { coreSays("panic: index out of range"); }, &L::bundledEngineStartFailed, "TV-C201"},
        {"a start that hangs", [&] { core.delays["vlk_begin"] = 50s; }, &L::connectionTimedOut, "TV-C301"},
        {"rules that take too long", [&] { rulesTime = 61s; }, &L::connectionTimedOut, "TV-C301", "timeout"},
        {"rules that cannot be had",
         [&] {
             rulesFailure =
                 std::make_exception_ptr(ProviderV3ContractIncompatibility(QStringLiteral("no_rules")));
         },
         &L::routingRuleMetadataLoadFailed, "TV-C206", "exception"},
        {"patterns that the core does not know",
         [&] {
             // The pack needs regular expressions and the core declares that it has none; either
             // of the two alone would not provoke this failure.
             rules.pack = RoutingRulesPack{.proxyDomains = {QStringLiteral("regexp:^a")}};
             control({{"capabilities", {{"routing", {{"regex_supported", false}}}}}});
         },
         &L::engineNoRegexRouting, "TV-C605"},
        {"an exit of the user's own that is gone",
         [&] {
             nodes.chainFailure = std::make_exception_ptr(
                 ChainProxyException(QStringLiteral("chain_storage_unavailable"), QStringLiteral("sealed")));
         },
         &L::personalExitUnavailable, "TV-C602"},
        {"a core that cannot chain",
         [&] {
             nodes.chainFailure = std::make_exception_ptr(
                 ChainProxyException(QStringLiteral("chain_core_unsupported"), QStringLiteral("old")));
         },
         &L::twoHopUnsupported, "TV-C601"},
        {"policies that cannot be restored", [&] { killSwitch.canRecover = false; },
         &L::connectionPrepareFailed, "TV-C205"},
        {"a node that TUN cannot find",
         [&] {
             // Changes the mode and the selected node, which the clean-up below does not reset, so
             // this row stands last.
             use(TunnelMode::tun);
             list.select(node("Oslo", "nowhere.test"));
         },
         &L::tunPhysicalRouteFailed, "TV-C403"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        c.provoke();
        finish(controller->toggleConnection());
        EXPECT_EQ(shown().status, error);
        expectReason(c.message, c.code);
        EXPECT_EQ(outcomes().last(), QStringLiteral("failed: ") + QString::fromUtf8(c.outcome));
        EXPECT_FALSE(shown().isBusy);
        // An empty object takes back what the row told the core to answer.
        control(Json::object());
        core.delays.clear();
        rulesTime = {};
        rulesFailure = nullptr;
        rules.pack.reset();
        nodes.chainFailure = nullptr;
        killSwitch.canRecover = true;
        // A connect can outlive its press, as the one whose rules take 61 s does. Two minutes let
        // it come to its end, and the disconnect after them clears what it has set up.
        clock.advance(2min);
        finish(service->disconnect());
    }
    QTcpServer other;
    // Another listener takes the HTTP port before the connect, and the message has to name that
    // very number.
    ASSERT_TRUE(other.listen(QHostAddress::LocalHost, quint16(httpPort)));
    finish(controller->toggleConnection());
    EXPECT_TRUE(text().startsWith(
        lookupStringsForLocale({QStringLiteral("en"), {}}).localProxyPortsInUse(QString::number(httpPort))));

    // The next account has nothing to do with it.
    await(controller->leaveAccount());
    EXPECT_EQ(text(), QStringLiteral("Disconnected"));
}

// A connection that breaks by itself ends as disconnected, not as an error, and still has to show
// the reason with its code.
TEST_F(ConnectionControllerTest, SaysWhyTheConnectionIsLost) {
    using L = AppLocalizations;
    struct Case {
        const char* what;
        std::function<void()> provoke;
        QString (L::*message)() const;
        const char* code;
    };
    const Case cases[] = {
        {"a tunnel that carries nothing",
         [this] {
             control({{"runtime_status", {{"tun_data_plane", {{"state", "failed"}, {"error", "gone"}}}}}});
         },
         &L::tunTrafficProcessingFailed, "TV-C405"},
        {"a tunnel that eats the memory", [this] { memory = 4LL << 30; }, &L::tunStoppedMemoryOrLoop,
         "TV-C406"},
    };
    use(TunnelMode::tun);
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        finish(controller->toggleConnection());
        ASSERT_EQ(shown().status, connected) << text().toStdString();
        c.provoke();
        clock.advance(3min);
        EXPECT_EQ(shown().status, disconnected);
        expectReason(c.message, c.code);
        control(Json::object());
        memory = 1 << 20;
    }
}

// The core reports that no TUN can start. The connection then uses the system's proxy while the
// setting remains TUN, and this test follows such a connection through a start of the client,
// changed settings, other nodes and a failure.
TEST_F(ConnectionControllerTest, SaysThatTheSystemsProxyStandsInForTun) {
    use(TunnelMode::tun);
    control({{"calls", {{"vlk_tun_probe", {{"result", {{"can_start", false}}}}}}}});
    finish(controller->toggleConnection());
    EXPECT_EQ(shown().status, connected);
    EXPECT_TRUE(view.notices.last().startsWith(QStringLiteral("TUN could not start.")));
    finish(controller->toggleConnection());

    // A start of the client does the same, also without the rights of an administrator, and with a core that
    // has no rules for a TUN.
    platform.isAdmin = false;
    // Both answers are given together, because this call takes the place of the one before it.
    control({{"calls", {{"vlk_tun_probe", {{"result", {{"can_start", false}}}}}}},
             {"capabilities", {{"routing", {{"tun_rule_routing_supported", false}}}}}});
    await(settings.setAutoConnect(true));
    const int starts = calls("vlk_begin");
    finish(startClient());
    clock.advance(5s);
    EXPECT_EQ(shown().status, connected);
    EXPECT_EQ(calls("vlk_begin"), starts + 2) << "one for the TUN, one for what stands in for it";

    // What he changes meanwhile holds without a TUN too.
    await(settings.setCustomDnsServers({QStringLiteral("9.9.9.9")}));
    clock.advance(5s);
    // The settings count as followed although a TUN is wanted and none runs; otherwise the service
    // would keep connecting anew for it.
    EXPECT_TRUE(service->followsSettings());
    finish(controller->connectNode(node("Bergen")));
    EXPECT_EQ(service->state().activeNode->name(), QStringLiteral("Bergen"));
    EXPECT_TRUE(service->state().standsInForTun);
    // Left running and advanced in steps of 5 ms, to catch the moment at which the service has
    // dropped the replacement for the new attempt. The change of mind comes right then.
    controller->connectNode(node()).detach();
    for (int steps = 0; service->state().standsInForTun && steps < 1000; ++steps)
        clock.advance(5ms);
    finish(controller->connectNode(node("Bergen"))); // he has changed his mind
    EXPECT_EQ(service->state().activeNode->name(), QStringLiteral("Bergen"));
    const Json noTun = {{"calls", {{"vlk_tun_probe", {{"result", {{"can_start", false}}}}}}}};
    // Now the start itself fails, so neither a TUN nor its replacement is left. With noTun given
    // again the next connect succeeds, which shows that the failure has left nothing in the way.
    control({{"calls", {{"vlk_begin", {{"result", 3}}}}}});
    finish(controller->connectNode(node()));
    EXPECT_FALSE(service->state().isRunning);
    control(noTun);
    finish(controller->connectNode(node("Bergen")));
    EXPECT_EQ(shown().status, connected);
    EXPECT_EQ(view.questions, QStringList()) << "he wants no administrator now";
}

// Three kinds of remains after a disconnect: a core slow to stop, a system's proxy that cannot be
// restored, and a core that fails to stop. In each the status stays at disconnecting until it is
// settled.
TEST_F(ConnectionControllerTest, SaysWhatIsLeftOfAConnection) {
    finish(controller->toggleConnection());
    core.delays["vlk_end"] = 60s;
    finish(controller->toggleConnection());
    // A connect is turned away while the former core is stopping, and the notice gives the reason.
    finish(controller->connectNode(node("Bergen")));
    EXPECT_TRUE(view.notices.last().contains(QStringLiteral("TV-C101"))) << "the core is still stopping";
    core.delays.clear();
    clock.advance(1min);
    EXPECT_EQ(text(), QStringLiteral("Disconnected"));

    finish(controller->toggleConnection());
    // More failures than there will be attempts, so the proxy stays unrestored until the test sets
    // the number back.
    system.failures = 1000;
    finish(controller->toggleConnection());
    EXPECT_EQ(shown().status, disconnecting);
    expectReason(&AppLocalizations::windowsProxyRestoreFailed, "TV-C106");
    // The refused connect must not wipe out the reason on the screen, since the proxy is still not
    // restored.
    finish(controller->connectNode(node("Bergen")));
    EXPECT_TRUE(view.notices.last().contains(QStringLiteral("TV-C106")));
    expectReason(&AppLocalizations::windowsProxyRestoreFailed, "TV-C106");
    clock.advance(1min);
    system.failures = 0;
    // The button tries the clean-up once more, and with the obstacle gone this press is enough.
    finish(controller->toggleConnection());
    EXPECT_EQ(text(), QStringLiteral("Disconnected"));
    EXPECT_EQ(system.ourPort, std::nullopt);

    finish(controller->toggleConnection());
    // vlk_end fails instead of being slow, and the state the core gives does not say that it has
    // ended. The screen shows mere progress at first and names the reason a minute later.
    control({{"calls", {{"vlk_end", {{"result", 9}}}, {"vlk_lifecycle_state", {{"result", 2}}}}}});
    finish(controller->toggleConnection());
    EXPECT_EQ(text(), QStringLiteral("Disconnect..."));
    clock.advance(1min);
    EXPECT_EQ(shown().status, disconnecting);
    expectReason(&AppLocalizations::previousConnectionShuttingDown, "TV-C101");
    control(Json::object());
    finish(controller->toggleConnection());
    EXPECT_EQ(text(), QStringLiteral("Disconnected"));
}

// The core dies and the clean-up of the service then hangs for ten minutes. With the kill switch
// the client goes on trying for as long as that takes; without it the attempt is given up and only
// the clean-up is left to be shown.
TEST_F(ConnectionControllerTest, SaysWhatKeepsALostConnectionFromComingBack) {
    isWindowVisible = false;
    for (const bool hasKillSwitch : {true, false}) {
        await(settings.setKillSwitch(hasKillSwitch));
        finish(controller->toggleConnection());
        // Ends the core behind the back of the service. The delay is set after it, for the
        // service's own call.
        core.functions().vlk_end();
        core.delays["vlk_end"] = 10min;
        desktopNotes.clear();
        clock.advance(1min);
        EXPECT_EQ(shown().status, connecting);
        EXPECT_EQ(shown().failure.value().code, QStringLiteral("TV-C101"));
        clock.advance(5min);
        // Six minutes in, the two settings part: still connecting with the kill switch, merely
        // disconnecting without it.
        EXPECT_EQ(shown().status, hasKillSwitch ? connecting : disconnecting);
        EXPECT_EQ(shown().failure.value().code, QStringLiteral("TV-C101"));
        EXPECT_EQ(desktopNotes.size(), hasKillSwitch ? 2 : 1) << "his traffic is held too";
        core.delays.clear();
        // Twelve minutes have passed in all, so the stop of ten minutes is over. The held
        // connection comes back by itself, the other one comes to rest.
        clock.advance(6min);
        EXPECT_EQ(text(), hasKillSwitch ? QStringLiteral("Connected") : QStringLiteral("Disconnected"));
        finish(service->disconnect());
    }
}

TEST_F(ConnectionControllerTest, TakesAModeThatIsNotSaved) {
    finish(controller->toggleConnection());
    // The file is refused before the change, so the mode holds for the running client only.
    // proxyOnly leaves the system's proxy alone, which is why ourPort is empty below.
    ASSERT_TRUE(refuseFile(folder.filePath(QStringLiteral("p.json"))));
    finish(controller->changeTunnelMode(TunnelMode::proxyOnly));
    EXPECT_EQ(shown().status, connected);
    EXPECT_EQ(system.ourPort, std::nullopt) << "the new mode holds all the same";
}

// Whether the user has asked for the connection, the client gets it back, or it stays because another node
// does not answer.
TEST_F(ConnectionControllerTest, GoesOverToSettingsThatWereChosenWhileItConnected) {
    const auto morvane = [](const char* name) {
        return *fromLinkMorvane(
            QStringLiteral("morvane://secret@127.0.0.1:443?sni=%1#%1").arg(QString::fromUtf8(name)));
    };
    // Switching nodes inside the running core is on but fails, so a change to Bergen leaves the
    // connection where it was.
    control({{"transactional_egress", {{"enabled", true}, {"switch_status", "failed"}}}});
    knownNodes = {morvane("Oslo"), morvane("Bergen")};
    list.select(morvane("Oslo"));
    const ConnectionState& state = service->state();
    struct Case {
        const char* what;
        std::function<void()> choose;
        std::function<bool()> isInForce;
    };
    const Case cases[] = {
        {"mode", [&] { await(controller->changeTunnelMode(TunnelMode::proxyOnly)); },
         [&] { return state.activeTunnelMode == TunnelMode::proxyOnly && !system.ourPort; }},
        {"ports",
         [&] {
             std::swap(socksPort, httpPort);
             await(settings.setLocalProxyPorts(socksPort, httpPort));
             await(controller->restartToApplyProxyPorts());
         },
         [&] { return state.httpPort == httpPort; }},
        {"route", [&] { await(routeMode.choose(RouteMode::global)); },
         [&] { return state.effectiveRouteMode == RouteMode::global; }},
    };
    // asked is a first connect by the button, lost a core that has ended under the service, kept a
    // change to another node that fails.
    enum class Way { asked, lost, kept };
    for (const Way way : {Way::asked, Way::lost, Way::kept})
        for (const Case& c : cases) {
            SCOPED_TRACE(QStringLiteral("%1 %2").arg(QString::fromUtf8(c.what)).arg(int(way)).toStdString());
            // Mode and route may have been changed by the row before. The ports need no reset, as
            // their row compares with the value it has just swapped in.
            await(settings.setTunnelMode(TunnelMode::systemProxy));
            await(routeMode.choose(RouteMode::rule));
            if (way != Way::asked)
                finish(controller->toggleConnection());
            // Three seconds for a start and for a switch open the window in which the choice is
            // made.
            core.delays = {{"vlk_begin", 3s}, {"vlk_transactional_egress_switch", 3s}};
            if (way == Way::asked)
                controller->toggleConnection().detach();
            else if (way == Way::lost)
                core.functions().vlk_end();
            else
                controller->connectNode(morvane("Bergen")).detach();
            // Waits up to 50 s for the service to begin; one second more lies well inside the
            // three.
            for (int steps = 0; !state.isConnecting && steps < 2000; ++steps)
                clock.advance(25ms);
            clock.advance(1s);
            ASSERT_EQ(shown().status, ShellConnectionState::connecting);
            c.choose();
            clock.advance(15s);
            EXPECT_EQ(shown().status, connected) << text().toStdString();
            EXPECT_FALSE(shown().isBusy);
            EXPECT_TRUE(c.isInForce());
            // Holds for kept too: Bergen was asked for, did not take over, and Oslo goes on with
            // the new setting.
            EXPECT_EQ(state.activeNode->name(), QStringLiteral("Oslo"));
            EXPECT_EQ(routeMode.current(), state.effectiveRouteMode);
            core.delays.clear();
            finish(controller->toggleConnection());
        }
}

TEST_F(ConnectionControllerTest, BeginsAnewForWhatTheCoreDoesNotTakeOver) {
    const auto isExposed = [this] { // on all addresses of this computer, not on the usual one alone
        QTcpSocket socket;
        socket.connectToHost(QStringLiteral("127.0.0.2"), quint16(httpPort));
        return socket.waitForConnected();
    };
    const auto share = [this](bool isOn) {
        // Two triggers for one change: the stored setting and the request of the dialog. The count
        // of starts below checks that together they make one new connection.
        await(settings.setLanProxyEnabled(isOn));
        controller->restartToApplySettings().detach(); // as the dialog does
    };
    const auto useAccount = [this](const char* password) {
        await(service->lanProxyCreds().save(QStringLiteral("anna"), QString::fromLatin1(password)));
    };
    struct Case {
        const char* what;
        std::function<void()> choose;
        bool isExposed = false;
    };
    // The rows build on one another and must keep their order. Sharing without an account exposes
    // nothing; with one it does; the new password then meets sharing that is already on, so the
    // password alone is what has changed.
    const Case cases[] = {
        {"shared without an account", [&] { share(true); }},
        {"shared",
         [&] {
             useAccount("one");
             share(true);
         },
         true},
        {"another password",
         [&] {
             useAccount("two");
             share(true);
         },
         true},
        {"no longer shared", [&] { share(false); }},
        {"name servers", [&] { await(settings.setCustomDnsServers({QStringLiteral("192.0.2.1")})); }},
        {"names of the intranet", [&] { await(settings.setAllowIntranetDns(true)); }},
        {"strict UDP", [&] { await(settings.setUdpFailLoud(true)); }},
    };
    finish(controller->toggleConnection());
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        const int starts = calls("vlk_begin");
        c.choose();
        clock.advance(1min);
        EXPECT_EQ(calls("vlk_begin"), starts + 1) << "once";
        EXPECT_EQ(shown().status, connected) << text().toStdString();
        EXPECT_EQ(isExposed(), c.isExposed);
    }
}

// A change of ports that cannot be carried out must not cost the running connection: it keeps its
// old ports, the notice names the taken one, and no disconnect is asked for.
TEST_F(ConnectionControllerTest, StaysConnectedWhereANewPortIsTaken) {
    finish(controller->toggleConnection());
    QTcpServer other;
    // Listens without a port given, so the system picks a free one.
    ASSERT_TRUE(other.listen(QHostAddress::LocalHost));
    await(settings.setLocalProxyPorts(httpPort, other.serverPort()));
    finish(controller->restartToApplyProxyPorts());
    EXPECT_EQ(text(), QStringLiteral("Connected Oslo (Rule)"));
    EXPECT_TRUE(view.notices.last().contains(QString::number(other.serverPort())));
    EXPECT_TRUE(isListening(httpPort));
    EXPECT_FALSE(hasLine("disconnect() requested"));

    // The route is chosen while the ports still stand in the way, so the connect cannot take it
    // over. current() keeps telling the route of the traffic, not the stored wish.
    await(routeMode.choose(RouteMode::global));
    finish(controller->connectNode(node()));
    EXPECT_EQ(routeMode.current(), RouteMode::rule) << "as the traffic still goes";

    // With the port free the same request goes through, and the system's proxy moves to the new
    // port.
    other.close();
    finish(controller->restartToApplyProxyPorts());
    EXPECT_EQ(system.ourPort, settings.current().localHttpPort);
    // This press disconnects. Without a connection current() gives the stored choice.
    finish(controller->toggleConnection());
    EXPECT_EQ(routeMode.current(), RouteMode::global) << "the next connection takes his choice";
}

// The notice about the taken port is an hour old when the connection ends for another reason. The
// end must be shown as a plain one, without that failure.
TEST_F(ConnectionControllerTest, BlamesNoRefusedChangeForTheEndOfTheConnection) {
    finish(controller->toggleConnection());
    QTcpServer other;
    ASSERT_TRUE(other.listen(QHostAddress::LocalHost));
    await(settings.setLocalProxyPorts(httpPort, other.serverPort()));
    finish(controller->restartToApplyProxyPorts());
    clock.advance(1h);
    finish(service->disconnect()); // as the service asks for it
    EXPECT_EQ(text(), QStringLiteral("Disconnected"));
}

class WithoutCoreTest : public ConnectionBench {
protected:
    // A folder that does not exist, so there is no library to load.
    WithoutCoreTest()
        : ConnectionBench(QStringLiteral("/nowhere")) {}
};

TEST_F(WithoutCoreTest, SaysThatTheEngineIsMissing) {
    finish(controller->toggleConnection());
    EXPECT_TRUE(text().startsWith(QStringLiteral("The bundled connection engine could not start.")))
        << text().toStdString();
    EXPECT_EQ(shown().failure->code, QStringLiteral("TV-C201"));
}

// The client believes the subscription to be expired, but a press asks the service again before it
// refuses. While that answer is awaited each case lets something happen, and the press must end
// within 6 s with the status that fits.
TEST_F(ConnectionControllerTest, OnePressConnectsUnlessTheServiceRefusesItAgain) {
    const struct {
        const char* what;
        std::function<void()> happens;
        ShellConnectionState status;
        const char* text;
    } cases[] = {
        {"the same refusal", [this] { view.access.complete(); }, error, "Your subscription has expired."},
        {"another refusal, for which the client disconnects",
         [this] {
             // cancelAll() withdraws the wish behind the press, as a disconnect does. The press
             // must not connect any more, and what is shown is the newer refusal; where none
             // holds, a plain end.
             wishes.cancelAll();
             refusedAccess = SubscriptionAccessReason::quotaExceeded;
             view.access.complete();
         },
         error, "Your traffic allowance has been used up."},
        {"a disconnect elsewhere",
         [this] {
             wishes.cancelAll();
             refusedAccess.reset();
             view.access.complete();
         },
         disconnected, "Disconnected"},
        {"a renewed plan",
         [this] {
             refusedAccess.reset();
             // The renewed plan comes with a list that lacks the selected Oslo, so the same press
             // goes on to Bergen. The later rows rely on this list.
             list.replace({node("Bergen")});
             view.access.complete();
         },
         connected, "Connected Bergen"},
        {"a list that cannot be had any more",
         [this] {
             refusedAccess.reset();
             list.showLoadError({}, {});
             view.access.complete();
         },
         connected, "Connected Bergen"},
        {"a silent service", [] {}, connected, "Connected Bergen"},
    };
    // The same cases are run for the button and for a press on a node in the list.
    for (const bool isInList : {false, true}) {
        list.replace({node()});
        list.select(node());
        for (const auto& c : cases) {
            SCOPED_TRACE(c.what);
            refusedAccess = SubscriptionAccessReason::expired;
            // The row before may have completed the old one, which would let this press pass
            // without a wait.
            view.access = {};
            const Task<> pressed =
                isInList ? controller->connectNode(*list.shown().selected) : controller->toggleConnection();
            EXPECT_EQ(shown().status, connecting);
            c.happens();
            const auto begin = clock.steady();
            finish(pressed);
            EXPECT_LE(clock.steady() - begin, 6s);
            EXPECT_EQ(shown().status, c.status);
            EXPECT_TRUE(text().startsWith(QString::fromUtf8(c.text))) << text().toStdString();
            finish(controller->disconnect());
        }
    }

    // The pause is known before the press, and the fetch of the policies lifts it, so one press is
    // enough here as well.
    pause = ServicePause();
    refusedAccess.reset();
    isReleased = true;
    finish(controller->toggleConnection());
    EXPECT_EQ(shown().status, connected) << text().toStdString();
}

// Refusals for the platform, a pause or the plan have to come before the core is loaded, and be
// told in the window, in a notice, on the desktop and in the session's event alike.
TEST_F(ConnectionControllerTest, RefusesWhatCannotBe) {
    struct Case {
        std::function<void()> forbid;
        ShellConnectionState status;
        const char* text;
        const char* outcome;
    };
    // The obstacles pile up, so the rows also fix their rank: a pause outranks the unsuitable
    // processor, and the refused plan outranks both.
    const Case cases[] = {
        {[this] { platform.isArm = true; }, error, "TUN mode is not supported on Windows ARM64 devices",
         "platform_unsupported"},
        {[this] { pause = ServicePause{.userMessage = QStringLiteral("Back at noon.")}; }, disconnected,
         "Back at noon.", "kill_switch_refused"},
        {[this] { refusedAccess = SubscriptionAccessReason::quotaExceeded; }, error,
         "Your traffic allowance has been used up.", "quota_exhausted"},
        {[this] { refusedAccess = SubscriptionAccessReason::expired; }, error,
         "Your subscription has expired.", "subscription_expired"},
    };
    use(TunnelMode::tun);
    // Completed once for all rows, so that asking for the access again returns at once.
    view.access.complete();
    isWindowVisible = false; // he asks for it in the tray
    for (const Case& c : cases) {
        c.forbid(); // and what the ones before forbid
        finish(controller->toggleConnection());
        EXPECT_EQ(shown().status, c.status);
        EXPECT_TRUE(text().startsWith(QString::fromUtf8(c.text))) << text().toStdString();
        // The trace ID is the newest one, which shows that each refusal was reported once, in its
        // own turn.
        EXPECT_TRUE(text().endsWith(QStringLiteral("\nTrace ID: trace-%1").arg(reported.size())));
        EXPECT_EQ(view.notices.last(), text());
        EXPECT_EQ(outcomes().last(), QStringLiteral("failed: ") + QString::fromUtf8(c.outcome));
    }
    // Two rows concern the plan, and those two are the presses that asked the service again.
    EXPECT_EQ(view.accessRefreshes, 2) << "he may have renewed his plan";
    EXPECT_FALSE(service->state().isCoreReady);
    EXPECT_EQ(desktopNotes, QStringList(std::size(cases), QStringLiteral("Connection failed")));
    // Looks again whether the shown refusal still holds. It stays as long as its cause does, and
    // goes once the cause is gone, without a press.
    controller->reviewRefusal();
    EXPECT_EQ(shown().status, error) << "it still holds";
    // The service may have stopped its clients only while this one connected.
    refusedAccess.reset();
    pause.reset();
    controller->reviewRefusal();
    EXPECT_EQ(text(), QStringLiteral("Disconnected"));
    platform.isArm = false;
    use(TunnelMode::systemProxy);
    // The service's stop is known to the core service while the bench reports no pause, so there
    // is no message to show and the standard sentence appears.
    killSwitch.isOn = true;
    finish(controller->toggleConnection());
    EXPECT_TRUE(text().startsWith(QStringLiteral("Service paused by administrator.")));
    EXPECT_EQ(outcomes().last(), QStringLiteral("failed: kill_switch_refused"));
    EXPECT_EQ(policyFetches, 1) << "a press asks whether a known one still holds";
    killSwitch.isOn = false;

    list.select(std::nullopt);
    fetched.clear();
    finish(controller->toggleConnection());
    EXPECT_TRUE(text().startsWith(QStringLiteral("No servers available")));
    // As a business error it carries a sentence meant for the user, which is shown in place of a
    // general one.
    EncryptedHttpException refusal(5000, QStringLiteral("Buy a plan first."));
    refusal.isBusinessError = true;
    fetchFailure = std::make_exception_ptr(refusal);
    finish(controller->toggleConnection());
    EXPECT_TRUE(text().startsWith(QStringLiteral("Buy a plan first.")));
    // The list now takes 16 s. The network is named, not the refusal the fetch would have ended
    // with, so the press waits for less than that.
    fetchTime = 16s;
    finish(controller->toggleConnection());
    EXPECT_EQ(shown().failure->code, QStringLiteral("TV-C303"));
}

TEST_F(ConnectionControllerTest, ConnectsAlsoWhenTheListOfNodesChangesWhileItComes) {
    list.select(std::nullopt);
    fetchTime = 2s;
    await(settings.setAutoConnect(true));
    await(settings.setLastUsedNode(QStringLiteral("Oslo")));
    for (const bool isStart : {false, true}) {
        // A fetch overtaken by a newer one is no failure to show. The first ends at 2 s with this
        // exception; one begun right then ends at 4 s, after the test has cleared it at 3 s, and
        // brings the list.
        fetchFailure = std::make_exception_ptr(SubscriptionFetchSuperseded());
        const Task<> connecting = isStart ? startClient() : controller->toggleConnection();
        clock.advance(3s);
        fetchFailure = nullptr;
        finish(connecting);
        EXPECT_EQ(shown().status, connected);
        finish(controller->toggleConnection());
    }
}

// Three tries at the restart that a TUN needs: the user cancels it in the system's dialog, the new
// program starts but the old connection does not end in time, and at last both go well. What is
// left behind for the new program has to fit each outcome.
TEST_F(ConnectionControllerTest, RestartsAsAdministratorAndLeavesNothingBehind) {
    finish(controller->toggleConnection());
    platform.isAdmin = false;
    platform.answer = ElevatedRestartOutcome::cancelled;
    finish(controller->changeTunnelMode(TunnelMode::tun));
    clock.advance(1s);
    EXPECT_EQ(view.questions, QStringList(QStringLiteral("Administrator required")));
    EXPECT_EQ(shown().status, connected) << "the former connection still stands";
    EXPECT_TRUE(view.notices.last().startsWith(QStringLiteral("Elevation cancelled; TUN not started")));
    // The record tells the new program what to connect to. After a cancelled start it must be
    // gone, or a later start would connect unasked.
    EXPECT_EQ(await(service->takePendingTunReconnect([] { return true; })), std::nullopt);

    EXPECT_FALSE(platform.isSuccessorWaiting);
    const int starts = calls("vlk_begin");
    finish(controller->changeTunnelMode(TunnelMode::systemProxy));
    EXPECT_EQ(calls("vlk_begin"), starts) << "it has been that all the time";
    await(settings.setTunnelMode(TunnelMode::tun));

    // Windows has started the new one, but the connection does not end.
    platform.answer = ElevatedRestartOutcome::spawned;
    // The disconnect needs 12 s, too long for the change of programs, so this one stays and calls
    // off the other.
    core.delays["vlk_end"] = 12s;
    finish(controller->connectNode(node()));
    clock.advance(7s);
    EXPECT_FALSE(hasEnded);
    EXPECT_FALSE(platform.isSuccessorWaiting) << "one of the two has to stay";
    EXPECT_TRUE(view.notices.last().startsWith(QStringLiteral("Failed to trigger admin restart")));
    EXPECT_EQ(await(service->takePendingTunReconnect([] { return true; })), std::nullopt);
    core.delays.clear();
    clock.advance(20s);

    finish(controller->connectNode(node()));
    // Waits up to 25 s, as the restart goes on after the connect that caused it has returned.
    for (int steps = 0; !hasEnded && steps < 1000; ++steps)
        clock.advance(25ms);
    ASSERT_TRUE(hasEnded);
    EXPECT_TRUE(platform.isSuccessorWaiting);
    EXPECT_EQ(system.ourPort, std::nullopt);
    // The argument with a blank is quoted, so the new program gets it as one.
    EXPECT_EQ(platform.started.back().second, QStringLiteral("--token=secret-of-anna \"a b\""));
    EXPECT_FALSE(hasLine("secret-of-anna"));
    // The record names the node and the mode, from which the new program can go on.
    const std::optional<Json> record = await(service->takePendingTunReconnect([] { return true; }));
    ASSERT_TRUE(record);
    EXPECT_EQ(textOf(member(*record, "name")), QStringLiteral("Oslo"));
    EXPECT_EQ(textOf(member(*record, "tunnelMode")), QStringLiteral("tun"));
}

// From the death of the core to the end of the attempts: a lost connection is shown as connecting,
// and when it is given up, as disconnected with the reason of the failed starts. The user gets one
// note on the desktop, and the history one record.
TEST_F(ConnectionControllerTest, TellsOfALostConnection) {
    finish(controller->toggleConnection());
    isWindowVisible = false;
    control({{"calls", {{"vlk_begin", {{"result", 3}, {"error", "connection refused"}}}}}});
    clock.advance(5s);
    // The refusals above are in place before the core ends, so the attempts to recover meet them.
    await(core.RustFfiBindings::callOnWorker({"vlk_end"}));
    for (int steps = 0; shown().status == connected && steps < 4000; ++steps)
        clock.advance(25ms);
    EXPECT_EQ(text(), QStringLiteral("Connecting...")) << "the client tries to get it back";
    EXPECT_TRUE(shown().isBusy);
    clock.advance(3min);
    EXPECT_EQ(shown().status, disconnected);
    EXPECT_EQ(shown().failure->code, QStringLiteral("TV-C304"));
    EXPECT_EQ(desktopNotes, QStringList(QStringLiteral("VPN disconnected")));
    EXPECT_EQ(outcomes().last(), QStringLiteral("ended: auto_reconnect_failed"));
    EXPECT_EQ(settings.current().connectionHistory.size(), 1);
}

TEST_F(ConnectionControllerTest, FilesAllThatAConnectionCarriedAlsoWhenItWasLostBetween) {
    finish(controller->toggleConnection());
    clock.advance(10s);
    await(core.RustFfiBindings::callOnWorker({"vlk_end"}));
    // Waits for the two statuses in this order. Looking for connected alone would succeed at once,
    // before the loss has been noticed.
    for (const ShellConnectionState next : {connecting, connected})
        for (int steps = 0; shown().status != next && steps < 4000; ++steps)
            clock.advance(25ms);
    clock.advance(5s);
    finish(controller->toggleConnection());
    ASSERT_EQ(settings.current().connectionHistory.size(), 1);
    // The time on both sides of the gap counts: 10 s before and 5 s after, each less one second
    // for a missing sample, at a rate of 2, which makes 26.
    EXPECT_GE(settings.current().connectionHistory.first().downloadMb, 2 * (9 + 4));
}

// The tunnel is stopped for its use of memory. With the kill switch the traffic stays held,
// without it the traffic flows openly; the note must say which, since the user cannot see the
// window.
TEST_F(ConnectionControllerTest, SaysWhetherTheEndOfATunnelLeavesTrafficOpen) {
    use(TunnelMode::tun);
    isWindowVisible = false;
    for (const bool isHeld : {false, true}) {
        await(settings.setKillSwitch(isHeld));
        finish(controller->toggleConnection());
        ASSERT_EQ(shown().status, connected) << text().toStdString();
        memory = 4LL << 30;
        clock.advance(3min);
        ASSERT_EQ(shown().status, disconnected);
        EXPECT_EQ(service->state().isHoldingTraffic, isHeld);
        EXPECT_EQ(desktopText.contains(u"stay offline"), isHeld) << desktopText.toStdString();
        EXPECT_EQ(desktopText.contains(u"no longer protected"), !isHeld);
        memory = 1 << 20;
    }
}

// The connection goes on while the system's proxy no longer points to it. One note tells of that,
// and a second must not come until the proxy has been ours again in between.
TEST_F(ConnectionControllerTest, TellsOnceThatAnotherProgramHasTakenTheSystemsProxy) {
    finish(controller->toggleConnection());
    isWindowVisible = false;
    // Clears the port as another program would by putting in its own; the next check falls within
    // the 65 s.
    system.ourPort.reset();
    clock.advance(65s);
    const QStringList told(QStringLiteral("Connected — manual proxy setup needed"));
    EXPECT_EQ(desktopNotes, told);

    system.isPartly = true; // so it still is not ours alone when the connection is back
    await(core.RustFfiBindings::callOnWorker({"vlk_end"}));
    // Waits until the service is about to reconnect, so that the loss of the core really lies
    // between the two states that are compared.
    for (int steps = 0; !service->state().autoReconnectPending && steps < 4000; ++steps)
        clock.advance(25ms);
    clock.advance(20s);
    ASSERT_TRUE(service->state().systemProxyDegradedError);
    EXPECT_EQ(shown().status, connected);
    EXPECT_EQ(desktopNotes, told);

    // Ours again for 65 s, long enough to be noticed, and then taken once more: that is a new
    // event with a note of its own.
    system.isPartly = false;
    system.ourPort = httpPort;
    clock.advance(65s);
    system.ourPort.reset();
    clock.advance(65s);
    EXPECT_EQ(desktopNotes, told + told) << "it has happened again";
}

// With the kill switch a connection that cannot come back goes on holding the traffic. The screen
// is busy then, yet a disconnect has to work at once, since it is the user's way back online.
TEST_F(ConnectionControllerTest, GivesUpALostConnectionForTheUserWhoWantsToGoOnline) {
    await(settings.setKillSwitch(true));
    finish(controller->toggleConnection());
    isWindowVisible = false;
    control({{"calls", {{"vlk_begin", {{"result", 3}}}}}});
    clock.advance(5s);
    await(core.RustFfiBindings::callOnWorker({"vlk_end"}));
    for (int steps = 0; !service->state().isHoldingTraffic && steps < 4000; ++steps)
        clock.advance(25ms);
    clock.advance(1min);
    ASSERT_TRUE(service->state().isHoldingTraffic);
    EXPECT_TRUE(shown().isBusy);
    EXPECT_EQ(desktopNotes, QStringList(QStringLiteral("VPN disconnected"))) << "he knows why nothing loads";
    finish(controller->disconnect());
    clock.advance(1min);
    EXPECT_FALSE(service->state().isHoldingTraffic);
    EXPECT_EQ(shown().status, disconnected);
    EXPECT_FALSE(shown().isBusy);
    EXPECT_EQ(system.ourPort, std::nullopt);
    EXPECT_EQ(outcomes().last(), QStringLiteral("ended: disconnected"));
}

// The core takes 3 s for the start, and the teardown of the session begins after 1 s. The start
// succeeds all the same; the tunnel has to see that its time is over and take the connection down
// again.
TEST_F(ConnectionControllerTest, AConnectOvertakenByASignOutComesToNothing) {
    core.delays["vlk_begin"] = 3s;
    const Task<> connecting = controller->toggleConnection();
    clock.advance(1s);
    epoch.beginTeardown();
    finish(connecting);
    epoch.endTeardown();
    EXPECT_TRUE(hasLine("[Tunnel] Desktop connect completed after lifecycle change; tearing it down"));
    EXPECT_FALSE(service->state().isRunning);
    EXPECT_NE(shown().status, connected);
    EXPECT_EQ(system.ourPort, std::nullopt);
}

// Wherever it waits, and whatever is wanted in its place.
TEST_F(ConnectionControllerTest, AConnectThatWaitsEndsWithTheWishForIt) {
    // starts and rulesAsked are what the place itself adds to the counts, whatever ends the wait.
    struct Place {
        const char* name;
        std::function<void()> prepare;
        int starts = 0;     // of the core, by others
        int rulesAsked = 0; // by this one
    };
    const Place places[] = {
        {"for nodes, which cannot be had",
         [this] {
             list.select(std::nullopt);
             fetchTime = 3s;
             fetchFailure = std::make_exception_ptr(StateError(QStringLiteral("none")));
         }},
        {"for the driver",
         [this] {
             // A TUN without its driver makes the preflight run the installer, and the obstacle
             // keeps that command going for 3 s.
             use(TunnelMode::tun);
             platform.hasDriver = false;
             runner.obstacle = clock.sleep(3s);
         }},
        {"for the rules", [this] { rulesTime = 3s; }, 0, 1},
        {"for its turn",
         [this] {
             // A connect of the service holds the core for 3 s. The press has its rules by then
             // and waits for its turn: hence one start that is not its own and one question for
             // the rules.
             core.delays["vlk_begin"] = 3s;
             service->connect(request("Tromso")).detach();
         },
         1, 1},
    };
    // connects is 1 where the end brings a connection of its own, and is added to both counts.
    // pass undoes what would reach into the next round.
    struct End {
        const char* name;
        std::function<void()> come;
        int connects = 0;
        std::function<void()> pass = [] {};
    };
    const End ends[] = {
        {"a disconnect", [this] { service->disconnect().detach(); }},
        {"a sign-out", [this] { await(controller->leaveAccount()); }},
        {"the end of the client", [this] { epoch.beginTeardown(); }, 0, [this] { epoch.endTeardown(); }},
        {"another connect", [this] { controller->connectNode(node("Bergen")).detach(); }, 1},
    };
    QFile installer(folder.filePath(QStringLiteral("wintun_installer.exe")));
    // An empty file is enough: it only has to be there.
    ASSERT_TRUE(installer.open(QIODevice::WriteOnly));
    finish(controller->toggleConnection()); // so that the core is there
    for (const Place& place : places)
        for (const End& end : ends) {
            SCOPED_TRACE(std::string(place.name) + ", " + end.name);
            finish(service->disconnect());
            list.select(node());
            const int starts = calls("vlk_begin");
            rulesAsked = 0;
            place.prepare();
            controller->toggleConnection().detach();
            clock.advance(1s);
            ASSERT_EQ(shown().status, connecting);
            end.come();
            clock.advance(20s);
            // For a press that waits for its turn and is followed by another connect this gives 1
            // + 1 = 2 starts, Tromso and Bergen. The press that was given up adds none.
            EXPECT_EQ(calls("vlk_begin"), starts + place.starts + end.connects);
            EXPECT_EQ(rulesAsked, place.rulesAsked + end.connects);
            EXPECT_EQ(shown().status, end.connects ? connected : disconnected) << text().toStdString();
            EXPECT_EQ(service->state().isRunning, end.connects == 1);
            // A connect that was no longer wanted is not a failure, so it gets no report and no
            // trace ID.
            EXPECT_EQ(reported, QStringList()) << "nothing has failed";
            end.pass();
            fetchFailure = nullptr;
            platform.hasDriver = true;
            runner.obstacle.reset();
            rulesTime = {};
            core.delays.clear();
            use(TunnelMode::systemProxy);
        }
}

// The rules are slow inside the service now, when the connect has already been handed over. A
// later press does not cut it short then; it waits, and so does a connect that did not come from
// the user.
TEST_F(ConnectionControllerTest, OnlyTheUserOvertakesAndNeverWhatTheCoreHasBegun) {
    rules.obstacle = clock.sleep(3s);
    const Task<> first = controller->connectNode(node("Oslo"));
    clock.advance(1s);
    const Task<> second = controller->connectNode(node("Bergen"));
    clock.advance(1s);
    EXPECT_TRUE(finish(service->connect(request("Tromso"))).targetActivated);
    finish(first);
    finish(second);
    // Oslo, Bergen and Tromso each connect once, one after another.
    EXPECT_EQ(count("Connected successfully"), 3) << "each in its turn";
    EXPECT_FALSE(hasLine("tearing it down"));

    rules.obstacle = clock.sleep(3s);
    const Task<> last = controller->connectNode(node("Oslo"));
    clock.advance(1s);
    // A disconnect is the exception: it ends the connect under way, and the count stays at three.
    finish(service->disconnect());
    finish(last);
    EXPECT_EQ(count("Connected successfully"), 3) << "a disconnect ends what the core has begun too";
    EXPECT_EQ(text(), QStringLiteral("Disconnected"));
}

// After a loss the service makes up to three attempts of its own. What the user does meanwhile
// ends them only if it gets as far as the core or is a disconnect; a connect that fails earlier
// must leave them alone, or he would be left with nothing.
TEST_F(ConnectionControllerTest, OnlyAConnectThatReachesTheCoreEndsTheRecovery) {
    struct Case {
        const char* what;
        std::function<void()> act;
        const char* node; // to which the client is connected in the end
    };
    const Case cases[] = {
        {"no administrator",
         [this] {
             // The change to TUN asks for an administrator, which the view declines, and the
             // connect to Bergen meets the same hurdle. Neither reaches the core.
             platform.isAdmin = false;
             controller->changeTunnelMode(TunnelMode::tun).detach();
             controller->connectNode(node("Bergen")).detach();
         },
         "Oslo"},
        {"no rules",
         [this] {
             rulesFailure = std::make_exception_ptr(StateError(QStringLiteral("none")));
             controller->connectNode(node("Bergen")).detach();
         },
         "Oslo"},
        {"one that a refused one has overtaken",
         [this] {
             // The first connect waits 1 s for its rules. The second overtakes it and is refused
             // by the pause, so both come to nothing and the recovery has to bring Oslo back.
             rulesTime = 1s;
             controller->connectNode(node("Bergen")).detach();
             pause = ServicePause();
             controller->connectNode(node("Bergen")).detach();
             pause.reset();
         },
         "Oslo"},
        {"a connect", [this] { controller->connectNode(node("Bergen")).detach(); }, "Bergen"},
        {"a disconnect", [this] { controller->disconnect().detach(); }, nullptr},
        {"the end of the client", [this] { epoch.beginTeardown(); }, nullptr},
    };
    view.answer = false; // he does not restart it
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        finish(controller->connectNode(node()));
        lines.clear();
        control({{"calls", {{"vlk_begin", {{"result", 3}}}}}});
        core.functions().vlk_end();
        // Two attempts are used up, and one is left to succeed once the core starts again.
        for (int steps = 0; !hasLine("recovery attempt 2/3") && steps < 2000; ++steps)
            clock.advance(25ms);
        control(Json::object());
        const int starts = calls("vlk_begin");
        c.act();
        clock.advance(1min);
        // One start in the rows that end with a connection, by the recovery or by the user but not
        // by both; none after a disconnect or a teardown.
        EXPECT_EQ(calls("vlk_begin"), starts + (c.node ? 1 : 0));
        if (c.node)
            EXPECT_EQ(service->state().activeNode->name(), QLatin1String(c.node));
        platform.isAdmin = true;
        rulesFailure = nullptr;
        rulesTime = {};
        use(TunnelMode::systemProxy);
    }
}

// The obstacle holds the connect where it sets the system's proxy, with the core already running.
// A stop by the service in that moment must still undo both.
TEST_F(ConnectionControllerTest, TheServiceStopsAConnectInItsLastStep) {
    system.obstacle = clock.sleep(3s);
    const Task<> connecting = controller->toggleConnection();
    // applied shows that the last step has begun; setting the stop earlier would test another
    // place.
    for (int steps = 0; system.applied == 0 && steps < 2000; ++steps)
        clock.advance(25ms);
    killSwitch.isOn = true;
    finish(connecting);
    EXPECT_TRUE(text().startsWith(QStringLiteral("Service paused by administrator.")));
    EXPECT_FALSE(service->state().isRunning);
    EXPECT_EQ(system.ourPort, std::nullopt);
}

// The automatic connect of a start gives way to whatever the user does, at each stage: while the
// list is fetched, before it has begun, while it waits for its turn, and when the core has already
// begun with it.
TEST_F(ConnectionControllerTest, ConnectsAtTheStartUnlessTheUserDoesSomething) {
    await(settings.setAutoConnect(true));
    await(settings.setLastUsedNode(QStringLiteral("Bergen")));
    fetchTime = 2s;
    const Task<> overtaken = startClient();
    clock.advance(1s);
    // The press comes in the middle of the 2 s fetch. It takes the selected Oslo, not Bergen,
    // which was used last and which the start was after.
    finish(controller->toggleConnection());
    finish(overtaken);
    EXPECT_EQ(text(), QStringLiteral("Connected Oslo (Rule)"));
    EXPECT_TRUE(outcomes().contains(QStringLiteral("failed: startup_auto_connect_superseded")));
    finish(controller->toggleConnection());

    // He has connected and disconnected before his account was found to be good.
    autoConnect.issueTicket();
    finish(controller->toggleConnection());
    finish(controller->toggleConnection());
    finish(autoConnect.runStartupAutoConnect());
    EXPECT_EQ(shown().status, disconnected);

    // Stored again, because the connections to Oslo above have overwritten it.
    await(settings.setLastUsedNode(QStringLiteral("Bergen")));
    finish(startClient());
    EXPECT_EQ(shown().status, connected);
    EXPECT_EQ(service->state().activeNode->name(), QStringLiteral("Bergen"));
    EXPECT_EQ(outcomes().last(), QStringLiteral("connected: startup_auto_connect"));

    // Another connect holds it up when he presses the button.
    fetchTime = {};
    finish(controller->toggleConnection());
    events.clear();
    core.delays["vlk_begin"] = 3s;
    // Tromso keeps the core busy for 3 s, so the start is still waiting for its turn when the
    // press comes after 1 s.
    service->connect(request("Tromso")).detach();
    const Task<> waiting = startClient();
    clock.advance(1s);
    finish(controller->toggleConnection());
    finish(waiting);
    EXPECT_TRUE(outcomes().contains(QStringLiteral("failed: startup_auto_connect_superseded")));
    core.delays.clear();

    // The core has begun with it when he presses the button.
    fetchTime = {};
    finish(controller->toggleConnection());
    core.delays["vlk_begin"] = 3s;
    const Task<> begun = startClient();
    clock.advance(1s);
    // Makes sure that the core is really at work. From here on the start can no longer be
    // overtaken, so its event says that it failed and not that it was superseded.
    ASSERT_TRUE(service->state().isConnecting);
    list.select(node());
    finish(controller->toggleConnection());
    finish(begun);
    EXPECT_TRUE(outcomes().contains(QStringLiteral("failed: startup_auto_connect_failed")));
    EXPECT_EQ(text(), QStringLiteral("Connected Oslo (Rule)"));
}

// The name is stored as the last one used and looked up again, by a start and by a press without a
// list. Blanks trimmed on one side alone would keep it from being found.
TEST_F(ConnectionControllerTest, FindsTheNodeUsedLastAlsoWithBlanksAroundItsName) {
    await(settings.setAutoConnect(true));
    fetched = {node(), node("%20Bergen%20")};
    finish(controller->connectNode(fetched.last()));
    finish(controller->toggleConnection());
    finish(startClient());
    ASSERT_EQ(shown().status, connected) << outcomes().last().toStdString();
    EXPECT_EQ(service->state().activeNode->name(), QStringLiteral(" Bergen "));
    finish(controller->toggleConnection());
    // With neither a list nor a selection the press has to fetch the nodes itself, and then picks
    // the one used last instead of the first.
    list.clear(); // a press before it is there
    finish(controller->toggleConnection());
    EXPECT_EQ(service->state().activeNode->name(), QStringLiteral(" Bergen "));
}

// A node is put in at the head, and the names move on by one: b.test was called B and is now C.
// The start must reach b.test, whether the stored name has moved along already or not.
TEST_F(ConnectionControllerTest, ConnectsAtTheStartToTheSameNodeWhileNamesMoveOn) {
    await(settings.setAutoConnect(true));
    for (const bool isNameStored : {true, false}) {
        await(settings.setLastUsedNode(QStringLiteral("B")));
        fetched = {node("A", "a.test"), node("B", "b.test"), node("C", "c.test")};
        list.replace(fetched);
        // The fetch ends at 2 s with the old names; at 3 s the names have changed while the start
        // is under way.
        fetchTime = 2s;
        const Task<> start = startClient();
        clock.advance(3s);
        fetched = {node("A", "new.test"), node("B", "a.test"), node("C", "b.test"), node("D", "c.test")};
        list.replace(fetched);
        if (isNameStored)
            await(settings.setLastUsedNode(QStringLiteral("C")));
        finish(start);
        ASSERT_TRUE(service->state().activeNode);
        EXPECT_EQ(service->state().activeNode->server(), QStringLiteral("b.test"));
        finish(controller->toggleConnection());
    }
}

// The press hands over a node that is replaced while the rules are awaited. What is dialled has to
// be looked up after that wait, or the old address would be used.
TEST_F(ConnectionControllerTest, ConnectsByTheNodeAsTheListHasItByThen) {
    rulesTime = 5s;
    const Task<> pressed = controller->connectNode(node("Bergen", "old.test"));
    clock.advance(1s);
    list.replace({node("Bergen", "new.test")});
    finish(pressed);
    EXPECT_EQ(service->state().activeNode->server(), QStringLiteral("new.test"));
}

// The computer is up before its network. The start has to outlast three minutes offline in each
// mode and connect within 20 s once names can be looked up.
TEST_F(ConnectionControllerTest, ConnectsAtTheStartWhenTheNetworkComesAtLast) {
    await(settings.setAutoConnect(true));
    await(settings.setLastUsedNode(QStringLiteral("Bergen")));
    fetched = {node("Bergen", "bergen.test")};
    for (const TunnelMode mode : {TunnelMode::tun, TunnelMode::systemProxy, TunnelMode::proxyOnly}) {
        use(mode);
        isOnline = false;
        // In this mode the rules fail too, so that the start meets an obstacle of another kind.
        if (mode == TunnelMode::proxyOnly)
            rulesFailure = std::make_exception_ptr(StateError(QStringLiteral("nobody can be asked")));
        hosts.addresses.clear();
        nodes.chainFailure =
            std::make_exception_ptr(StateError(QStringLiteral("the exit cannot be looked up")));
        startClient().detach();
        clock.advance(3min);
        isOnline = true;
        // The network is reported three seconds before names resolve, so a first attempt made at
        // once fails and has to be repeated.
        clock.advance(3s); // until names can be looked up
        nodes.chainFailure = rulesFailure = nullptr;
        hosts.addresses[QStringLiteral("bergen.test")] = {QStringLiteral("198.51.100.7")};
        clock.advance(20s);
        EXPECT_EQ(shown().status, connected) << text().toStdString();
        EXPECT_EQ(service->state().isTunActive, mode == TunnelMode::tun);
        finish(controller->toggleConnection());
    }

    // The same wait, but the setting is switched off during it. The start must look at the setting
    // again when the network comes, not at the value it began with.
    isOnline = false;
    hosts.addresses.clear();
    use(TunnelMode::tun);
    startClient().detach();
    clock.advance(10s);
    await(settings.setAutoConnect(false));
    isOnline = true;
    hosts.addresses[QStringLiteral("bergen.test")] = {QStringLiteral("198.51.100.7")};
    clock.advance(20s);
    EXPECT_EQ(shown().status, disconnected) << "he has switched it off meanwhile";
}

// A press would show the notice anyway. A start has no press behind it, so this checks that the
// rules the core cannot read, here for their negative lookbehind, are told then too.
TEST_F(ConnectionControllerTest, TellsOfRulesWithoutEffectAtTheStartToo) {
    rules.pack = RoutingRulesPack{.version = QStringLiteral("1"),
                                  .proxyDomains = {QStringLiteral("regexp:(?<!www)\\.example\\.test$")}};
    await(settings.setAutoConnect(true));
    await(settings.setLastUsedNode(QStringLiteral("Bergen")));
    finish(startClient());
    clock.advance(1s);
    EXPECT_EQ(shown().status, connected);
    ASSERT_EQ(view.notices.size(), 1);
    EXPECT_TRUE(view.notices[0].startsWith(QStringLiteral("The core cannot read these rules")));
}

// Observers hear of a change when something visible differs, not whenever a list is set.
TEST(NodeList, TellsOfWhateverUsersSeeOfANode) {
    const auto withPrice = [](int price) {
        return ServerNode({.name = QStringLiteral("Oslo"),
                           .server = QStringLiteral("oslo.test"),
                           .port = 443,
                           .type = QStringLiteral("trojan"),
                           .credential = QStringLiteral("secret"),
                           .settings = {{"rate", price}}});
    };
    NodeList list;
    int changes = 0;
    const Subscription watch = list.observe([&](const ShownNodes&) { ++changes; });
    list.replace({withPrice(1)});
    list.replace({withPrice(1)});
    // The second list equals the first and is not announced.
    EXPECT_EQ(changes, 1);
    list.replace({withPrice(3)});
    // Only the price in the settings differs, and that is enough.
    EXPECT_EQ(changes, 2);
    EXPECT_EQ(list.shown().nodes->first().settings(), Json({{"rate", 3}}));
    const ServerNode dialled = withPrice(3);
    list.select(list.shown().nodes->first());
    // The latency is reported for a node rebuilt from the fields that were dialled, and still has
    // to find its entry. Selecting and measuring make one change each, so the count goes from 2 to
    // 4.
    list.setLatency(list.shown().selected->withFields(dialled.fields()), 80);
    EXPECT_EQ(changes, 4);
    EXPECT_EQ(list.shown().selected->probeResults().latencyMs, 80);
}

// Behind one CDN, only their paths differ.
TEST(NodeList, KeepsToANodeAmongNeighboursAtOneAddress) {
    const auto node = [](const char* name, const char* path, const char* server = "cdn.test") {
        return ServerNode({.name = QString::fromLatin1(name),
                           .server = QString::fromLatin1(server),
                           .port = 443,
                           .type = QStringLiteral("trojan"),
                           .credential = QStringLiteral("secret"),
                           .network = QStringLiteral("ws"),
                           .settings = {{"path", path}}});
    };
    // Address, port and credential are the same for all neighbours, so a node can be told by its
    // name and its path alone, and each of the two may change.
    const ServerNode chosen = node("JP 02", "/b");
    const QList<ServerNode> first{node("JP 01", "/a"), chosen};
    const ServerNode moved = node("JP 02", "/b", "other.test");
    // Each story is a run of lists and the node that the chosen one, JP 02 with /b, has become. In
    // the first the names have moved on by one, so /b is found under JP 03. In the fourth nothing
    // has /b and the name JP 02 now leads to /a, which was the neighbour's: the choice stays as it
    // was, although the list no longer has it.
    const std::pair<QList<QList<ServerNode>>, ServerNode> stories[] = {
        {{{node("JP 01", "/new"), node("JP 02", "/a"), node("JP 03", "/b")}}, node("JP 03", "/b")},
        {{{node("JP 01", "/a"), moved}, {node("JP 00", "/0"), node("JP 01", "/a"), moved}}, moved},
        {{{node("JP 01", "/a")}, {node("JP 01", "/a"), moved}}, moved}, // away for a while
        {{{node("JP 01", "/b2"), node("JP 02", "/a")}}, chosen},        // its name has gone to the neighbour
        // For a while it leads where its neighbour does.
        {{{node("JP 01", "/a"), node("JP 02", "/a")}}, node("JP 02", "/a")},
        {{{node("JP 01", "/a"), node("JP 02", "/a")}, {node("JP 01", "/a"), node("JP 02", "/c")}},
         node("JP 02", "/c")},
    };
    for (const auto& [lists, expected] : stories) {
        NodeList list;
        list.replace(first);
        list.select(chosen);
        for (const QList<ServerNode>& nodes : lists)
            list.replace(nodes);
        // Both ways of asking must agree: the selection that was carried along, and a lookup that
        // begins with the old node.
        for (const ServerNode& found : {*list.shown().selected, list.newestOf(chosen)}) {
            EXPECT_EQ(found.name(), expected.name());
            EXPECT_EQ(found, expected);
        }
    }

    // One that was not selected, as a TUN dials it.
    NodeList list;
    list.replace(first);
    list.select(first[0]);
    ServerNodeFields dialled = chosen.fields();
    // An extra setting, as dialling may add one, must not keep the node from being recognised.
    dialled.settings["host"] = "cdn.test";
    list.replace({node("JP 00", "/0"), first[0], chosen});
    EXPECT_EQ(list.newestOf(chosen.withFields(dialled)), chosen);
    list.replace(first);
    list.replace({first[0], moved});
    // The address has changed while name and path stay, so the node is found at other.test.
    EXPECT_EQ(list.newestOf(chosen), moved);

    // Two of one name.
    list.replace({node("JP", "/a"), node("JP", "/b")});
    list.select(node("JP", "/b"));
    // Both are called JP. /a is still there and is the other one, so the selected /b must have
    // become /c.
    list.replace({node("JP", "/a"), node("JP", "/c")});
    EXPECT_EQ(list.shown().selected, node("JP", "/c"));
    // Now both paths are new and nothing but the position is left: the second stays the second,
    // /e.
    list.replace({node("JP", "/d"), node("JP", "/e")});
    EXPECT_EQ(list.shown().selected, node("JP", "/e"));
}

// Where the settings carry cored_id, it outweighs the name and the credential. First both
// credentials change, then the two names are exchanged: the node with ID 1 is now JP 02, and the
// selected one with ID 2 is JP 01.
TEST(NodeList, KnowsANodeByItsPanelWhateverElseChanges) {
    const auto node = [](const char* name, const char* credential, int id) {
        return ServerNode({.name = QString::fromLatin1(name),
                           .server = QStringLiteral("cdn.test"),
                           .port = 443,
                           .type = QStringLiteral("trojan"),
                           .credential = QString::fromLatin1(credential),
                           .settings = {{"cored_id", id}}});
    };
    const ServerNode old = node("JP 01", "old", 1);
    NodeList list;
    list.replace({old, node("JP 02", "old", 2)});
    list.select(list.shown().nodes->last());
    list.replace({node("JP 01", "new", 1), node("JP 02", "new", 2)});
    list.replace({node("JP 02", "new", 1), node("JP 01", "new", 2)});
    EXPECT_EQ(list.newestOf(old).name(), u"JP 02");
    EXPECT_EQ(list.shown().selected->name(), u"JP 01");
}

} // namespace
} // namespace vossik

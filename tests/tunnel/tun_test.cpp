/*
 * Runs the service in TUN mode and checks which addresses are led past the tunnel, how the list
 * changes, and what happens when the tunnel does not start, fails or takes too much memory. The
 * tests connect through `TunTest`, script faults with `control`, move the virtual clock and then
 * read the list back from the core's own status. Delays on `vlk_update_bypass_ips` let a session
 * or a probe end while an update is under way. Two plain tests at the end need no bench: they
 * check the address filter and the recognition of a log line directly.
 */
#include "tests/tunnel/tunnel_bench.h"
#include "tunnel/fake_ip_guard.h"
#include "tunnel/tun_bypass.h"

namespace vossik {
namespace {

using namespace std::chrono_literals;

class TunTest : public TunnelBench {
protected:
    TunTest() { use(TunnelMode::tun); }
    ConnectRequest to(const char* server, const char* name = "Oslo") {
        ConnectRequest wanted = request(name);
        wanted.node = node(name, server);
        return wanted;
    }
    bool connectTo(const char* server, const char* name = "Oslo") {
        return finish(service->connect(to(server, name))).targetActivated;
    }
    QStringList bypass() {
        // Asks the core and not the service, so a list that was refused or is still on its way
        // does not show up here.
        QStringList addresses;
        const std::optional<Json> status = core.queryRuntimeStatus();
        for (const Json& address : status->at("tun_data_plane").at("bypass"))
            addresses += textForm(address);
        return addresses;
    }
};

TEST_F(TunTest, LeadsNodeAndServicePastTheTunnel) {
    // The IPv6 address comes first, yet the node is reached at the IPv4 one: the choice does not
    // simply take the first answer.
    hosts.addresses[QStringLiteral("oslo.example")] = {QStringLiteral("2001:db8::1"),
                                                       QStringLiteral("198.51.100.7")};
    ASSERT_TRUE(connectTo("oslo.example")) << lastError().toStdString();
    EXPECT_TRUE(service->state().isTunActive);
    EXPECT_EQ(service->state().activeNode->server(), QStringLiteral("198.51.100.7"));
    // In TUN mode the system's proxy must stay untouched.
    EXPECT_EQ(system.applied, 0);
    EXPECT_TRUE(bypass().contains(QStringLiteral("198.51.100.7")) &&
                bypass().contains(QStringLiteral("203.0.113.1")));

    // What a first full look finds is the same.
    const int updates = calls("vlk_update_bypass_ips");
    // The look takes place within 3 s of the connect. The count taken before proves that it
    // compared the lists without calling the core.
    clock.advance(3s);
    EXPECT_EQ(count("(initial_full_control_plane): no bypass changes"), 1);
    EXPECT_EQ(calls("vlk_update_bypass_ips"), updates);

    EXPECT_TRUE(finish(service->disconnect()));
    EXPECT_FALSE(service->state().isTunActive);
    EXPECT_TRUE(bypass().isEmpty());
}

TEST_F(TunTest, FindsANodeThatHasMoved) {
    const QString name = QStringLiteral("oslo.example");
    // Stops the core behind the service's back; the 40 s leave room for the recovery, which
    // resolves the name again.
    const auto loseAndWait = [this] {
        await(core.stop());
        clock.advance(40s);
    };
    hosts.addresses[name] = {QStringLiteral("198.51.100.7")};
    ASSERT_TRUE(connectTo("oslo.example"));
    hosts.addresses[name] = {QStringLiteral("198.51.100.8")};
    loseAndWait();
    EXPECT_EQ(service->state().effectiveNode->server(), QStringLiteral("198.51.100.8"));
    // Without an answer from DNS the recovery has to keep the address that worked last, here
    // 198.51.100.8.
    hosts.addresses.remove(name);
    loseAndWait();
    EXPECT_EQ(service->state().effectiveNode->server(), QStringLiteral("198.51.100.8"));
    EXPECT_TRUE(service->state().isTunActive);
}

TEST_F(TunTest, RefusesNodesWithoutAnAddress) {
    EXPECT_FALSE(connectTo("lost.example"));
    EXPECT_EQ(lastError(),
              QStringLiteral("Cannot start TUN: failed to resolve node \"Oslo\" to an IP address. Try "
                             "another node or check DNS."));
    // An address that needs no lookup is refused too, with a message of its own, because it is
    // IPv6.
    EXPECT_FALSE(connectTo("[2001:db8::1]"));
    EXPECT_TRUE(lastError().startsWith(QStringLiteral("Cannot start Windows TUN: ")))
        << lastError().toStdString();
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnected);
}

TEST_F(TunTest, TakesTheSystemsProxyWhereNoTunnelStarts) {
    // The probe gives two errors, which the log joins with a semicolon. The connect succeeds all
    // the same, through the system's proxy.
    control(
        {{"calls",
          {{"vlk_tun_probe", {{"result", {{"can_start", false}, {"errors", {"no driver", "no right"}}}}}}}}});
    EXPECT_TRUE(connectTo("198.51.100.7"));
    EXPECT_TRUE(service->state().standsInForTun);
    EXPECT_EQ(service->state().activeTunnelMode, TunnelMode::systemProxy);
    EXPECT_EQ(system.ourPort, httpPort);
    EXPECT_TRUE(hasLine("TUN pre-flight failed: no driver; no right"));
    EXPECT_TRUE(hasLine("Native desktop TUN start failed: -1"));
}

TEST_F(TunTest, AsksLessAndLessOftenWhetherTheTunnelStands) {
    // Six answers of 0 mean "not yet", and the seventh is the start. The pauses double from 20 ms
    // and stop growing at 200: 20 + 40 + 80 + 160 + 200 + 200 = 700 ms.
    control({{"calls", {{"vlk_tun_native_start_status", {{"results", {0, 0, 0, 0, 0, 0, 1}}}}}}});
    // Initialized beforehand, so that calls made by the setup are in `forgotten` and the connect
    // accounts for exactly one more.
    ASSERT_TRUE(await(service->ensureInitialized()));
    const int forgotten = calls("vlk_tun_native_start_forget");
    ASSERT_TRUE(connectTo("198.51.100.7"));
    EXPECT_TRUE(hasLine("succeeded after 700ms")) << "20, 40, 80, 160, 200 and 200";
    EXPECT_EQ(calls("vlk_tun_native_start_forget"), forgotten + 1);
}

TEST_F(TunTest, KeepsTheListThatTheCoreHasConfirmed) {
    ASSERT_TRUE(connectTo("198.51.100.7"));
    // Lets the first full look pass, so that `before` is a settled list.
    clock.advance(3s);
    const QStringList before = bypass();
    // A name that does not resolve any more keeps its route; a new address is added.
    hosts.addresses.clear();
    hosts.changes.emit(QStringLiteral("ApiDomainManager"));
    // A change of hosts is acted on after 30 s, hence one second more.
    clock.advance(31s);
    EXPECT_EQ(bypass(), before);
    EXPECT_TRUE(hasLine("control-plane DNS was incomplete; retaining the last applied control-plane routes"));

    hosts.addresses[QStringLiteral("api.example")] = {QStringLiteral("203.0.113.2"),
                                                      QStringLiteral("10.0.0.1")};
    // Any later update is answered with 7, which the service takes as a refusal.
    control({{"calls", {{"vlk_update_bypass_ips", {{"result", 7}}}}}});
    hosts.changes.emit(QStringLiteral("ApiDomainManager"));
    int refused = calls("vlk_update_bypass_ips");
    // The first 30 s are the delay after the change, the others the pauses between retries. They
    // double from 30 s, and after 240 the next would be 480, which is cut to 300.
    for (const auto wait : {30s, 30s, 60s, 120s, 240s, 300s, 300s}) {
        // Stopping a second short shows that no retry comes early; the last second then brings
        // exactly one.
        clock.advance(wait - 1s);
        EXPECT_EQ(calls("vlk_update_bypass_ips"), refused);
        clock.advance(1s);
        EXPECT_EQ(calls("vlk_update_bypass_ips"), ++refused) << wait.count();
    }
    EXPECT_EQ(bypass(), before);
    // One report for each of the seven refusals.
    EXPECT_EQ(reports.count("tun_bypass_rollback_unconfirmed"), 7);

    control(Json::object());
    // The empty script lets the core accept again, and the next retry is due after another 300 s.
    clock.advance(300s);
    EXPECT_TRUE(bypass().contains(QStringLiteral("203.0.113.2")));
    EXPECT_FALSE(bypass().contains(QStringLiteral("203.0.113.1"))) << "the service has left it";
}

TEST_F(TunTest, DropsAReconcileThatOutlivesItsSession) {
    ASSERT_TRUE(connectTo("198.51.100.7"));
    hosts.addresses[QStringLiteral("api.example")] = {QStringLiteral("203.0.113.9")};
    // Set after the connect, so only the update from the first full look is slow.
    core.delays["vlk_update_bypass_ips"] = 10s;
    clock.advance(3s);
    // The update began within the 3 s and is still sleeping, so its result belongs to an epoch
    // that is over.
    epoch.bump();
    clock.advance(60s);
    EXPECT_TRUE(hasLine("stale result at live update; ignoring without reconnect"));
}

TEST_F(TunTest, OpensTheTunnelForLatencyTests) {
    ASSERT_TRUE(connectTo("198.51.100.7"));
    const QString address = QStringLiteral("198.51.100.50");
    // The address stays on the list as long as one of the returned handles lives, so two for the
    // same address must be counted and not merely noted.
    auto first = await(service->openForLatencyBatch({address}));
    auto second = await(service->openForLatencyBatch({address}));
    EXPECT_TRUE(bypass().contains(address));
    first.reset();
    // Releasing a handle only sets the closing going; it has run once everything pending is
    // settled.
    settle();
    EXPECT_TRUE(bypass().contains(address)) << "the second test still runs";
    second.reset();
    settle();
    EXPECT_FALSE(bypass().contains(address));
}

TEST_F(TunTest, LeadsALatencyTestPastATunnelThatBeginsLater) {
    const QString address = QStringLiteral("198.51.100.50");
    // Opened while there is no tunnel, so the address has to be remembered and put on the list of
    // each tunnel that starts while the handle is held.
    auto opening = finish(service->openForLatencyBatch({address}));
    for (const char* name : {"Oslo", "Bergen"}) {
        ASSERT_TRUE(connectTo("198.51.100.7", name));
        clock.advance(3s);
        EXPECT_TRUE(bypass().contains(address));
        EXPECT_TRUE(finish(service->disconnect()));
    }
    opening.reset();
    // The handle is gone before this connect, so the new list must come without the address.
    ASSERT_TRUE(connectTo("198.51.100.7"));
    clock.advance(3s);
    EXPECT_FALSE(bypass().contains(address));
}

// As a node's entries are, the last of which may differ in its port alone.
TEST_F(TunTest, OpensTheTunnelForOneProbeAfterTheOther) {
    ASSERT_TRUE(connectTo("198.51.100.7"));
    // Each `opening` is released at the end of its round, so its closing takes a second of virtual
    // time and overlaps the next opening. The third entry equals the second: the late closing of
    // one must not remove what the other has just opened.
    core.delays["vlk_update_bypass_ips"] = 1s;
    for (const char* entry : {"198.51.100.50", "198.51.100.51", "198.51.100.51"}) {
        const QString address = QString::fromLatin1(entry);
        const auto opening = finish(service->openForLatencyBatch({address}));
        EXPECT_TRUE(bypass().contains(address)) << entry;
        // Longer than one update, so the closing left from the round before has ended.
        clock.advance(2s);
        EXPECT_TRUE(bypass().contains(address)) << entry << " closes while it is probed";
    }
    control({{"calls", {{"vlk_update_bypass_ips", {{"result", 7}}}}}});
    // The core refuses updates now, so the new public address does not get past the tunnel, nor
    // does the IPv6 one. The private one counts as past it without the core's consent.
    for (const auto& [entry, isPast] :
         {std::pair{"198.51.100.52", false}, {"2001:db8::1", false}, {"192.168.1.2", true}}) {
        const QString address = QString::fromLatin1(entry);
        const auto opening = finish(service->openForLatencyBatch({address}));
        EXPECT_EQ(service->isPastTunnel(address), isPast) << entry;
    }
}

TEST_F(TunTest, ProtectsTheComputersMemory) {
    ASSERT_TRUE(connectTo("198.51.100.7"));
    // 7 times 512 MiB, above the limit of 3072 MB. The `LL` is needed, as the result does not fit
    // into 32 signed bits.
    memory = 7LL << 29; // 3.5 GiB
    clock.advance(15s);
    // A sample below the limit starts the count anew, so the first high one is forgotten.
    memory = 2LL << 30;
    clock.advance(15s);
    EXPECT_TRUE(service->state().isRunning) << "one sample is not enough";
    // Exactly 3072 MB, which already counts as too much. 30 s hold two samples, and two in a row
    // end the connection.
    memory = 3LL << 30;
    clock.advance(30s);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnected);
    EXPECT_EQ(reports.count("tun_memory_hard_limit: TUN memory usage exceeded 3072.0MB"), 1);
    EXPECT_TRUE(lastError().startsWith(QStringLiteral("TUN memory usage exceeded 3072.0MB")));
}

TEST_F(TunTest, LooksAtOnceWhenTheCoreTellsAFault) {
    ASSERT_TRUE(connectTo("198.51.100.7"));
    clock.advance(1s);
    control({{"runtime_status", {{"tun_data_plane", {{"state", "failed"}, {"error", "adapter gone"}}}}}});
    // Told twice at once, yet only one report may follow. Half a second is all the service gets,
    // so it has to look because of the signal.
    tellTunFault();
    tellTunFault();
    clock.advance(500ms);
    EXPECT_EQ(reports.count("core_unexpected_stop: adapter gone"), 1);
    EXPECT_EQ(reports.details.at(0)["trigger"], "tun_data_plane_failed");
    // The fault is taken away before the recovery, which would otherwise meet it again.
    control(Json::object());
    clock.advance(10s);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::connected);
}

TEST_F(TunTest, GoesOverToAnotherNodeWhileTheTunnelStands) {
    ASSERT_TRUE(connectTo("198.51.100.7"));
    // An unchanged count of `vlk_begin` shows that the running core took over the new node.
    const int starts = calls("vlk_begin");
    ASSERT_TRUE(connectTo("198.51.100.8", "Bergen"));
    EXPECT_EQ(calls("vlk_begin"), starts);
    EXPECT_EQ(service->state().activeNode->name(), QStringLiteral("Bergen"));
    EXPECT_EQ(killSwitch.node, QStringLiteral("Bergen"));
    EXPECT_TRUE(bypass().contains(QStringLiteral("198.51.100.8")));

    // The core refuses the new way out and is started anew.
    control({{"calls", {{"vlk_swap_outbound", {{"result", 4}}}}}});
    ASSERT_TRUE(connectTo("198.51.100.9"));
    EXPECT_EQ(calls("vlk_begin"), starts + 1);
}

TEST(TunBypass, TakesPublicAddressesAlone) {
    QStringList lines;
    const TunBypass bypass(
        [] { return QStringList{QStringLiteral("198.18.0.1"), QStringLiteral("tls://9.9.9.9:853")}; },
        [] { return QStringList{QStringLiteral("8.8.8.8"), QStringLiteral("dns.example")}; },
        [&lines](const QString& line) { lines += line; });
    EXPECT_EQ(bypass.dnsBypassAddresses().size(), 11);
    EXPECT_EQ(bypass.dnsBypassAddresses().last(), QStringLiteral("9.9.9.9"));

    // An empty `line` means that nothing may be logged, whether the entry is kept or not.
    struct Case {
        const char* entry;
        bool isKept;
        const char* line;
    };
    for (const Case& c :
         {Case{"100.63.0.1", true, ""}, Case{" 172.32.0.1 ", true, ""},
          Case{"198.19.255.1", false, "Dropped fake-IP bypass entries from test: [198.19.255.1]"},
          Case{"10.1.2.3", false, "Dropped private-range bypass entries from test: "},
          Case{"192.168.1.0/24", false, "Dropped private-range"},
          Case{"100.64.0.0/10", false, "Dropped private-range"}, Case{"10.0.0.0/7", false, ""},
          Case{"1.2.3.4/33", false, "Dropped non-address bypass entries from test: "},
          Case{"1.2.3.4/x", false, "Dropped non-address"}, Case{"a/b/c", false, "Dropped non-address"},
          Case{"1.2", false, "Dropped non-address"}, Case{"[2001:db8::1]", false, ""}}) {
        lines.clear();
        const QStringList kept = bypass.filterForCore({QString::fromUtf8(c.entry)}, QStringLiteral("test"));
        EXPECT_EQ(kept.size(), c.isKept) << c.entry;
        EXPECT_EQ(lines.size(), *c.line ? 1 : 0) << c.entry;
        EXPECT_TRUE(lines.join(u' ').contains(QString::fromUtf8(c.line))) << c.entry;
    }
}

TEST(FakeIpGuard, KnowsTheTunnelsOwnAddresses) {
    // No address found becomes an empty string, so that each case is one comparison.
    const auto find = [](const char* line) {
        return FakeIpGuard::reservedAddressIn(QString::fromUtf8(line)).value_or(QString());
    };
    EXPECT_EQ(find("Answered fake DNS query name=a fake_ip=198.18.0.2 ttl=1"), QStringLiteral("198.18.0.2"));
    EXPECT_EQ(find("Answered fake DNS query fake_ip=198.18.0.3"), QString());
    EXPECT_EQ(find("Answered fake DNS query fake_ip=198.18.0.20"), QString());
    // The address alone is not enough without the words about an answered query.
    EXPECT_EQ(find("fake_ip=198.18.0.2"), QString());
}

} // namespace
} // namespace vossik

// How connections and nodes are named for the service and the core.
#include "proxy_config/link_parsers.h"
#include "tests/support/fake_clock.h"
#include "tests/support/seeded_random.h"
#include "tunnel/connection_sessions.h"
#include "tunnel/egress_identity.h"

#include <gtest/gtest.h>
#include <set>

namespace vossik {
namespace {

ServerNode nodeWith(Json settings, const char* name = "Oslo") {
    return ServerNode({.name = QString::fromUtf8(name),
                       .server = QStringLiteral("a.test"),
                       .port = 443,
                       .type = QStringLiteral("vmess"),
                       .credential = QStringLiteral("shared"),
                       .settings = std::move(settings)});
}

TEST(EgressIdentity, NamesANodeTheSameAfterARefresh) {
    const std::optional<EgressScope> scope =
        deriveEgressScope(QStringLiteral("account"), QStringLiteral("AIRPORT_1"), QStringLiteral(" device "));
    ASSERT_TRUE(scope);
    const auto id = [&scope](const ServerNode& node) { return stableNodeId(node, *scope); };
    EXPECT_EQ(id(nodeWith({{"cored_id", 42}})), id(nodeWith({{"cored_id", "42"}}, "Renamed")));
    EXPECT_NE(id(nodeWith({{"id", "shared"}})), id(nodeWith({{"id", "shared"}}, "Bergen")))
        << "all nodes of the account have this identifier";
    EXPECT_NE(scope->scopeId, deriveEgressScope(QStringLiteral("other"), QStringLiteral("AIRPORT_1"),
                                                QStringLiteral("device"))
                                  ->scopeId);
    EXPECT_EQ(deriveEgressScope(std::nullopt, QStringLiteral("AIRPORT_1"), QStringLiteral("device")),
              std::nullopt);
}

TEST(EgressIdentity, RefersToANodeByWhatFitsAReport) {
    EXPECT_EQ(nodeReference(nodeWith({{"cored_id", "ab-12"}})), QStringLiteral("cored_id:ab-12"));
    EXPECT_EQ(nodeReference(nodeWith({{"cored_id", "a/b"}, {"nodeId", 7}})), QStringLiteral("nodeId:7"));
    EXPECT_TRUE(nodeReference(nodeWith({{"id", "shared"}})).startsWith(QStringLiteral("sha256:")));
}

TEST(ConnectionSessions, EachEndsOnceAndCountsItsEvents) {
    FakeClock clock;
    SeededRandom random{1};
    std::vector<ClientEvent> events;
    ConnectionSessions sessions{{.clock = clock,
                                 .random = random,
                                 .send = [&events](ClientEvent event) { events.push_back(std::move(event)); },
                                 .recentFlows = [](auto) { return Json::array({{{"host", "a.test"}}}); },
                                 .sendFlows = [] {}}};
    const auto start = [&sessions] {
        return sessions.start(TunnelMode::tun, RouteMode::rule, nodeWith({{"cored_id", 1}}),
                              QStringLiteral("explicit_connect"));
    };
    const ConnectionSessionPtr first = start();
    const ConnectionSessionPtr failed = start();
    EXPECT_EQ(sessions.currentSessionId(), failed->id);
    EXPECT_TRUE(sessions.promote(first, {.reason = QStringLiteral("connected")}, {}));
    clock.setNow(clock.now() - std::chrono::hours(1));
    EXPECT_TRUE(sessions.failSession(failed, {.reason = QString(70, u'x'), .traceId = QStringLiteral("t")}));
    const std::size_t count = events.size();
    EXPECT_FALSE(sessions.failSession(failed, {}));
    EXPECT_FALSE(sessions.promote(failed, {}, {}));
    EXPECT_EQ(events.size(), count);
    EXPECT_EQ(sessions.currentSessionId(), first->id);
    EXPECT_EQ(sessions.nextEventSequence(), 2);

    QStringList keys;
    for (const auto& item : events.back().data.items())
        keys += QString::fromStdString(item.key());
    EXPECT_EQ(keys.join(u' '),
              QStringLiteral("source connection_session_id node_ref protocol route_mode tunnel_mode platform "
                             "started_at ended_at outcome error_trace_id duration_ms recent_flows"));
    EXPECT_EQ(events.back().data["duration_ms"], 0);
    EXPECT_EQ(events.back().data["outcome"].get<std::string>().size(), 64U);
    EXPECT_EQ(events.back().sequence, 1);

    const std::set<QString> open = {start()->id, start()->id, first->id};
    const std::size_t before = events.size();
    sessions.endAll(QStringLiteral("auth_logout"));
    std::set<QString> ended;
    for (std::size_t i = before; i < events.size(); ++i)
        ended.insert(textOf(member(events[i].data, "connection_session_id")).value_or(QString()));
    EXPECT_EQ(ended, open);
}

} // namespace
} // namespace vossik

/*
 * These tests give the core routing rules of which one cannot be read, and check what a connect
 * does about it. Rules that choose the proxy are left out and the user is told; rules that block
 * something stop the connection instead. The number of starts in the log shows the retries that a
 * single connect hides.
 */
#include "tests/tunnel/tunnel_bench.h"
#include "tunnel/readable_rules.h"

namespace vossik {
namespace {

class ReadableRulesTest : public TunnelBench {
protected:
    // The core of these tests refuses the look-behind in it.
    const QString unreadable = QStringLiteral("regexp:(?<!www)\\.example\\.test$");

    // With some that every core can read.
    QStringList domains(const QStringList& others) const {
        QStringList all = others;
        for (int i = 0; i < 20; ++i)
            all += QStringLiteral("regexp:^%1\\.example$").arg(i);
        return all;
    }
    qsizetype starts() const { return count("] start() -> "); }
};

TEST_F(ReadableRulesTest, LeaveOutWhatTheCoreCannotReadAndTellOfIt) {
    rules.pack = RoutingRulesPack{.version = QStringLiteral("1"), .proxyDomains = domains({unreadable})};
    const ConnectResult result = finish(service->connect(request()));
    ASSERT_TRUE(result.targetActivated) << lastError().toStdString();
    EXPECT_EQ(unreadableRulesIn(result.message.value_or(QString())), unreadable);
    EXPECT_EQ(reports.count("core_start_failed"), 0);
    EXPECT_EQ(system.applied, 1);
    finish(service->disconnect());
    // The rule is already known to be unreadable, so the second connect needs a single start and
    // has nothing to tell.
    const qsizetype before = starts();
    EXPECT_EQ(finish(service->connect(request())).message, std::nullopt) << "told once";
    EXPECT_EQ(starts(), before + 1);
    EXPECT_TRUE(finish(service->requestRoutingUpdate()));
}

TEST_F(ReadableRulesTest, AreNotToBlameForOtherFaults) {
    rules.pack = RoutingRulesPack{.version = QStringLiteral("1"), .proxyDomains = domains({})};
    ConnectRequest other = request();
    ServerNodeFields fields = other.node.fields();
    // Ports end at 65535. All rules are readable here, so the second start fails as well, and the
    // error names the port.
    fields.port = 70000;
    other.node = other.node.withFields(fields);
    EXPECT_FALSE(finish(service->connect(other)).targetActivated);
    EXPECT_EQ(starts(), 2);
    EXPECT_TRUE(lastError().contains(u"is no port")) << lastError().toStdString();
    EXPECT_EQ(reports.count("core_start_failed"), 1);
}

TEST_F(ReadableRulesTest, HoldUpTheConnectionWhenTheUserBlocksSomethingByThem) {
    rules.groups = {{QStringLiteral("mine"), RoutingRulesPack{.blockDomains = domains({unreadable})}}};
    // Tried twice, since a refusal, unlike the message about a left-out rule, must come each time.
    for (int attempt = 0; attempt < 2; ++attempt) {
        EXPECT_FALSE(connect());
        EXPECT_EQ(unreadableRuleIn(lastError()), unreadable);
    }
    EXPECT_EQ(system.applied, 0);
    rules.groups.clear();
    EXPECT_TRUE(connect());
}

} // namespace
} // namespace vossik

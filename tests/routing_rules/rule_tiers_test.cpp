/*
 * Checks the log lines about entries that stand in more than one of the block, direct and proxy
 * tiers, and the building of a JSON rule list under a shared limit on regular expressions. The
 * first test gathers the lines of both reports in one list and compares wording and order. The
 * second appends to one UserDomainRules, whose budget and dropped count carry over from call to
 * call, so its steps cannot change places.
 */
#include "routing_rules/rule_tiers.h"

#include <gtest/gtest.h>

using namespace vossik;

TEST(RuleTiers, OverlapsAreLoggedWithTheirWinner) {
    QStringList log;
    const LogLine logLine = [&log](const QString& line) { log += line; };
    const QStringList five{QStringLiteral("full:a"), QStringLiteral("full:b"), QStringLiteral("full:c"),
                           QStringLiteral("full:d"), QStringLiteral("full:e")};
    // "full:x" stands first but is in no other tier, so samples that begin with "full:a" come from
    // the overlap and not from the head of the list.
    const ParsedRuleSet block{QStringList(QStringLiteral("full:x")) + five, {QStringLiteral("geoip:cn")}};
    const ParsedRuleSet direct{five, {}};
    const ParsedRuleSet proxy{{QStringLiteral("geosite:cn"), QStringLiteral("full:e")},
                              {QStringLiteral("geoip:cn")}};

    // Empty tiers overlap with nothing, and identical lists without a cn entry give the second
    // report nothing to tell.
    reportTierOverlaps(block, {}, {}, logLine);
    reportCnDirectShadowing(direct, direct, logLine);
    EXPECT_EQ(log, QStringList());

    // The option replaces the named winner for block against proxy alone. That pair shares
    // "full:e" and "geoip:cn", with domains listed before addresses.
    reportTierOverlaps(block, direct, proxy, logLine, {.blockAgainstProxy = QStringLiteral("proxy")});
    reportCnDirectShadowing(block, proxy, logLine);
    const QStringList expected{
        QStringLiteral("[RoutingRulesParse] block ∩ direct = 5 entries (block wins by tier order). "
                       "Samples: \"full:a\", \"full:b\", \"full:c\""),
        QStringLiteral("[RoutingRulesParse] block ∩ proxy = 2 entries (proxy wins). "
                       "Samples: \"full:e\", \"geoip:cn\""),
        QStringLiteral("[RoutingRulesParse] direct ∩ proxy = 1 entries (direct wins by tier order). "
                       "Samples: \"full:e\""),
        QStringLiteral("[RoutingRulesParse] Tier 2B (Local CN-direct) shadows 2 airport proxy entries — "
                       "these will always go direct, never proxy: \"geosite:cn\", \"geoip:cn\""),
        QStringLiteral("[RoutingRulesParse] Tier 2B (Local CN-direct) shadows 1 airport block entries — "
                       "these will always go direct, never block: \"geoip:cn\"")};
    EXPECT_EQ(log, expected);
}

TEST(RuleTiers, RegularExpressionsOfAllSubscriptionsShareOneBudget) {
    Json ruleList = Json::array();
    // The budget of 2 is spent by expressions 1 and 2, so 3, 4 and 5 are dropped. Nothing else is
    // left of "p0" for this list, so it gets no object, while "full:b" still passes because only
    // expressions count.
    UserDomainRules rules(ruleList, 2);
    const auto regexp = [](int number) { return QStringLiteral("regexp:%1").arg(number); };
    rules.append(QStringLiteral("d0"), {{regexp(1), QStringLiteral("full:a"), regexp(2), regexp(3)}, {}});
    rules.append(QStringLiteral("p0"), {{regexp(4)}, {QStringLiteral("10.0.0.1")}});
    rules.append(QStringLiteral("x0"), {{regexp(5), QStringLiteral("full:b")}, {}});
    EXPECT_EQ(jsonText(ruleList),
              QStringLiteral(R"([{"tp":"f","do":["regexp:1","full:a","regexp:2"],"ot":"d0"},)"
                             R"({"tp":"f","do":["full:b"],"ot":"x0"}])"));
    EXPECT_EQ(rules.droppedCount(), 3);

    // As the service has these. Past the tunnel goes nothing that the user has not named.
    const ParsedRuleSet stars = RoutingRulesParse::parseRules(
        {QStringLiteral("*.my-ads.example"), QStringLiteral("*.a*b.example")}, {}, [](const QString&) {});
    // With the budget gone, both expressions are dropped for "d0": 3 + 2 = 5. They are not widened
    // there, since "domain:my-ads.example" would also cover the bare name.
    rules.append(QStringLiteral("d0"), stars);
    EXPECT_EQ(rules.droppedCount(), 5);
    // For "x0" the first star rule is widened to a domain rule, which needs no budget. The star
    // inside a label has no such form, so that rule is dropped and the count becomes 6.
    rules.append(QStringLiteral("x0"), stars);
    EXPECT_EQ(jsonText(ruleList.back()),
              QStringLiteral(R"({"tp":"f","do":["domain:my-ads.example"],"ot":"x0"})"));
    EXPECT_EQ(rules.droppedCount(), 6);
}

#include "routing_rules/local_rule_changes.h"

#include "tests/routing_rules/errors.h"

#include <gtest/gtest.h>

using namespace vossik;
using namespace std::chrono_literals;

namespace {

const SystemTime now = std::chrono::sys_seconds(1'700'000'000s) + 5us;

QStringList texts(std::initializer_list<const char*> list) {
    QStringList result;
    for (const char* text : list)
        result += QString::fromUtf8(text);
    return result;
}

RuleEntry entry(const char* host, RuleAction action) {
    return {QString::fromUtf8(host), action};
}

} // namespace

TEST(LocalRuleChanges, AnEntryReplacesItsLikeInEveryList) {
    RoutingRulesPack pack = RoutingRulesPack::emptyLocalFile(QStringLiteral("airport"), now - 1h);
    pack.directDomains = texts({"domain:example.test", "DOMAIN-SUFFIX,EXAMPLE.test", "full:example.test"});
    pack.blockDomains = texts({"domain:gone.test", "regexp:A", "regexp:a"});
    pack.proxyIps = texts({"10.0.0.0/8"});

    const RuleEntryMutation changes{.add = {entry("DOMAIN-SUFFIX,Example.test", RuleAction::proxy),
                                            entry("10.0.0.0/8", RuleAction::direct),
                                            entry("new.test", RuleAction::block)},
                                    .remove = texts({"gone.test", "regexp:A", "absent.test"}),
                                    .update = {entry("new.test", RuleAction::block)}};
    const RoutingRulesPack changed = applyLocalChanges(pack, changes, now).rules;

    RoutingRulesPack expected = pack;
    expected.version = QStringLiteral("local-1700000000000005");
    expected.fetchedAt = std::chrono::floor<std::chrono::microseconds>(now);
    expected.directDomains = texts({"full:example.test"});
    expected.directIps = texts({"10.0.0.0/8"});
    expected.blockDomains = texts({"regexp:a", "domain:new.test"});
    expected.proxyDomains = texts({"domain:Example.test"});
    expected.proxyIps = {};
    EXPECT_EQ(changed, expected);
    EXPECT_EQ(applyPendingChanges(pack, {changes, {}}, now), expected);
}

TEST(LocalRuleChanges, TheReportTellsWhatBecomesOfEachEntry) {
    const QList<RuleEntry> entries{
        entry("keyword:a b", RuleAction::proxy), entry("MATCH,PROXY", RuleAction::proxy),
        entry("not a rule", RuleAction::proxy),  entry("a.test", RuleAction::proxy),
        entry("+.a.test", RuleAction::proxy),    entry("1.2.3.4:443", RuleAction::block),
        entry("regexp:(", RuleAction::block),    entry("||ads.test^", RuleAction::block)};
    const MaterializeResult result = applyLocalChanges({}, {.add = entries}, now);

    EXPECT_EQ(result.rules.proxyDomains, texts({"keyword:a b", "domain:a.test", "domain:+.a.test"}));
    EXPECT_EQ(result.report.unsupportedHosts,
              QSet<QString>({QStringLiteral("not a rule"), QStringLiteral("1.2.3.4:443"),
                             QStringLiteral("regexp:("), QStringLiteral("||ads.test^")}))
        << "nor what the core cannot read";
    EXPECT_EQ(result.report.skippedDirectives, QSet<QString>{QStringLiteral("MATCH,PROXY")});
    const LocalOnlyReason space{LocalOnlyCause::spaceInKeyword, {}};
    EXPECT_EQ(result.report.localOnlyHosts.all(),
              (QList<LocalOnlyRule>{{QStringLiteral("keyword:a b"), space}}));
    EXPECT_EQ(result.report.survivingEntries(entries), (QList{entries[0], entries[3], entries[4]}));
    EXPECT_EQ(result.report.syncableEntries(entries), QList{entries[3]});

    LocalChangeReport refused;
    refused.serverRejectedHosts.add(QStringLiteral("a.test"), space);
    EXPECT_EQ(refused.survivingEntries({entries[3]}), QList<RuleEntry>());
    EXPECT_EQ(removableHosts(texts({"a.test", "keyword:a b", "#"})), texts({"a.test"}));
}

TEST(RuleEntry, IsReadLooselyFromJsonButForItsAction) {
    const RuleEntry read = RuleEntry::fromJson({{"host", "  Keyword:Ads  "}, {"action", "REJECT"}});
    EXPECT_EQ(read, entry("Keyword:Ads", RuleAction::block));
    EXPECT_EQ(read.normalizedHost(), QStringLiteral("keyword:ads"));
    EXPECT_EQ(jsonText(read.toJson()), QStringLiteral(R"({"host":"Keyword:Ads","action":"block"})"));
    EXPECT_EQ(errorOf([] { RuleEntry::fromJson({{"action", "allow"}}); }),
              "Unknown rule entry action: allow");
    EXPECT_EQ(errorOf([] { RuleEntry::fromJson(Json::object()); }), "Unknown rule entry action: null");
}

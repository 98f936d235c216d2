#include "routing_rules/rule_file_parse.h"

#include "tests/routing_rules/errors.h"

#include <gtest/gtest.h>

using namespace vossik;

TEST(RuleFileParse, SortsTheLinesOfAFile) {
    const QString longLine = QString(161, u'x');
    const RuleFileParseResult result =
        parseRuleFileText(QStringLiteral("payload:\r\n"
                                         "  - 'DOMAIN-SUFFIX,example.test'\r\n"
                                         "  - '+.example.test' # ads\r\n"
                                         "- \"IP-CIDR,10.0.0.0/8,DIRECT,no-resolve\"\n"
                                         "# comment\n"
                                         "EXAMPLE.test\n"
                                         "example.test,\n"
                                         "DOMAIN-SUFFIX,example.test,REJECT\n"
                                         "*.example.test\n"
                                         "DOMAIN-SUFFIX,.example.test,block\n"
                                         "DOMAIN,ads.test,REJECT # ads, trackers\n"
                                         "DOMAIN-SUFFIX,example.test # once more\n"
                                         "keyword:a b\n"
                                         "'regexp:it''s'\n"
                                         "MATCH,DIRECT\n") +
                              longLine,
                          RuleAction::proxy);

    RuleFileParseResult expected;
    const auto entry = [](const char* host, RuleAction action) {
        return RuleEntry{QString::fromUtf8(host), action};
    };
    expected.entries = {
        entry("domain:example.test", RuleAction::proxy),  entry("domain:+.example.test", RuleAction::proxy),
        entry("10.0.0.0/8", RuleAction::direct),          entry("domain:*.example.test", RuleAction::proxy),
        entry("domain:.example.test", RuleAction::block), entry("full:ads.test", RuleAction::block),
        entry("keyword:a b", RuleAction::proxy),          entry("regexp:it's", RuleAction::proxy)};
    expected.uploadableEntries = {expected.entries[0], expected.entries[2], expected.entries[5],
                                  expected.entries[7]};
    expected.rejectedLines = {QStringLiteral("example.test,"), longLine.first(157) + QStringLiteral("...")};
    expected.serverRejectedLines = {QStringLiteral("keyword:a b（关键词不能包含 空格）")};
    expected.skippedLines = 3;
    expected.skippedDirectiveSamples = {QStringLiteral("MATCH,DIRECT")};
    expected.duplicateLines = 2;
    expected.conflictingLines = {QStringLiteral("DOMAIN-SUFFIX,example.test,REJECT")};
    expected.serverFoldedCount = 3;
    expected.serverFoldedConflicts = {QStringLiteral(
        "DOMAIN-SUFFIX,.example.test,block（云端会与 \"domain:example.test\" 合并为同一条，动作以"
        "先出现的 PROXY 为准）")};
    EXPECT_EQ(result, expected);
}

TEST(RuleFileParse, FilesBeyondTheLimitsAreRefusedAsAWhole) {
    QString content;
    for (int i = 0; i <= 200'000; ++i)
        content += QStringLiteral("full:%1\n").arg(i);
    EXPECT_EQ(errorOf([&] { parseRuleFileText(content, RuleAction::proxy); }),
              "Rule file exceeds the 200,000 entry limit");
    EXPECT_EQ(errorOf([] { parseRuleFileText(QString(5'242'881, u'#'), RuleAction::proxy); }),
              "Rule file exceeds the 5 MiB local limit");
}

TEST(RuleFileParse, BytesAreStrictUtf8) {
    EXPECT_EQ(parseRuleFileBytes("\uFEFF例.test", RuleAction::block),
              parseRuleFileText(u"例.test", RuleAction::block));
    EXPECT_EQ(errorOf([&] { parseRuleFileBytes("a.test\xff", RuleAction::block); }),
              "Rule file is not valid UTF-8");
}

#include "routing_rules/rule_file_parse.h"

#include "base/error.h"

#include <gtest/gtest.h>

using namespace vossik;

namespace {

RuleFileParseResult parse(const char* content) {
    return RuleFileParse::run(QString::fromUtf8(content), RuleAction::proxy);
}

std::string errorOf(const std::function<void()>& function) {
    try {
        function();
    } catch (const FormatError& error) {
        return error.message().toStdString();
    }
    return "no error";
}

} // namespace

TEST(RuleFileParse, SortsTheLinesOfAFile) {
    const QString longLine = QString(161, u'x');
    const RuleFileParseResult result =
        RuleFileParse::run(QStringLiteral("payload:\r\n"
                                          "  - 'DOMAIN-SUFFIX,example.test'\r\n"
                                          "  - '+.example.test'\r\n"
                                          "- \"IP-CIDR,10.0.0.0/8,DIRECT,no-resolve\"\n"
                                          "# comment\n"
                                          "EXAMPLE.test\n"
                                          "example.test,\n"
                                          "DOMAIN-SUFFIX,example.test,REJECT\n"
                                          "*.example.test\n"
                                          "DOMAIN-SUFFIX,.example.test,block\n"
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
        entry("domain:.example.test", RuleAction::block), entry("keyword:a b", RuleAction::proxy),
        entry("regexp:it's", RuleAction::proxy)};
    expected.uploadableEntries = {expected.entries[0], expected.entries[2], expected.entries[6]};
    expected.rejectedLines = {QStringLiteral("example.test,"), longLine.first(157) + QStringLiteral("...")};
    expected.serverRejectedLines = {QStringLiteral("keyword:a b（关键词不能包含 空格）")};
    expected.localOnlyCount = 1;
    expected.localOnlySamples = expected.serverRejectedLines;
    expected.skippedLines = 3;
    expected.skippedDirectiveSamples = {QStringLiteral("MATCH,DIRECT")};
    expected.duplicateLines = 1;
    expected.conflictingLines = {QStringLiteral("DOMAIN-SUFFIX,example.test,REJECT")};
    expected.serverFoldedCount = 3;
    expected.serverFoldedConflicts = {QStringLiteral(
        "DOMAIN-SUFFIX,.example.test,block（云端会与 \"domain:example.test\" 合并为同一条，动作以"
        "先出现的 PROXY 为准）")};
    EXPECT_EQ(jsonText(result.toMap()), jsonText(expected.toMap()));
    EXPECT_EQ(RuleFileParseResult::fromMap(result.toMap()), expected);
}

TEST(RuleFileParse, FilesBeyondTheLimitsAreRefusedAsAWhole) {
    QString content;
    for (int i = 0; i < 200'000; ++i)
        content += QStringLiteral("d%1.test\n").arg(i);
    EXPECT_EQ(RuleFileParse::run(content, RuleAction::proxy).entries.size(), 200'000);
    content += QStringLiteral("d1.test\none-more.test");
    EXPECT_EQ(errorOf([&] { RuleFileParse::run(content, RuleAction::proxy); }),
              "Rule file exceeds the 200,000 entry limit");
    EXPECT_EQ(errorOf([] { RuleFileParse::run(QString(5'242'881, u'#'), RuleAction::proxy); }),
              "Rule file exceeds the 5 MiB local limit");
}

TEST(RuleFileParse, WorkersTakeTextOrStrictUtf8) {
    const auto bytes = [](std::string_view text) {
        return Json{{"bytes", Json::binary({text.begin(), text.end()})}, {"default_action", 1}};
    };
    const Json answer = parse("例.test").toMap();
    EXPECT_EQ(parseRuleFileText({{"default_action", 1}, {"content", "例.test"}}), answer);
    EXPECT_EQ(parseRuleFileBytes(bytes("\uFEFF例.test")), answer);
    EXPECT_EQ(errorOf([&] { parseRuleFileBytes(bytes("a.test\xff")); }), "Rule file is not valid UTF-8");
    EXPECT_EQ(errorOf([] { parseRuleFileText({{"default_action", 3}, {"content", ""}}); }),
              "Unknown rule entry action");
    EXPECT_EQ(errorOf([] { parseRuleFileText({{"default_action", 1}}); }),
              "Invalid rule file worker payload");

    Json damaged = answer;
    damaged["entries"] = Json::array({1});
    EXPECT_EQ(errorOf([&] { RuleFileParseResult::fromMap(damaged); }), "Invalid rule file worker map");
    damaged["entries"] = 1;
    EXPECT_EQ(errorOf([&] { RuleFileParseResult::fromMap(damaged); }), "Invalid rule file worker entries");
}

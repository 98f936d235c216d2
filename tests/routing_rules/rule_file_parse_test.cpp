#include "routing_rules/rule_file_parse.h"

#include "tests/routing_rules/errors.h"

#include <QStringEncoder>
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
                                         "1.2.3.4:443\n"
                                         "DOMAIN-SUFFIX,example.test,REJECT\n"
                                         "*.example.test\n"
                                         "DOMAIN-SUFFIX,.example.test,block\n"
                                         "DOMAIN,ads.test,REJECT # ads, trackers\n"
                                         "DOMAIN-SUFFIX,example.test # once more\n"
                                         "keyword:a b\n"
                                         "'regexp:it''s'\n"
                                         "DOMAIN-KEYWORD,direct\n"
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
        entry("keyword:a b", RuleAction::proxy),          entry("regexp:it's", RuleAction::proxy),
        entry("keyword:direct", RuleAction::proxy)};
    expected.uploadableEntries = {expected.entries[0], expected.entries[2], expected.entries[5],
                                  expected.entries[7], expected.entries[8]};
    expected.rejectedLines = {QStringLiteral("example.test,"), QStringLiteral("1.2.3.4:443"),
                              longLine.first(157) + QStringLiteral("...")};
    expected.serverRejectedLines = {{QStringLiteral("keyword:a b"), {LocalOnlyCause::spaceInKeyword, {}}}};
    expected.skippedLines = 3;
    expected.skippedDirectiveSamples = {QStringLiteral("MATCH,DIRECT")};
    expected.duplicateLines = 2;
    expected.conflictingLines = {QStringLiteral("DOMAIN-SUFFIX,example.test,REJECT")};
    expected.serverFoldedCount = 3;
    expected.serverFoldedConflicts = {
        {QStringLiteral("DOMAIN-SUFFIX,.example.test,block"), expected.entries[0]}};
    EXPECT_EQ(result, expected);
    EXPECT_EQ(parseRuleFileText(u"a.test\rb.test\r", RuleAction::proxy).entries.size(), 2);
}

TEST(RuleFileParse, FilesBeyondTheLimitsAreRefusedAsAWhole) {
    QString content;
    for (int i = 0; i <= 200'000; ++i)
        content += QStringLiteral("full:%1\n").arg(i);
    EXPECT_EQ(errorOf([&] { parseRuleFileText(content, RuleAction::proxy); }), "规则文件超过 200,000 条规则");
    EXPECT_EQ(errorOf([] { parseRuleFileText(QString(5'242'881, u'#'), RuleAction::proxy); }),
              "文件超过 5 MiB");
}

TEST(RuleFileParse, BytesAreStrictUtf8OrUtf16WithItsMark) {
    EXPECT_EQ(parseRuleFileBytes("\uFEFF例.test", RuleAction::block),
              parseRuleFileText(u"例.test", RuleAction::block));
    for (const QStringConverter::Encoding encoding : {QStringConverter::Utf16LE, QStringConverter::Utf16BE}) {
        const QByteArray bytes =
            QStringEncoder(encoding, QStringEncoder::Flag::WriteBom)(QStringLiteral("# 例\n例.test\r\n"));
        EXPECT_EQ(parseRuleFileBytes(bytes, RuleAction::block).entries,
                  parseRuleFileText(u"例.test", RuleAction::block).entries);
    }
    const QByteArray gbk = "# \xb9\xe6\xd4\xf2\na.test";
    for (const QByteArray& bytes : {QByteArray("a.test\xff"), gbk, QByteArray("\xff\xfe\x00", 3)})
        EXPECT_EQ(errorOf([&] { parseRuleFileBytes(bytes, RuleAction::block); }),
                  "规则文件不是 UTF-8 编码，请另存为 UTF-8 后重试");
}

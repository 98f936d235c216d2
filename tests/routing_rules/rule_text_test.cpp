/*
 * Feeds rule lines in several notations through the parser and checks the match forms for domains
 * and addresses, the summary log and the key by which an entry is known. The tests share one
 * helper that turns the parser's result into string lists, which compare and print easily. A line
 * may become a match form, be skipped as a comment or directive, be held back as unreadable for
 * the core, or be rejected; the counts in the log tell these outcomes apart.
 */
#include "routing_rules/rule_text.h"

#include <gtest/gtest.h>

using namespace vossik;

namespace {

struct Parsed {
    QStringList domains, ips, log;
};

// The source name "list" appears in the summary line, so the expected log texts depend on it. The
// strings are copies, so they outlive the local rule set.
Parsed parse(const QStringList& lines) {
    Parsed result;
    const ParsedRuleSet rules = RoutingRulesParse::parseRules(
        lines, QStringLiteral("list"), [&result](const QString& line) { result.log += line; });
    for (const std::string_view rule : rules.domains)
        result.domains += QString::fromUtf8(rule);
    for (const std::string_view rule : rules.ips)
        result.ips += QString::fromUtf8(rule);
    return result;
}

} // namespace

TEST(RuleText, EveryDialectBecomesAMatchForm) {
    // An empty string means that nothing of that kind may come out. "*.example.test" becomes an
    // expression that matches a.example.test and a.b.example.test but not example.test itself. In
    // "full:*.a-b*.test" the leading star stands for exactly one label, and the star inside a
    // label is escaped as a plain character. In DOMAIN-REGEX lines the comma of {1,3} belongs to
    // the pattern, whether or not a policy and an option follow it.
    const struct {
        const char* line;
        const char* domain;
        const char* ip;
    } cases[] = {
        {" DOMAIN: Example.test ", "domain:Example.test", ""},
        {"example.test", "domain:example.test", ""},
        {"\uFEFFfull:a.test", "full:a.test", ""},
        {"keyword:foo bar", "keyword:foo bar", ""},
        {"geosite:category-games@cn", "geosite:category-games@cn", ""},
        {"GeoIP:!CN", "", "geoip:!CN"},
        {"10.0.0.0/8", "", "10.0.0.0/8"},
        {"2001:db8::1", "", "2001:db8::1"},
        {"DOMAIN,a.test", "full:a.test", ""},
        {"domain-suffix, example.test ,DIRECT,no-resolve", "domain:example.test", ""},
        {"DOMAIN-KEYWORD,ads,REJECT", "keyword:ads", ""},
        {"DOMAIN-REGEX,^a{1,3}\\.test$,PROXY,no-resolve", "regexp:^a{1,3}\\.test$", ""},
        {"DOMAIN-REGEX,^a{1,3}\\.test$", "regexp:^a{1,3}\\.test$", ""},
        {"IP-CIDR6,2001:db8::/32,DIRECT", "", "2001:db8::/32"},
        {"GEOIP,CN", "", "geoip:CN"},
        {"GEOSITE,cn,DIRECT", "geosite:cn", ""},
        {"*.example.test", "regexp:^(?:[^.]+\\.)*[^.]+\\.example\\.test$", ""},
        {"full:*.a-b*.test", "regexp:^[^.]+\\.a-b\\*\\.test$", ""},
        {"+.example.test", "domain:example.test", ""},
        {"domain:+.", "domain:+.", ""},
        // As connections have the name
        {"DOMAIN-SUFFIX,.example.test.", "domain:example.test", ""},
        {"例子.测试\u200B", "domain:xn--fsqu00a.xn--0zwm56d", ""},
        {"*.例子.Test", "regexp:^(?:[^.]+\\.)*[^.]+\\.xn--fsqu00a\\.test$", ""},
    };
    for (const auto& c : cases) {
        // One line per call ties the output to its case, and joining the results makes a surplus
        // rule fail the comparison too.
        const Parsed parsed = parse({QString::fromUtf8(c.line)});
        EXPECT_EQ(parsed.domains.join(u'|').toStdString(), c.domain) << c.line;
        EXPECT_EQ(parsed.ips.join(u'|').toStdString(), c.ip) << c.line;
    }
}

TEST(RuleText, WhatTheCoreCannotReadNeverReachesIt) {
    // A port, an octet with a leading zero, a second "::" and an unclosed group: these are counted
    // apart from plain rejections.
    for (const char* line : {"1.2.3.4:443", "010.0.0.1", "1:2::3::4/64", "DOMAIN-REGEX,(ads,REJECT"}) {
        const Parsed parsed = parse({QString::fromUtf8(line)});
        EXPECT_EQ(parsed.domains + parsed.ips, QStringList()) << line;
        // value(0) gives an empty string when nothing was logged, so a missing line fails the
        // check instead of reading past the list.
        EXPECT_TRUE(parsed.log.value(0).contains(u" unreadable for the core=1")) << line;
    }
}

TEST(RuleText, WhatIsNoRuleIsRejectedAndNeverReadAsSomethingElse) {
    // 250 + 4 = 254 characters, one more than the 253 that a DNS name may have, and its first
    // label is far over the limit of 63.
    const QString longName = QString(250, u'a') + QStringLiteral(".com");
    // Prefixes 33 and 129 are one past the widest for IPv4 and IPv6. The colon forms take no
    // policy, so "domain:a.test,REJECT" is rejected whole and not cut at the comma. The final dot
    // of "a.test." is refused in a bare name, although DOMAIN-SUFFIX drops it.
    for (const QString& line :
         {QStringLiteral("IP-CIDR,10.0.0.0/33,DIRECT"), QStringLiteral("IP-CIDR6,2001:db8::/129"),
          QStringLiteral("IP-CIDR,example.test"), QStringLiteral("10.0.0.0/8/8"),
          QStringLiteral("10.0.0.0/ 8"), QStringLiteral("256.1.1.1"), QStringLiteral("geosite:bad tag"),
          QStringLiteral("GEOSITE,a@b@c"), QStringLiteral("domain:"), QStringLiteral("domain:a.test,REJECT"),
          QStringLiteral("full:a.test,DIRECT"), QStringLiteral("keyword:ads,REJECT"),
          QStringLiteral("DOMAIN,,DIRECT"), QStringLiteral("AND,((DOMAIN,a)),DIRECT"), QStringLiteral("ab"),
          QStringLiteral("a.test."), QStringLiteral("https://a.test"), longName}) {
        const Parsed parsed = parse({line});
        EXPECT_EQ(parsed.domains + parsed.ips, QStringList()) << line.toStdString();
        // The fixed start also shows that no conversion or skip was counted between the two
        // numbers.
        EXPECT_TRUE(parsed.log.join(u'|').startsWith(u"[RoutingRulesParse] list: accepted=0 rejected=1; "))
            << parsed.log.join(u'|').toStdString();
    }
}

TEST(RuleText, TheLogTellsWhatWasSkippedAndNothingAboutPlainLists) {
    EXPECT_EQ(parse({QStringLiteral("domain:a.test"), QStringLiteral("10.0.0.1")}).log, QStringList());

    // Eleven lines: the marked comment and the empty line count as comments, MATCH and RULE-SET as
    // directives, DOMAIN is converted, and six are rejected. Only the first five of those are
    // quoted, so "f" is absent.
    QStringList lines{QStringLiteral("\uFEFF# comment"), QStringLiteral(""), QStringLiteral("MATCH,PROXY"),
                      QStringLiteral("RULE-SET,x,DIRECT"), QStringLiteral("DOMAIN,a.test")};
    // A sample of 120 characters is quoted whole. One of 121 is cut to 117 and three dots, which
    // again makes 120.
    lines += QString(120, u'x');
    lines += QString(121, u'y');
    lines += {QStringLiteral("c"), QStringLiteral("d"), QStringLiteral("e"), QStringLiteral("f")};
    const QString expected =
        QStringLiteral("[RoutingRulesParse] list: accepted=1 clash→v2ray=1 skip(comment)=2 skip(directive)=2 "
                       "rejected=6; samples=\"%1\", \"%2...\", \"c\", \"d\", \"e\"")
            .arg(QString(120, u'x'), QString(117, u'y'));
    EXPECT_EQ(parse(lines).log, QStringList(expected));
}

TEST(RuleText, RepetitionsAreDroppedByTextAndEntriesAreKnownByKey) {
    const auto key = [](const char* text) {
        return RoutingRulesParse::entryKey(QString::fromUtf8(text)).toStdString();
    };
    // The bare name becomes "domain:a.test", so the third line repeats it and goes. The spelling
    // with a capital is another text and stays, in the order of first appearance.
    EXPECT_EQ(
        parse({QStringLiteral("a.test"), QStringLiteral("domain:A.test"), QStringLiteral("domain:a.test")})
            .domains,
        (QStringList{QStringLiteral("domain:a.test"), QStringLiteral("domain:A.test")}));
    // Unlike the parsed text, the key ignores case, notation, policy and outer spaces.
    for (const char* same : {"DOMAIN-SUFFIX,Example.TEST,DIRECT", "domain:example.test", " example.test"})
        EXPECT_EQ(key(same), "domain:example.test");
    // A prefix of full length, /32 for IPv4 or /128 for IPv6, names one address and gets the key
    // of the bare address. An IPv6 /32 is a whole network and must keep its own key.
    EXPECT_EQ(key("ip-cidr,1.2.3.4/32"), key("1.2.3.4"));
    EXPECT_EQ(key("2001:db8::1/128"), key("2001:DB8::1"));
    EXPECT_NE(key("2001:db8::/32"), key("2001:db8::"));
    // Case is kept in expressions because changing it can change the meaning, as with \D and \d.
    EXPECT_EQ(key("regexp:^A$"), "regexp:^A$");
    // Text that is no rule still gets a key, trimmed and in lower case.
    EXPECT_EQ(key(" Not a rule "), "not a rule");
}

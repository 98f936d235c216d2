#include "system_proxy/proxy_rules.h"

#include <gtest/gtest.h>

using namespace vossik;

TEST(ProxyRules, OnlyALoopbackHostWithOneOfOurPortsIsOurs) {
    const std::pair<const char16_t*, bool> cases[] = {
        {u"127.0.0.1:21081", true},
        {u"http=127.0.0.1:21081; socks=LOCALHOST:21080", true},
        {u"[::1]:21081", true},
        {u"http://localhost:21080", true},
        {u"127.0.0.1:21081;127.0.0.1:9999", false},
        {u"10.0.0.5:21081", false},
        {u"127.0.0.1", false},
        {u"", false},
    };
    for (const auto& [text, isOurs] : cases)
        EXPECT_EQ(ProxyServerString::pointsToOwnedProxy(text, {}), isOurs)
            << QString::fromUtf16(text).toStdString();
}

TEST(ProxyRules, BypassListsKeepTheUsersEntriesAndGiveThemBack) {
    const QStringList urls{QStringLiteral("https://api.example.test/v1"), QStringLiteral("no url")};
    const QString merged = BypassList::merge(u"a.test;A.TEST;;b.test:80;ftp://*;fe80::1;LocalHost", urls);
    EXPECT_TRUE(merged.startsWith(QStringLiteral("a.test;b.test;ftp://*;LocalHost;<local>;127.*;")));
    EXPECT_TRUE(merged.endsWith(QStringLiteral(";169.254.*;100.64.*;api.example.test")));
    EXPECT_EQ(BypassList::withDefaults({}).size(), 39);
    EXPECT_EQ(BypassList::removeOwnedEntries(merged, urls), QStringLiteral("a.test;b.test;ftp://*"));
}

TEST(ProxyRules, MacBypassDomainsAreComparedAsSets) {
    EXPECT_EQ(MacBypassDomains::parseOutput(u" a.test \n\nb.test\n"),
              QStringList({QStringLiteral("a.test"), QStringLiteral("b.test")}));
    EXPECT_TRUE(MacBypassDomains::parseOutput(u"There aren't any bypass domains set on Wi-Fi.\nx").isEmpty());
    const QStringList owned{QStringLiteral("a.test"), QStringLiteral(" B.test")};
    EXPECT_FALSE(
        MacBypassDomains::ownershipMismatch({QStringLiteral("b.test"), QStringLiteral("A.test")}, owned));
    EXPECT_EQ(MacBypassDomains::ownershipMismatch({QStringLiteral("c"), QStringLiteral("a.test")}, owned),
              QStringLiteral("ownership-check/bypass missing=b.test unexpected=c"));
}

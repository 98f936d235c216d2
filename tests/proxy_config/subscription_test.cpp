#include "nodes.h"
#include "proxy_config/direct_download.h"
#include "proxy_config/subscription_content.h"
#include "proxy_config/subscription_url.h"
#include "tests/support/fake_clock.h"

#include <gtest/gtest.h>

namespace vossik {

namespace {

struct Parsed {
    QString names;
    QStringList log;
};

Parsed parse(const QString& content) {
    Parsed parsed;
    const LogLine log = [&](const QString& line) { parsed.log += line; };
    for (const ServerNode& node : parseSubscriptionContent(content, log, [](const QString&) {}))
        parsed.names += node.name() + u' ';
    return parsed;
}

} // namespace

TEST(SubscriptionContent, IsReadAsADocumentOrAsLinks) {
    const QString first = u"{type: ss, name: A, server: h, port: 1}"_qs;
    EXPECT_EQ(parse(u"# note\nproxies:\n  - "_qs + first +
                    u"\n  - '{\"type\":\"ss\",\"name\":\"B\"}'\n  - '[1]'\n  - {1: x, type: ss}\n  - 5\n"
                    u"  - type: vless\n    name: C\n    ws-opts:\n      headers: {Host: x}\n"_qs)
                  .names,
              u"A B C ");
    EXPECT_EQ(parse(u"hy2://p@h#port: 1\nhy2://p@h#B"_qs).names, u"port: 1 B ");
    EXPECT_EQ(parse(u"proxies: []"_qs).names, u"");
    EXPECT_EQ(parse(u" \n\u3000"_qs).names, u"");

    // What the filter removes does not make a list of links of the document.
    const Parsed unsupported =
        parse(u"proxies: [{type: x, name: A}, {type: ss, name: Traffic 1G}]\n#\nhy2://p@h#B"_qs);
    EXPECT_EQ(unsupported.names, u"");
    EXPECT_EQ(unsupported.log, QStringList({u"[Sub] dropping node \"A\": unsupported protocol \"x\""_qs,
                                            u"[Sub] no node in the answer, a YAML document"_qs}));
}

TEST(SubscriptionContent, LosesNoNodeToWhatStandsBesideIt) {
    // A lone tab after the nodes.
    EXPECT_EQ(parse(u"proxies:\n  - {type: ss, name: A}\nrules:\n\t- x: [\n"_qs).names, u"A ");
    // Characters in the escaped form of JSON, whole and cut.
    EXPECT_EQ(parse(u"proxies:\n  - {type: ss, name: \"\\ud83c\\udded\\\\ud83c\"}\n"
                    u"  - '{\"type\":\"ss\",\"name\":\"\\ud83c\"}'\n"_qs)
                  .names,
              u"\U0001F1ED\\ud83c \uFFFD ");
    // Question marks that are no marks of a key, beside one that is.
    const auto nodes = parseProxiesDocument(
        u"? long\n: 1\nproxies: [{type: ss, name: Up ? Yes?, ws-opts: {path: /ws?ed=2048}, x: \"a, ? b\"}]"_qs,
        [](const QString&) {});
    ASSERT_EQ(nodes.size(), 1);
    EXPECT_EQ(nodes[0].name(), u"Up ? Yes?");
    EXPECT_TRUE(
        jsonText(nodes[0].settings()).endsWith(u"\"ws-opts\":{\"path\":\"/ws?ed=2048\"},\"x\":\"a, ? b\"}"));
    const Parsed cut = parse(u"proxies:\n  - {type: ss, name: A}\n  - [secret\n"_qs);
    EXPECT_EQ(
        cut.log,
        QStringList{u"[Sub] no node in the answer, a YAML document with an error at line 4, column 1"_qs});
    EXPECT_EQ(parse(u"<html>"_qs).log, QStringList{u"[Sub] no node in the answer, a list of links"_qs});
}

TEST(SubscriptionContent, MergesWhatEntriesShare) {
    const auto nodes = parseProxiesDocument(
        u"a: &a {port: 443, uuid: U, name: no}\nb: &b {server: s, port: 1}\n"
        u"proxies: [{<<: *a, name: N, type: vless}, {type: vless, name: M, <<: [*a, *b]}]"_qs,
        [](const QString&) {});
    ASSERT_EQ(nodes.size(), 2);
    for (const ServerNode& node : nodes) {
        EXPECT_EQ(node.port(), 443);
        EXPECT_EQ(node.credential(), u"U"_qs);
    }
    EXPECT_EQ(nodes[0].name() + nodes[1].name() + nodes[1].server(), u"NMs");
}

TEST(SubscriptionContent, KeepsTextsOfDigits) {
    const auto nodes = parseProxiesDocument(
        u"proxies: [{type: vless, reality-opts: {public-key: k, short-id: 12}}, {type: hysteria2, auth: 12},"
        u" {type: morvane, ticket: 12}, {type: tarrick, tls: {shortId: 12, _tarrick_short_id_hex: 12}, tarrick: {user_id_hex: 12, key_handle: 12}}]"_qs,
        [](const QString&) {});
    ASSERT_EQ(nodes.size(), 4);
    EXPECT_EQ(nodes[0].settings()["sid"], "12");
    EXPECT_EQ(nodes[1].settings()["auth"], "12");
    EXPECT_EQ(nodes[2].settings()["ticket"], "12");
    EXPECT_EQ(jsonText(nodes[3].settings()["tls"]) + jsonText(nodes[3].settings()["tarrick"]),
              u"{\"shortId\":\"12\",\"_tarrick_short_id_hex\":\"12\"}{\"user_id_hex\":\"12\",\"key_handle\":"
              u"\"12\"}");
}

TEST(SubscriptionContent, KeepsWhatLooksLikeANumber) {
    const auto nodes = parseProxiesDocument(
        u"proxies: [{type: ss, port: 0443, password: 0123, cipher: 1e5, a: 12, b: 1.5, c: \"7\", d: ~, e: True, f: {1: 2}}]"_qs,
        [](const QString&) {});
    ASSERT_EQ(nodes.size(), 1);
    EXPECT_EQ(nodes[0].port(), 443);
    EXPECT_EQ(nodes[0].credential(), u"0123"_qs);
    EXPECT_EQ(nodes[0].method(), u"1e5"_qs);
    EXPECT_TRUE(jsonText(nodes[0].settings())
                    .endsWith(u"\"a\":12,\"b\":1.5,\"c\":\"7\",\"d\":null,\"e\":true,\"f\":{\"1\":2}}"));
}

TEST(SubscriptionContent, ExpandsAliasesWithinBounds) {
    EXPECT_EQ(parse(u"x: &x {type: ss, name: A}\nproxies: [*x, *x]"_qs).names, u"A A ");
    QString bomb = u"a0: &a0 {type: ss, name: A}\n"_qs;
    for (int i = 1; i < 30; ++i)
        bomb += u"a%1: &a%1 [*a%2, *a%2]\n"_qs.arg(i).arg(i - 1);
    EXPECT_EQ(parse(bomb + u"proxies: [*a0]"_qs).names, u"");
    EXPECT_EQ(parse(u"proxies: &p [{type: ss, name: A}, *p]"_qs).names, u"");
    EXPECT_EQ(
        parse(u"proxies: [{type: ss, x: "_qs + QString(100, u'[') + QString(100, u']') + u"}]"_qs).names,
        u"");
}

TEST(SubscriptionUrl, IsStoredOnlyWithoutSecrets) {
    const struct {
        const char16_t* url;
        bool isPersistable;
        const char16_t* logged; // null: as it is
    } cases[] = {
        {u"https://h/sub?tokens=1&format=x", true, nullptr},
        {u"https://h/@name/link", true, nullptr},
        {u"http://h/sub", false, nullptr},
        {u"https://h/sub?a=b%20c&Token=s&API_key=s#f", false,
         u"https://h/sub?a=b%20c&Token=***&API_key=***#f"},
        {u"https://h/link/s/x", false, u"https://h/link/***/x"},
        {u"https://h/s/0123456789abcdef/x", false, u"https://h/s/***/x"},
        {u"https://h/s/0f8fad5b-d9cb-469f-a165-70867728950e", false, u"https://h/s/***"},
        {u"https://h/s/subscriptions2/0123456789012345", true, nullptr},
        {u"https://h/link/", false, u"https://h/link/***"},
        {u"https://u:s@H:8443/a", false, u"https://***@h:8443/a"},
        {u"https://h/?%FF=s", false, u"***"},
        {u"https://h/%zz/s", false, u"***"},
        {u"s", false, u"***"},
        {u"VLESS://s@h", false, u"VLESS://***"},
        {u"tolv-v2-raw://s", false, u"tolv-v2-raw://***"},
    };
    for (const auto& c : cases) {
        const QString url = QString::fromUtf16(c.url);
        EXPECT_EQ(isPersistableSubscriptionUrl(url), c.isPersistable) << url.toStdString();
        EXPECT_EQ(redactSubscriptionUrl(url), c.logged ? QString::fromUtf16(c.logged) : url);
    }
}

TEST(SubscriptionUrl, HasOneIdentityForTheSameContent) {
    const struct {
        const char16_t* a;
        const char16_t* b;
        bool same;
    } cases[] = {
        {u"https://h/s?a=1&b=2&_t=5", u"https://u@h/s?b=2&a=1#x", true},
        {u"https://h/s?a=1", u"https://h/s?a=2", false},
        {u"https://h/s?format=x", u"https://h/s?format=X", false},
        {u"https://h/s?token=t&format=x&a=1", u"https://g/?format=X&token=t", true},
        {u"https://h/s?token=t", u"https://h/s?token=t&format=x", false},
        {u"tolv-v2-raw://a", u"tolv-v2-raw://b", false},
    };
    const auto identity = [](const char16_t* url) {
        return subscriptionIdentity(QString::fromUtf16(url), u"a"_qs);
    };
    for (const auto& c : cases)
        EXPECT_EQ(identity(c.a) == identity(c.b), c.same) << QString::fromUtf16(c.a).toStdString();
    EXPECT_NE(identity(u"https://h"), subscriptionIdentity(u"https://h"_qs, u"b"_qs));
}

TEST(SubscriptionUrl, IsRememberedForTwelveHours) {
    FakeClock clock;
    SubscriptionUrlSlot slot(clock);
    EXPECT_FALSE(slot.recentSubscriptionUrl());
    slot.rememberSubscriptionUrl(u"a"_qs);
    clock.advance(std::chrono::hours(12));
    EXPECT_EQ(slot.recentSubscriptionUrl(), u"a"_qs);
    clock.advance(std::chrono::milliseconds(1));
    EXPECT_FALSE(slot.recentSubscriptionUrl());
}

TEST(DirectDownload, SendsTheCookieToItsServerAlone) {
    const auto namesFor = [](const QString& url) {
        QStringList names;
        for (const auto& [name, value] : directDownloadHeaders(u"https://h/a"_qs, url, u"c"_qs, u"e"_qs))
            names += name;
        return names.join(u' ');
    };
    EXPECT_EQ(namesFor(u"https://H/b"_qs), u"User-Agent Cookie If-None-Match");
    for (const QString& url : {u"https://other/a"_qs, u"http://h/a"_qs, u"https://h:1/a"_qs})
        EXPECT_EQ(namesFor(url), u"User-Agent If-None-Match");

    EXPECT_EQ(rotatedPanelCookie(u" new=1 ; Path=/"_qs, u"old=1"_qs), u"new=1"_qs);
    EXPECT_FALSE(rotatedPanelCookie(u"old=1; Path=/"_qs, u"old=1"_qs));
    EXPECT_FALSE(rotatedPanelCookie(u"; Path=/"_qs, {}));
}

TEST(DirectDownload, TellsWhatTheAnswerMeans) {
    QStringList lines;
    const auto read = [&](const DirectDownloadAnswer& answer) {
        return readDirectDownload(answer, u"sent"_qs, [&](const QString& line) { lines += line; });
    };
    EXPECT_EQ(read({.status = 304}).entityTag, u"sent"_qs);
    EXPECT_TRUE(read({.status = 304, .entityTag = u"new"_qs}).isNotModified);
    EXPECT_TRUE(read({.status = 429}).isRateLimited);
    EXPECT_EQ(read({.status = 200, .body = u"é"_qs, .entityTag = u"new"_qs}).body, u"é"_qs);
    EXPECT_FALSE(read({.status = 200}).body);
    EXPECT_FALSE(read({.status = 404, .body = u"x"_qs}).body);
    EXPECT_EQ(lines.mid(3), QStringList({u"direct download success: 2 bytes etag=present"_qs,
                                         u"direct download failed: status=200"_qs,
                                         u"direct download failed: status=404"_qs}));
    EXPECT_EQ(clientKindOf(u"V2RayNG/1"), u"v2rayng");
    EXPECT_EQ(clientKindOf(u"curl"), u"default");
}

} // namespace vossik

#include "nodes.h"
#include "proxy_config/link_parsers.h"
#include "proxy_config/own_link_parsers.h"
#include "proxy_config/proxy_config.h"

#include <gtest/gtest.h>

namespace vossik {

namespace {

const LogLine silent = [](const QString&) {};

QString base64(const QString& text) {
    return QString::fromLatin1(text.toUtf8().toBase64());
}

// "type name server port credential method network settings" of the only node, or nothing.
QString summaryOf(const QString& link) {
    const auto nodes = parseLinkList(link, silent);
    if (nodes.size() != 1)
        return {};
    const ServerNode& node = nodes[0];
    const auto orDash = [](const std::optional<QString>& text) { return text.value_or(u"-"_qs); };
    return QStringList({node.type(), node.name(), node.server(), QString::number(node.port()),
                        orDash(node.credential()), orDash(node.method()), orDash(node.network()),
                        jsonText(node.settings())})
        .join(u' ');
}

struct LinkCase {
    QString link;
    const char16_t* summary;
};

void check(std::initializer_list<LinkCase> cases) {
    for (const LinkCase& c : cases)
        EXPECT_EQ(summaryOf(c.link), QString::fromUtf16(c.summary)) << c.link.toStdString();
}

} // namespace

TEST(ShareLinks, GiveTheNodesOfThePublicSchemes) {
    check({
        {u"vless://"
         u"u%41:x@Host.Example?type=HTTP&insecure=maybe&allowInsecure=1&flow=&path=%2Fa+b&header=http&"
         u"multi_mode=On&hr=3&mark=7&fragment-length=1-2#%E9%A6%99+1"_qs,
         u"vless 香+1 host.example 443 uA:x - h2 "
         u"{\"uuid\":\"uA:x\",\"server\":\"host.example\",\"port\":443,"
         u"\"flow\":\"\",\"headerType\":\"http\",\"path\":\"/a b\",\"multiMode\":true,\"handshakeRace\":3,"
         u"\"sockopt\":{\"mark\":7,\"fragment\":{\"length\":\"1-2\"}}}"},
        {u"trojan://p@[2001:DB8::1]:8443/ignored?peer=n&host=h&network=ws#100%"_qs,
         u"trojan 100% 2001:db8::1 8443 p - ws {\"password\":\"p\",\"server\":\"2001:db8::1\",\"port\":8443,"
         u"\"sni\":\"n\",\"host\":\"h\"}"},
        {u"anytls://p@h:0?type=http&fingerprint=f&sni="_qs,
         u"anytls anytls h 443 p - http "
         u"{\"password\":\"p\",\"server\":\"h\",\"port\":443,\"security\":\"tls\","
         u"\"fp\":\"f\"}"},
        {u"tuic://a:b:c@h?disable_sni=0&cc=bbr"_qs,
         u"tuic tuic h 443 a - - {\"uuid\":\"a\",\"password\":\"b:c\",\"server\":\"h\",\"port\":443,"
         u"\"congestion_control\":\"bbr\",\"alpn\":\"h3\",\"sni\":\"h\",\"udp_relay_mode\":\"native\","
         u"\"disable_sni\":false}"},
        {u"hy2://p@h:443,5000-6000?obfs-password=o"_qs,
         u"hysteria2 hysteria2 h 443 p - udp "
         u"{\"password\":\"p\",\"auth\":\"p\",\"server\":\"h\",\"port\":443,"
         u"\"obfs-password\":\"o\"}"},
        {u"wg://k/+=@h/p@q"_qs, u"wireguard wireguard h 51820 k/+= - - "
                                u"{\"privateKey\":\"k/+=\",\"secretKey\":\"k/+=\",\"publicKey\":null,"
                                u"\"endpoint\":\"h:51820\",\"address\":\"10.0.0.1/32\",\"mtu\":1420}"},
        {u"wireguard://k@h:1?peer=q+/=&mtu=x&reserved=1, 2,y&keepAlive=z&allowed_ips="_qs,
         u"wireguard wireguard h 1 k - - {\"privateKey\":\"k\",\"secretKey\":\"k\",\"publicKey\":\"q+/=\","
         u"\"endpoint\":\"h:1\",\"address\":\"10.0.0.1/"
         u"32\",\"mtu\":1420,\"reserved\":[1,2,0],\"allowedIPs\":\"\","
         u"\"keepAlive\":0}"},
        // One pair is no UTF-8 and loses only itself; the last of equal keys holds.
        {u"hy2://p@h?obfs=%FF&sni=a&&=x&sni=b"_qs,
         u"hysteria2 hysteria2 h 443 p - udp "
         u"{\"password\":\"p\",\"auth\":\"p\",\"server\":\"h\",\"port\":443,"
         u"\"sni\":\"b\"}"},
        {u"VLESS://u@h"_qs, u""},
        {u"vless://u@h:port"_qs, u""},
        {u"vless://u@h:99999"_qs, u""},
        {u"vless://u@[h]"_qs, u""},
    });
}

TEST(ShareLinks, GiveShadowsocksNodesOfBothForms) {
    const QString settings = u" {\"password\":\"p:w\",\"method\":\"m\"}"_qs;
    const auto expect = [&](const QString& link, const QString& start) {
        EXPECT_EQ(summaryOf(link), start.isEmpty() ? start : start + settings) << link.toStdString();
    };
    expect(u"ss://"_qs + base64(u"m:p:w"_qs) + u"@h:1#N"_qs, u"shadowsocks N h 1 p:w m -"_qs);
    expect(u"ss://m:p:w@h:1"_qs, u"shadowsocks shadowsocks h 1 p:w m -"_qs);
    expect(u"ss://m:p%3Aw@h:1"_qs, u"shadowsocks shadowsocks h 1 p:w m -"_qs);
    expect(u"ss://m:p:w@h"_qs, {});
    // Longer than the label of a host may be.
    const QString server = QString(80, u's');
    const QString legacy = u"ss://"_qs + base64(u"m:p:w@"_qs + server + u":0"_qs);
    expect(legacy + u"#N"_qs, u"shadowsocks N "_qs + server + u" 0 p:w m -"_qs);
    expect(legacy + u"?tvCaps=[\"a\"]"_qs, u"shadowsocks shadowsocks "_qs + server + u" 0 p:w m -"_qs);
    expect(legacy + u"?other=1"_qs, {});
    expect(legacy + u"#N @1"_qs, u"shadowsocks N @1 "_qs + server + u" 0 p:w m -"_qs);
    expect(u"ss://"_qs + base64(u"m:p:w@[2001:db8::1]:8"_qs),
           u"shadowsocks shadowsocks 2001:db8::1 8 p:w m -"_qs);
    expect(u"ss://"_qs + base64(u"no account"_qs), {});
}

TEST(ShareLinks, GiveVmessNodes) {
    const auto link = [](const QString& body) { return u"vmess://"_qs + base64(body); };
    check({
        {link(u"{\"net\":\"grpc\",\"path\":\"/p\",\"host\":[\" a\",\"\",\"b\"],\"port\":\"8\",\"add\":\"h\","
              u"\"id\":\"u\",\"tvCaps\":[\"a\"],\"alpn\":[\"h2\"],\"multiMode\":\"yes\",\"fp\":7}"_qs),
         u"vmess Unknown h 8 u auto grpc {\"net\":\"grpc\",\"path\":\"/p\",\"host\":\"a,b\",\"port\":\"8\","
         u"\"add\":\"h\",\"id\":\"u\",\"tvCaps\":[\"a\"],\"alpn\":[\"h2\"],\"multiMode\":true,\"fp\":\"7\","
         u"\"serviceName\":\"/p\"}"},
        {link(u"{\"net\":\"HTTP\",\"scy\":\"none\",\"tls\":true,\"host\":[]}"_qs),
         u"vmess Unknown  0 - none h2 {\"net\":\"HTTP\",\"scy\":\"none\",\"tls\":\"tls\"}"},
        {link(u"[]"_qs), u""},
    });
    EXPECT_EQ(failureOf([] { fromLinkVmess(u"vmess://!"_qs); }),
              u"Failed to parse link: invalid base64 at character 0");
    EXPECT_EQ(failureOf([&] { fromLinkVmess(link(u"[]"_qs)); }),
              u"Failed to parse link: Invalid JSON format");
}

TEST(ShareLinks, GiveMorvaneNodesWithTheirDisguise) {
    const QString start =
        u"morvane morvane h 443 p - tcp {\"password\":\"p\",\"server\":\"h\",\"port\":443,"_qs;
    const struct {
        QString query;
        QString settings;
    } cases[] = {
        {u"race={\"enabled\":true,\"count\":9}&security=&sni=&peer=x"_qs, u"\"security\":\"\"}"_qs},
        {u"race={\"count\":3,\"x\":1}&sni=s&generatedRuntimePaths=/a, ,/b"_qs,
         u"\"security\":\"tls\",\"sni\":\"s\",\"generatedRuntimePaths\":[\"/a\",\"/b\"],\"race\":{\"count\":3}}"_qs},
        {u"race={}&generatedRuntimePaths=[\" \"]&coverRoutes={}&h2ProfileSpec=1&cnReachable=0"_qs,
         u"\"security\":\"tls\",\"sni\":\"h\",\"cnReachable\":false}"_qs},
        {u"tid=&personaPack={\"template\":{\"templateId\":\"t\"}}"_qs,
         u"\"security\":\"tls\",\"sni\":\"h\",\"templateId\":\"t\",\"personaPack\":{\"template\":{"
         u"\"templateId\":"
         u"\"t\"}}}"_qs},
        {u"tid=own&personaPack={\"template_id\":\"t\"}"_qs,
         u"\"security\":\"tls\",\"sni\":\"h\",\"templateId\":\"own\",\"personaPack\":{\"template_id\":\"t\"}}"_qs},
    };
    for (const auto& c : cases)
        EXPECT_EQ(summaryOf(u"morvane://p@h?"_qs + c.query), start + c.settings);
}

TEST(ShareLinks, GiveTarrickNodesOrPrintWhyNot) {
    const QString body =
        u"{\"tvCaps\":[\"a\"],\"settings\":{\"endpoint\":{\"ip\":\"1.1.1.1\",\"port\":\"8443\"},"
        u"\"tls\":{\"sni\":\"~~~~\"},\"tarrick\":[]}}"_qs;
    const QByteArray urlSafe =
        body.toUtf8().toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals);
    ASSERT_TRUE(urlSafe.contains('-'));
    const QString settings = u" 1.1.1.1 8443  - tcp {\"protocol\":\"tarrick\",\"tls\":{\"sni\":\"~~~~\"},"
                             u"\"endpoint\":{\"ip\":\"1.1.1.1\",\"port\":\"8443\"}}"_qs;
    EXPECT_EQ(summaryOf(u"tarrick://"_qs + QString::fromLatin1(urlSafe) + u"#A%20B"_qs),
              u"tarrick A B"_qs + settings);
    EXPECT_EQ(summaryOf(u"tarrick://"_qs + base64(body)), u"tarrick tarrick"_qs + settings);
    EXPECT_TRUE(summaryOf(u"tarrick://"_qs + base64(u"{\"tag\":7,"_qs + body.mid(1)) + u"#A"_qs)
                    .startsWith(u"tarrick 7 1.1.1.1 8443  - tcp {\"tag\":\"7\","));

    const struct {
        QString payload;
        const char16_t* why;
    } refused[] = {
        {u"#N"_qs, u"empty payload"},
        {u"secret!"_qs, u"base64 decode failed: invalid base64 at character 6"},
        {base64(u"{\"key\":secret}"_qs), u"JSON decode failed: invalid JSON at byte 8"},
        {base64(u"[1]"_qs), u"JSON root is array, expected Map"},
        {base64(u"{\"settings\":{\"endpoint\":{\"ip\":\"i\",\"port\":1.5}}}"_qs),
         u"missing endpoint.domain/ip or port (got domain=\"null\", ip=\"i\", port=0)"},
    };
    for (const auto& c : refused) {
        QStringList lines;
        EXPECT_FALSE(
            fromLinkTarrick(u"tarrick://"_qs + c.payload, [&](const QString& line) { lines += line; }));
        EXPECT_EQ(lines, QStringList{u"[ServerNode] fromLinkTarrick: "_qs + QString::fromUtf16(c.why)});
    }
}

TEST(ShareLinks, AreReadFromPlainAndWrappedLists) {
    const QString list = u"hy2://p@a#1\r\n\r  noise\rhy2://p@c:-1#3\nhy2://p@b#2 \nhy2://p@b#2\n"_qs;
    const auto namesIn = [](const QString& text) {
        QString names;
        for (const ServerNode& node : parseLinkList(text, silent))
            names += node.name();
        return names;
    };
    EXPECT_EQ(namesIn(list), u"122");
    QString wrapped = base64(list + u"\u00FF\u00FE"_qs).replace(u'+', u'-').replace(u'/', u'_').remove(u'=');
    for (qsizetype at = 20; at < wrapped.size(); at += 22)
        wrapped.insert(at, u" \n"_qs);
    EXPECT_EQ(namesIn(wrapped), u"122");
    EXPECT_EQ(namesIn(u""_qs), u"");
    EXPECT_EQ(namesIn(u"AAAA"_qs), u"");
}

} // namespace vossik

#include "base/error.h"
#include "nodes.h"
#include "proxy_config/outbound_list.h"
#include "proxy_config/proxy_config.h"
#include "proxy_config/tarrick_outbound.h"

#include <gtest/gtest.h>

namespace vossik {

namespace {

const QString hexKey = QString(64, u'a');

QString withKey(const QString& tls, const QString& rest = {}) {
    return QStringLiteral(R"({"tls":{"_tarrick_public_key_hex":"%1"%2}%3})").arg(hexKey, tls, rest);
}

} // namespace

TEST(Outbound, HasTheExactTextOfItsProtocol) {
    const struct {
        const char16_t* type;
        const char16_t* network;
        const char16_t* settings;
        const char16_t* expected;
    } cases[] = {
        {u"vmess", u"ws", uR"({"tls":"tls","sni":"s","alpn":"h2, ,http/1.1","fp":"f","host":"","hr":"2"})",
         uR"({"c":"a1","s":{"vn":[{"a":"h","p":443,"us":[{"i":"secret","ai":0,"sc":"auto"}]}]},)"
         uR"("ss":{"n":"ws","ws":{"pa":"/"},"sc":"tls",)"
         uR"("ts":{"sn":"s","al":["h2","http/1.1"],"fp":"f","handshakeRace":2}}})"},
        // Only the text turns TLS on for vmess.
        {u"vmess", u"grpc", uR"({"tls":true,"serviceName":"g","multiMode":"true"})",
         uR"({"c":"a1","s":{"vn":[{"a":"h","p":443,"us":[{"i":"secret","ai":0,"sc":"auto"}]}]},)"
         uR"("ss":{"n":"grpc","gr":{"svn":"g","mm":false}}})"},
        {u"vless", u"tcp", uR"({"tls":true,"allowInsecure":true,"sni":"s","flow":"x"})",
         uR"({"c":"a2","s":{"vn":[{"a":"h","p":443,"us":[{"i":"secret","en":"none","fl":"x"}]}]},)"
         uR"("ss":{"n":"tcp","tc":{"hdr":{"tp":"none"}},"sc":"tls","ts":{"sn":"s"}}})"},
        {u"vless", u"h2",
         uR"({"security":"reality","pbk":" k ","sid":"1","host":"a, ,b","alpn":"","allowInsecure":true})",
         uR"({"c":"a2","s":{"vn":[{"a":"h","p":443,"us":[{"i":"secret","en":"none"}]}]},)"
         uR"("ss":{"n":"h2","ht":{"host":["a","b"]},"sc":"reality",)"
         uR"("rs":{"sn":"a, ,b","pk":" k ","si":"1","ais":true,"sh":false,"al":[]}}})"},
        {u"vless", u"tcp", uR"({"headerType":"http","host":"a,b","path":"/"})",
         uR"({"c":"a2","s":{"vn":[{"a":"h","p":443,"us":[{"i":"secret","en":"none"}]}]},)"
         uR"("ss":{"n":"tcp","tc":{"hdr":{"tp":"http","rq":{"hd":{"h":["a","b"]},"pa":["/"]}}}}})"},
        {u"trojan", u"splithttp",
         uR"({"security":"none","allowInsecure":true,"host":"first,second","mode":"auto","headers":{"b":"1"}})",
         uR"({"c":"a3","s":{"sv":[{"a":"h","p":443,"pw":"secret"}]},"ss":{"n":"splithttp","sc":"tls",)"
         uR"("xhttpSettings":{"path":"/","host":"first,second","headers":{"b":"1"},"mode":"auto"},)"
         uR"("ts":{"sn":"first","ais":true}}})"},
        {u"shadowsocks", nullptr, u"{}",
         uR"({"c":"a4","s":{"m":"aes-128-gcm","sv":[{"a":"h","p":443,"pw":"secret","m":"aes-128-gcm","ut":true}]}})"},
        {u"hysteria2", u"udp", uR"({"up":100,"down":"","sni":"s","skip-cert-verify":true,"mark":255})",
         uR"({"c":"a5","s":{"v":2,"a":"h","p":443,"pw":"secret"},"ss":{"n":"hysteria","sc":"tls",)"
         uR"("hy":{"v":2,"au":"secret","cg":"bbr","up":"100"},"ts":{"sn":"s","ais":true},"so":{"mark":255}}})"},
        {u"wireguard", nullptr,
         uR"({"publicKey":"b","keepAlive":25,"allowedIPs":"0.0.0.0/0, ::/0","reserved":[1,2]})",
         uR"({"c":"a6","s":{"sk":"secret","a":["10.0.0.1/32"],)"
         uR"("pr":[{"ep":"h:443","pk":"b","ka":25,"aip":["0.0.0.0/0","::/0"]}],"mt":1420,"rv":[1,2]}})"},
        {u"wireguard", nullptr, uR"({"publicKey":"b","address":"172.16.0.2/32, 2001:db8::2/128"})",
         uR"({"c":"a6","s":{"sk":"secret","a":["172.16.0.2/32","2001:db8::2/128"],)"
         uR"("pr":[{"ep":"h:443","pk":"b"}],"mt":1420}})"},
        {u"tuic", nullptr, uR"({"uuid":"u","allowInsecure":true,"hr":1})",
         uR"({"c":"a7","s":{"sv":[{"a":"h","p":443,"ui":"u","pw":"","cc":"cubic","ur":"native"}]},)"
         uR"("ss":{"sc":"tls","ts":{"sn":"h","al":["h3"],"ais":true,"handshakeRace":1}}})"},
        {u"anytls", u"ws", uR"({"security":"reality","pbk":"k","sni":"s","alpn":[],"tvCaps":["udp"]})",
         uR"({"c":"anytls","s":{"sv":[{"a":"h","p":443,"pw":"secret"}]},"ss":{"n":"ws","sc":"reality",)"
         uR"("rs":{"sn":"s","pk":"k","ais":false,"sh":false}},"tvCaps":["udp"]})"},
        {u"morvane", nullptr,
         uR"({"security":"none","sni":"s","cover_traffic":"on","mark":255,"tcpFastOpen":true,)"
         uR"("morvane":{"coverTraffic":"off","x":1},"personaPack":{"template":{"tid":"no","template_id":"t"}}})",
         uR"({"c":"morvane","s":{"address":"h","port":443,"password":"secret","serverName":"s","templateId":"t"},)"
         uR"("ss":{"n":"tcp","sc":"none","so":{"mark":255},"morvane":{"coverTraffic":"on","x":1,)"
         uR"("personaPack":{"template":{"tid":"no","template_id":"t"}}}}})"},
        {u"VLESS", u"tcp", u"{}", u"{}"},
    };
    for (const auto& c : cases) {
        const auto network = c.network ? std::optional(QString::fromUtf16(c.network)) : std::nullopt;
        const ServerNode node = makeNode(QString::fromUtf16(c.type), QString::fromUtf16(c.settings), network);
        EXPECT_EQ(jsonText(node.toOutbound()), QString::fromUtf16(c.expected));
    }
}

TEST(Outbound, OfVlessIsNeverInTheClearWhereTheNodeAsksForMore) {
    const struct {
        const char16_t* settings;
        const char* security;
    } cases[] = {
        {uR"({"security":"TLS"})", "tls"},
        {uR"({"security":"xtls"})", "tls"},
        {uR"({"security":" Reality","pbk":"k"})", "reality"},
        {uR"({"tls":"true"})", "tls"},
        {uR"({"tls":1,"security":"auto"})", "tls"},
        {uR"({"tls":"false","security":"none"})", nullptr},
    };
    for (const auto& c : cases) {
        const Json outbound = makeNode(u"vless"_qs, QString::fromUtf16(c.settings)).toOutbound();
        const Json* security = member(outbound["ss"], "sc");
        EXPECT_EQ(security ? *security : Json(), c.security ? Json(c.security) : Json())
            << QString::fromUtf16(c.settings).toStdString();
    }
}

TEST(Outbound, OfTarrickCarriesItsKeysInHexadecimal) {
    const auto textOfNode = [](const QString& settings) {
        return jsonText(makeNode(QStringLiteral("tarrick"), settings).toOutbound());
    };
    EXPECT_EQ(
        textOfNode(withKey(QStringLiteral(R"(,"shortId":"AB","h2InitialWindowSize":null,"sni":"s")"),
                           QStringLiteral(R"(,"endpoint":{"ip":"1.2.3.4","domain":"1.2.3.4","port":8443},)"
                                          R"("tarrick":{"tokenVersion":"2","0rtt_enabled":true})"))),
        QStringLiteral(
            R"({"c":"tarrick","s":{"endpoint":{"ip":"1.2.3.4","port":8443},)"
            R"("tls":{"sni":"s","publicKey":"%1","shortId":"ab","h2InitialWindowSize":null},)"
            R"("tarrick":{"transport_pref":["udp","tcp"],"token_version":2,"0rtt_enabled":true}}})")
            .arg(hexKey));
    EXPECT_EQ(
        textOfNode(withKey(QString())),
        QStringLiteral(R"({"c":"tarrick","s":{"endpoint":{"domain":"h","port":443},"tls":{"publicKey":"%1"},)"
                       R"("tarrick":{"transport_pref":["udp","tcp"]}}})")
            .arg(hexKey));
    EXPECT_EQ(base64UrlToHex(QStringLiteral("AQL_")), u"0102ff");
}

TEST(Outbound, FailsWithTheTextThatNamesTheFault) {
    const QString shortKey = QString(63, u'a');
    const struct {
        const char16_t* type;
        QString settings;
        QString expected;
    } cases[] = {
        {u"vless", QStringLiteral(R"({"security":"reality","pbk":"  "})"),
         QStringLiteral(
             "reality outbound: pbk missing for vless node \"N\" - REALITY requires a non-empty public key")},
        {u"hysteria2", QStringLiteral(R"({"password":""})"),
         QStringLiteral(
             "hysteria2 outbound: auth missing for node \"N\" - no password/auth/uuid source resolved")},
        {u"wireguard", QStringLiteral(R"({"secretKey":1})"),
         QStringLiteral(
             "wireguard outbound: secretKey missing for node \"N\" - no secretKey/privateKey/uuid source "
             "resolved")},
        {u"wireguard", QStringLiteral("{}"),
         QStringLiteral("wireguard outbound: publicKey missing for node \"N\"")},
        {u"wireguard", QStringLiteral(R"({"publicKey":"b","mtu":"1280"})"),
         QStringLiteral("setting \"mtu\" must be an integer, got string")},
        {u"trojan", QStringLiteral(R"({"host":1})"),
         QStringLiteral("setting \"host\" must be a text, got number")},
        {u"tarrick", QStringLiteral("{}"),
         QStringLiteral(
             "tarrick outbound: tls.publicKey missing — middleware must emit either publicKey (base64url) "
             "or _tarrick_public_key_hex (64 lowercase hex)")},
        {u"tarrick", QStringLiteral(R"({"tls":{"_tarrick_public_key_hex":"%1"}})").arg(shortKey),
         QStringLiteral("tarrick outbound: tls.publicKey must be 64 hex chars, got 63")},
        {u"tarrick", QStringLiteral(R"({"tls":{"publicKey":"A"}})"),
         QStringLiteral("tarrick outbound: tls.publicKey base64url decode failed: not base64")},
        {u"tarrick", withKey(QStringLiteral(R"(,"shortId":12)")),
         QStringLiteral("tarrick outbound: tls.shortId must be a string, got number")},
        {u"tarrick", withKey(QStringLiteral(R"(,"shortId":"AAAAAAAAAAAAAAAAAAAAAA")")),
         QStringLiteral("tarrick outbound: tls.shortId must be ≤ 16 hex chars, got 32")},
        {u"tarrick", withKey(QString(), QStringLiteral(R"(,"tarrick":{"transport_pref":"udp"})")),
         QStringLiteral("tarrick outbound: transport_pref must be a JSON array, got string")},
    };
    for (const auto& c : cases) {
        const ServerNode node = makeNode(QString::fromUtf16(c.type), c.settings);
        EXPECT_EQ(failureOf([&] { node.toOutbound(); }), c.expected);
        // A list that holds such a node can still be compared.
        EXPECT_EQ(node, makeNode(QString::fromUtf16(c.type), c.settings));
        EXPECT_FALSE(node ==
                     makeNode(QString::fromUtf16(c.type), QStringLiteral(R"({"other":1,"publicKey":"c"})")));
    }
}

TEST(OutboundList, FinishesSocketOptionsAndIpStrategy) {
    const struct {
        const char16_t* type;
        QString settings;
        const char16_t* stream; // of "p0"; none when it has none
        const char16_t* strategy;
    } cases[] = {
        {u"shadowsocks", QStringLiteral("{}"), uR"({"so":{"ki":30,"nd":true}})", nullptr},
        {u"wireguard", QStringLiteral(R"({"publicKey":"b","ip-version":"ipv6"})"),
         uR"({"so":{"ki":30,"nd":true}})", nullptr},
        {u"tarrick", withKey(QString()), nullptr, nullptr},
        {u"hysteria2",
         QStringLiteral(
             R"({"ip-version":" IPv4-Prefer ","sockopt":{"tcpKeepAliveInterval":"15","tcpFastOpen":"off",)"
             R"("fragment":{"packets":"tlshello","length":""}},"tcp_fast_open":"yes",)"
             R"("handshake-race":"x","realitySettings":{"hr":3}})"),
         uR"({"n":"hysteria","sc":"tls","hy":{"v":2,"au":"secret","cg":"bbr"},"ts":{"handshakeRace":3},)"
         uR"("so":{"tcpFastOpen":false,"tcpKeepAliveInterval":15,"fragment":{"packets":"tlshello"},"nd":true}})",
         u"PreferIPv4"},
        {u"morvane", QStringLiteral(R"({"security":"none","tcpKeepAliveInterval":10,"mark":255})"),
         uR"({"n":"tcp","sc":"none","so":{"mark":255,"nd":true}})", nullptr},
    };
    for (const auto& c : cases) {
        const Json list = buildOutboundList(makeNode(QString::fromUtf16(c.type), c.settings), {});
        ASSERT_EQ(list.size(), 3u);
        EXPECT_EQ(list[0]["t"], "p0");
        const Json* stream = member(list[0], "ss");
        EXPECT_EQ(stream ? jsonText(*stream) : QString(),
                  c.stream ? QString::fromUtf16(c.stream) : QString());
        EXPECT_EQ(textOf(member(list[0]["s"], "ds")).value_or(QString()),
                  c.strategy ? QString::fromUtf16(c.strategy) : QString());
        EXPECT_EQ(jsonText(list[1]) + jsonText(list[2]),
                  u"{\"c\":\"b3\",\"t\":\"d0\",\"s\":{\"ds\":\"ui\"}}{\"c\":\"b4\",\"t\":\"x0\"}");
    }
}

TEST(OutboundList, ChainsTwoSafeHops) {
    const ServerNode entry = makeNode(QStringLiteral("trojan"));
    const ServerNode exit = makeNode(QStringLiteral("shadowsocks"));
    const Json list = buildOutboundList(entry, exit);
    ASSERT_EQ(list.size(), 4u);
    EXPECT_EQ(list[0]["c"], "a4");
    EXPECT_EQ(jsonText(list[0]["proxySettings"]), u"{\"tag\":\"chain-entry\"}");
    EXPECT_EQ(list[1]["c"], "a3");
    EXPECT_EQ(list[1]["t"], "chain-entry");

    const auto refusal = [&](const ServerNode& hop) {
        return failureOf([&] { buildOutboundList(hop, exit); });
    };
    for (const ServerNode& hop : {makeNode(QStringLiteral("hysteria2")),
                                  makeNode(QStringLiteral("vless"), QStringLiteral("{}"), u" QUIC"_qs),
                                  makeNode(QStringLiteral("morvane"))})
        EXPECT_EQ(refusal(hop), u"chain proxy requires two chain-safe TCP outbound handlers");
    EXPECT_EQ(refusal(makeNode(QStringLiteral("morvane"), QStringLiteral(R"({"security":" None"})"))),
              QString());
    EXPECT_EQ(failureOf([&] { buildOutboundList(exit, makeNode(QStringLiteral("other"))); }),
              u"proxy node has no supported outbound configuration");
}

TEST(DialAddress, ReplacesTheServerAndKeepsItsName) {
    ResolvedBypassRegistry registry;
    const ServerNode node = makeNode(QStringLiteral("vless"), QStringLiteral("{}"), u"ws"_qs);
    const QStringList bypass = {u"1.2.3.4"_qs, u"2001:db8::1"_qs};
    for (const QString& address : {u"2001:DB8::1"_qs, u"1.2.3"_qs, u"h"_qs, u"9.9.9.9"_qs})
        EXPECT_THROW(withDialAddress(registry, node, address, bypass), ArgumentError);
    EXPECT_TRUE(registry.isEmpty());

    const ServerNode dialled = withDialAddress(registry, node, u"2001:db8::1"_qs, bypass);
    EXPECT_EQ(registry.value(u"2001:db8::1|443"_qs), bypass);
    EXPECT_EQ(dialled.server(), u"2001:db8::1");
    EXPECT_EQ(jsonText(dialled.settings()), u"{\"sni\":\"h\",\"host\":\"h\",\"originalServer\":\"h\",\"_"
                                            u"desktop_tun_resolved_bypass_ips\":[\"1.2.3.4\","
                                            u"\"2001:db8::1\"]}");
    node.probeResults().latencyMs = 80;
    EXPECT_EQ(dialled.probeResults().latencyMs, 80);
}

TEST(DialAddress, KeepsTheNameThatTheServerIsAskedFor) {
    ResolvedBypassRegistry registry;
    const struct {
        const char16_t* type;
        const char16_t* security;
        const char* name;
    } cases[] = {{u"trojan", u"tls", "cdn.test"},
                 {u"vmess", u"tls", "cdn.test"},
                 {u"vless", u"reality", "cdn.test"},
                 {u"vless", u"tls", "h"}};
    for (const auto& c : cases) {
        const ServerNode node = makeNode(
            QString::fromUtf16(c.type),
            uR"({"sni":"","host":"cdn.test, other","security":"%1"})"_qs.arg(QString::fromUtf16(c.security)));
        const ServerNode dialled = withDialAddress(registry, node, u"1.2.3.4"_qs, {u"1.2.3.4"_qs});
        EXPECT_EQ(dialled.settings()["sni"], c.name);
    }
}

// A chosen chain exit is found again by its own outbound, which therefore stays as it is.
TEST(OutboundList, FillsInWhatAirportsLeaveBlank) {
    const auto check = [](const char16_t* type, const char* at, const char* filled) {
        const ServerNode node = makeNode(QString::fromUtf16(type),
                                         uR"({"tls":"tls","sni":"","host":"cdn.test","encryption":""})"_qs);
        const Json::json_pointer place(at);
        EXPECT_EQ(node.toOutbound()[place], "");
        EXPECT_EQ(buildOutboundList(node, std::nullopt)[0][place], filled);
        EXPECT_EQ(node.toProxyConfig()[place], filled);
    };
    check(u"vmess", "/ss/ts/sn", "cdn.test");
    check(u"vless", "/s/vn/0/us/0/en", "none");
}

// The core would otherwise resolve the server's name through the tunnel that is to reach it.
TEST(DialAddress, ReachesTheEndpointOfTarrick) {
    ResolvedBypassRegistry registry;
    const ServerNode node =
        makeNode(QStringLiteral("tarrick"),
                 withKey(QString(), QStringLiteral(R"(,"endpoint":{"domain":"d","port":1})")));
    const Json outbound = json(outboundJsonForNode(registry, node, u"1.2.3.4"_qs));
    EXPECT_EQ(jsonText(outbound["s"]["endpoint"]), u"{\"ip\":\"1.2.3.4\",\"domain\":\"d\",\"port\":1}");
}

TEST(EgressSwitch, HappensInPlaceOnlyBetweenNodesThatAllowIt) {
    const auto allowed = [](const char16_t* type, const char16_t* a, const char16_t* b) {
        return canSwitchEgressInPlace(makeNode(QString::fromUtf16(type), QString::fromUtf16(a)),
                                      makeNode(QString::fromUtf16(type), QString::fromUtf16(b)));
    };
    EXPECT_TRUE(allowed(u"wireguard", uR"({"shareTunnel":true})", uR"({"shareTunnel":true})"));
    EXPECT_FALSE(allowed(u"wireguard", uR"({"shareTunnel":true})", u"{}"));
    EXPECT_TRUE(allowed(u"morvane", u"{}", uR"({"security":"Reality"})"));
    EXPECT_FALSE(allowed(u"morvane", u"{}", uR"({"security":"none"})"));
    EXPECT_FALSE(allowed(u"vless", u"{}", u"{}"));
}

} // namespace vossik

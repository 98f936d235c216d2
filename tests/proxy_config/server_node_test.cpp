#include "proxy_config/server_node.h"

#include "base/error.h"
#include "nodes.h"
#include "proxy_config/clash_node.h"
#include "proxy_config/link_parsers.h"

#include <gtest/gtest.h>

namespace vossik {

namespace {

const LogLine silent = [](const QString&) {};

ServerNode read(const QString& map) {
    return fromClashConfig(json(map), silent);
}

} // namespace

TEST(ServerNode, ReadsTheEntriesOfSubscriptionDocuments) {
    const struct {
        QString map;
        const char16_t* fields;   // type, server, port, credential, method, alterId, network
        const char16_t* settings; // what the reader added or changed
    } cases[] = {
        {QStringLiteral(R"({"add":"v","port":"80","id":"u","ps":" A ","grpcOpts":{"serviceName":"g"}})"),
         u"vmess v 80 u auto 0 grpc", uR"({"serviceName":"g"})"},
        {QStringLiteral(R"({"endpoint":{"domain":" ","ip":"1.1.1.1","port":7}})"),
         u"tarrick 1.1.1.1 7  - - tcp", u"{}"},
        {QStringLiteral(
             R"({"type":"vmess","server":"s","port":1,"uuid":"u","tls":true,"servername":"n","sni":"m",)"
             R"("ws-opts":{"path":"","headers":{"Host":"x"}},"h2-opts":{"path":"/h"},"alpn":["h2","h3"]})"),
         u"vmess s 1 u auto 0 ws", uR"({"tls":"tls","alpn":"h2,h3","host":"x"})"},
        {QStringLiteral(
             R"({"type":"vmess","server":"s","port":1,"tls":"yes","xhttp-opts":{"host":["a"," "],"mode":"auto"},)"
             R"("splithttp-opts":{"path":"/s"}})"),
         u"vmess s 1 - auto 0 splithttp", uR"({"tls":"tls","host":"a","mode":"auto"})"},
        {QStringLiteral(R"({"type":"trojan","server":"s","port":1,"password":"p","pbk":"old",)"
                        R"("reality-opts":{"public-key":"k","short-id":5},)"
                        R"("ws-opts":{"headers":{"host":"x"}}})"),
         u"trojan s 1 p - - tcp", uR"({"pbk":"k","sni":"s","security":"reality","sid":5,"host":"x"})"},
        {QStringLiteral(R"({"type":"anytls","server":"s","port":1,"password":"p","pbk":"own",)"
                        R"("reality-opts":{"public-key":"k"}})"),
         u"anytls s 1 p - - tcp", uR"({"security":"reality","sni":"s"})"},
        {QStringLiteral(R"({"type":"ss","server":"s","port":1,"password":"p","cipher":"c"})"),
         u"shadowsocks s 1 p c - -", u"{}"},
        {QStringLiteral(R"({"type":"shadowsocks","server":"s","port":1,"password":"p","cipher":"c"})"),
         u"shadowsocks s 1 - - - -", u"{}"},
        {QStringLiteral(R"({"type":"hysteria2","server":"s","ports":"20000-50000,7","password":12})"),
         u"hysteria2 s 20000 12 - - udp", uR"({"password":"12","sni":null})"},
        {QStringLiteral(R"({"type":"hysteria2","server":"s","port":1.9,"password":12})"),
         u"hysteria2 s 1 12 - - udp", uR"({"password":"12","sni":null})"},
        {QStringLiteral(R"({"type":"wireguard","server":"s","port":1,"private-key":"k","reserved":"x"})"),
         u"wireguard s 1 k - - -",
         uR"({"reserved":null,"privateKey":"k","secretKey":"k","publicKey":"","endpoint":"s:1",)"
         uR"("address":"10.0.0.1/32","mtu":1420})"},
        {QStringLiteral(
             R"({"type":"wireguard","privateKey":"k","publicKey":"b","address":["a/32","b/128"]})"),
         u"wireguard  0 k - - -", uR"({"address":"a/32,b/128","secretKey":"k","endpoint":":0","mtu":1420})"},
        {QStringLiteral(R"({"type":"tuic","server":"s","port":1,"uuid":"u","token":"t"})"),
         u"tuic s 1 u - - -",
         uR"({"password":"t","congestion_control":"cubic","udp_relay_mode":"native","sni":"s"})"},
        {QStringLiteral(R"({"type":"morvane","server":"s","port":1,"password":"p","cover-traffic":"on",)"
                        R"("skip-cert-verify":true,"tid":"t"})"),
         u"morvane s 1 p - - tcp",
         uR"({"coverTraffic":"on","templateId":"t","security":"tls","sni":"s","allowInsecure":true})"},
    };
    for (const auto& c : cases) {
        const ServerNode node = read(c.map);
        const auto orDash = [](const std::optional<QString>& text) { return text.value_or(u"-"_qs); };
        EXPECT_EQ(
            QStringList({node.type(), node.server(), QString::number(node.port()), orDash(node.credential()),
                         orDash(node.method()), orDash(node.alterId()), orDash(node.network())})
                .join(u' '),
            QString::fromUtf16(c.fields));
        Json changed = Json::object();
        const Json source = json(c.map);
        for (const auto& [name, value] : node.settings().items()) {
            const Json* before = member(source, name);
            if (!before || *before != value)
                changed[name] = value;
        }
        EXPECT_EQ(jsonText(changed), QString::fromUtf16(c.settings));
    }
}

TEST(ServerNode, SurvivesItsStoredForm) {
    const ServerNode node = read(QStringLiteral(
        R"({"type":"vless","name":"A","server":"s","port":443,"uuid":" u ","tls":true,"tvCaps":["a","a",""]})"));
    EXPECT_EQ(read(jsonText(node.toMap())), node);
    // What the source map said about port and user stays; the name is the node's.
    const ServerNode odd(
        {.name = u"New"_qs,
         .server = u"s"_qs,
         .port = 5,
         .type = u"tuic"_qs,
         .credential = u"c"_qs,
         .settings = json(QStringLiteral(R"({"name":"Old","port":0,"uuid":"kept","type":" "})"))});
    EXPECT_EQ(jsonText(odd.toMap()),
              u"{\"name\":\"New\",\"port\":0,\"uuid\":\"kept\",\"type\":\"tuic\",\"server\":\"s\"}");
}

TEST(ServerNode, KeepsSixteenCapabilities) {
    Json names = Json::array({"a", "a", "", std::string(65, 'x')});
    for (int i = 0; i < 17; ++i)
        names.push_back(std::to_string(i));
    const QStringList kept = ServerNode::normaliseTvCaps(&names);
    EXPECT_EQ(kept.size(), 16);
    EXPECT_EQ(kept.last(), u"14");
    names.push_back(1);
    EXPECT_TRUE(ServerNode::normaliseTvCaps(&names).isEmpty());
}

TEST(ServerNode, IsFoundAgainInARefreshedList) {
    const auto node = [](const QString& settings, const std::optional<QString>& credential,
                         const QString& name) {
        return ServerNode({.name = name,
                           .server = u"s"_qs,
                           .port = 1,
                           .type = u"vless"_qs,
                           .credential = credential,
                           .settings = json(settings)});
    };
    const struct {
        const char16_t* a;
        const char16_t* b;
        bool same;
    } byId[] = {
        {uR"({"cored_id":42})", uR"({"cored_id":" 42 ","node_id":9})", true},
        {uR"({"cored_id":42,"node_id":5})", uR"({"node_id":5})", true},
        {uR"({"node_id":5})", uR"({"id":5})", false},
        {uR"({"node_id":5})", u"{}", true},
    };
    for (const auto& c : byId)
        EXPECT_EQ(ServerNode::isSameNode(node(QString::fromUtf16(c.a), u"c"_qs, u"A"_qs),
                                         node(QString::fromUtf16(c.b), u"c"_qs, u"B"_qs)),
                  c.same);
    const ServerNode named = node(u"{}"_qs, std::nullopt, u"A"_qs);
    const ServerNode other = node(u"{}"_qs, std::nullopt, u"B"_qs);
    EXPECT_EQ(ServerNode::findRefreshed({other, named}, named)->name(), u"A");
    EXPECT_FALSE(ServerNode::findRefreshed({named, named}, named));
    EXPECT_FALSE(ServerNode::findRefreshed({other}, named));

    // The links of one account all hold the same id, the user's.
    QList<ServerNode> links;
    for (const char* server : {"a", "b"})
        links += fromLinkVmess(
            u"vmess://"_qs +
            QString::fromLatin1((R"({"id":"u","add":")" + QByteArray(server) + R"("})").toBase64()));
    EXPECT_EQ(ServerNode::findRefreshed(links, links[1]), links[1]);
}

TEST(ServerNode, DropsWhatIsNoServer) {
    QStringList lines;
    const LogLine log = [&](const QString& line) { lines += line; };
    const auto drops = [&](const QString& type, const QString& name) {
        return ServerNode({.name = name, .type = type}).shouldDrop(log);
    };
    EXPECT_FALSE(drops(u"vless"_qs, u"Tokyo"_qs));
    EXPECT_TRUE(drops(u"vless"_qs, u"EXPIRE 2030"_qs));
    EXPECT_TRUE(drops(u"vless"_qs, u"剩余流量：5 GB"_qs));
    EXPECT_TRUE(lines.isEmpty());
    EXPECT_TRUE(drops(u"Vless"_qs, u"N"_qs));
    EXPECT_EQ(lines, QStringList{u"[Sub] dropping node \"N\": unsupported protocol \"Vless\""_qs});
}

TEST(ServerNode, HasATagAndAnIdentityOfItsOutbound) {
    EXPECT_EQ(outboundTagForNode(makeNode(u"other"_qs)), u"p_44136fa3");
    EXPECT_EQ(
        makeNode(u"shadowsocks"_qs, QStringLiteral(R"({"cored_id":7,"ipVersion":"IPv4"})")).identityKey(),
        u"{\"cored_id\":\"7\",\"ip_version\":\"ipv4\",\"outbound\":{\"c\":\"a4\",\"s\":{\"m\":\"aes-128-"
        u"gcm\","
        u"\"sv\":[{\"a\":\"h\",\"m\":\"aes-128-gcm\",\"p\":443,\"pw\":\"secret\",\"ut\":true}]}}}");
    EXPECT_EQ(
        jsonText(makeNode(u"trojan"_qs, QStringLiteral(R"({"ip_version":"ipv6"})")).toProxyConfig()["s"]),
        u"{\"sv\":[{\"a\":\"h\",\"p\":443,\"pw\":\"secret\"}],\"ds\":\"UseIPv6\"}");
    EXPECT_EQ(qHash(makeNode(u"vless"_qs), 0),
              qHash(makeNode(u"vless"_qs, QStringLiteral(R"({"source":"elsewhere"})")), 0));
}

} // namespace vossik

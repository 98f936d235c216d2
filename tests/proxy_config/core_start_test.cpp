// The configuration is read by the core alone, so a core has the last word on it.
#include "proxy_config/link_parsers.h"
#include "proxy_config/proxy_config.h"
#include "tests/standins/core/library.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"

#include <gtest/gtest.h>

namespace vossik {

namespace {

const LogLine silent = [](const QString&) {};

// One node of every supported type.
QList<ServerNode> nodes() {
    const auto encoded = [](const QByteArray& text) { return QString::fromLatin1(text.toBase64()); };
    // The links are separated by line breaks. The first and the last carry Base64 of a JSON
    // object, and the key in the last is 32 bytes long before its own encoding.
    return parseLinkList(
        u"vmess://"_qs + encoded(R"({"add":"h","port":443,"id":"u","net":"ws","tls":"tls"})") +
            u"\nvless://u@h?security=reality&pbk=k&type=grpc\ntrojan://p@h\nss://aes-128-gcm:p@h:443\n"
            u"hysteria2://p@h\nwireguard://k@h?publicKey=k\ntuic://u:p@h\nanytls://p@h\nmorvane://p@h\n"
            u"tarrick://"_qs +
            encoded(R"({"settings":{"endpoint":{"ip":"1.1.1.1","port":443},"tls":{"publicKey":")" +
                    QByteArray(32, 'k').toBase64() + R"("}}})"),
        silent);
}

} // namespace

// Builds a configuration for each node in both routing modes and starts the core with it, 10 x 2 =
// 20 starts. A key or value that the core rejects fails here even if the text matches what other
// tests expect.
TEST(Core, StartsWithEveryTypeOfNode) {
    FakeClock clock;
    const auto noServers = [] { return QStringList(); };
    const ProxyConfig config({.clock = clock,
                              .log = silent,
                              .print = silent,
                              .customDnsServers = noServers,
                              .airportDnsServers = noServers});
    RoutingRulesPack pack;
    // A plain domain, an expression and an address range, so that different kinds of matcher reach
    // the core as well.
    pack.directDomains = {u"domain:a.example"_qs, u"regexp:^b[.]"_qs};
    pack.proxyIps = {u"10.0.0.0/8"_qs};

    const Core core;
    const auto all = nodes();
    // A link that could not be parsed would be missing from the list and its type would go
    // untested, so the count is checked first.
    ASSERT_EQ(all.size(), 10);
    for (const ServerNode& node : all) {
        for (const RouteMode mode : {RouteMode::rule, RouteMode::global}) {
            const QString text =
                await(config.build({.node = node,
                                    .routing = {.routeMode = mode, .regexSupported = true, .rulesPack = pack},
                                    .connectionSessionId = u"session"_qs}));
            // The UTF-8 text is a temporary that lasts only for this statement, so the pointer is
            // valid during the call alone.
            EXPECT_EQ(core.VLK(begin)(text.toUtf8().constData()), 0)
                << node.type().toStdString() << ": " << core.lastError();
            // Runs after a failed start too, since EXPECT_EQ doesn't leave the loop. Each start is
            // paired with an end before the next configuration is tried.
            core.VLK(end)();
        }
    }
}

} // namespace vossik

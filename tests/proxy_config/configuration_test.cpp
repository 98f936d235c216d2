/*
 * Checks the JSON that is handed to the core, first as a whole through ProxyConfig, then section
 * by section through the functions that build DNS, inbounds and routing. Many expectations compare
 * serialised text, so the order of the keys counts as much as the values. Routing rules are first
 * reduced to one line each, since their order decides which of them wins. Where a setting can't be
 * honoured, the tests want an error or a log line, not a silently weaker configuration.
 */
#include "nodes.h"
#include "proxy_config/dns_section.h"
#include "proxy_config/inbound_section.h"
#include "proxy_config/proxy_config.h"
#include "proxy_config/routing_section.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"

#include <gtest/gtest.h>

namespace vossik {

namespace {

const LogLine silent = [](const QString&) {};

// Gives text0 up to text(count - 1), all different, so that dropping duplicates can't change a
// count.
QStringList numbered(const QString& text, int count) {
    QStringList list;
    for (int i = 0; i < count; ++i)
        list += text + QString::number(i);
    return list;
}

// The rules as "matcher value > tag", the long built-in lists cut after their first entry.
QStringList summaryOf(const Json& routing) {
    QStringList lines;
    for (const Json& rule : routing["rl"]) {
        // The matcher is taken to be the second member of the rule, right after the first, so this
        // depends on the order in which the rule was filled.
        const auto matcher = std::next(rule.begin());
        const Json& value = matcher.value();
        QString text = textForm(value);
        // Five entries or more are cut to the first one; up to four are shown in full.
        if (value.is_array() && value.size() > 4)
            text = QStringLiteral("[%1, …]").arg(textForm(value[0]));
        lines += QString::fromStdString(matcher.key()) + u' ' + text + QStringLiteral(" > ") +
                 textForm(rule["ot"]);
    }
    return lines;
}

// The task is only awaited inside the call, so a temporary passed by the caller lives long enough.
QString failureOfTask(const Task<QString>& task) {
    return failureOf([&task] { await(task); });
}

} // namespace

class ConfigurationTest : public testing::Test {
protected:
    // Takes the request by value, so a test can change m_request and build again.
    Json build(ProxyConfigRequest request) { return json(await(m_config.build(std::move(request)))); }

    FakeClock m_clock;
    QStringList m_custom;
    QStringList m_airport;
    // The lists are read when the servers are asked for, so a test can fill them after
    // construction. They and the clock are declared above and so outlive m_config.
    ProxyConfig m_config{{.clock = m_clock,
                          .log = silent,
                          .print = silent,
                          .customDnsServers = [this] { return m_custom; },
                          .airportDnsServers = [this] { return m_airport; }}};
    ProxyConfigRequest m_request{.node = makeNode(u"vless"_qs)};
};

TEST_F(ConfigurationTest, HasItsSectionsInOrder) {
    // Joins the top-level names in the order they have in the document.
    const auto sections = [](const Json& configuration) {
        QStringList names;
        for (const auto& [name, value] : configuration.items())
            names += QString::fromStdString(name);
        return names.join(u' ');
    };
    EXPECT_EQ(sections(build(m_request)), u"L D I O R P");

    // 7999 ms become version 7 below: the time is cut to whole seconds, not rounded.
    m_clock.setNow(std::chrono::system_clock::time_point(std::chrono::milliseconds(7999)));
    m_request.connectionSessionId = u"id"_qs;
    // This document has no version, so it is wrapped as profiles with the clock's. The one below
    // brings its own version 3 and is passed on as it is.
    m_request.h2ProfilesDocument = uR"({"a":1})"_qs;
    m_request.tlsClientHelloSpecsDocument = uR"({"specs":null,"version":3})"_qs;
    const Json configuration = build(m_request);
    EXPECT_EQ(sections(configuration), u"L D I O R P observability h2_profiles tls_clienthello_specs");
    EXPECT_EQ(jsonText(configuration["P"]), u"{\"ls\":{\"0\":{\"hs\":4,\"ci\":300,\"uo\":5,\"dlo\":5,\"bs\":"
                                            u"64}},\"sy\":{\"su\":false,\"sd\":false}}");
    EXPECT_EQ(jsonText(configuration["h2_profiles"]), u"{\"version\":7,\"profiles\":{\"a\":1}}");
    EXPECT_EQ(jsonText(configuration["tls_clienthello_specs"]), u"{\"specs\":null,\"version\":3}");

    // An array and a broken text are no usable documents. Their sections are left out and the
    // build still succeeds; observability stays because the session id is still set.
    m_request.h2ProfilesDocument = u"[1]"_qs;
    m_request.tlsClientHelloSpecsDocument = u"{"_qs;
    EXPECT_EQ(sections(build(m_request)), u"L D I O R P observability");
}

TEST_F(ConfigurationTest, FailsRatherThanLeaveTheLanOpen) {
    // Only the user is given. Opening the LAN without a password is refused with an error, where
    // dropping the credentials would hide the mistake.
    m_request.inbounds.lanCredentials = LanCredentials{.user = u"u"_qs};
    EXPECT_EQ(
        failureOfTask(m_config.build(m_request)),
        u"LAN proxy exposure requires non-empty user + pass. Generate or enter credentials in Settings → LAN "
        u"Proxy.");
}

TEST_F(ConfigurationTest, PrefersTheUsersNameServers) {
    m_airport = {u"1.0.0.1"_qs};
    EXPECT_EQ(m_config.apiDnsServers(), m_airport);
    // The airport's list is still set, but the user's replaces it and isn't joined with it.
    m_custom = {u"9.9.9.9"_qs};
    EXPECT_EQ(m_config.apiDnsServers(), m_custom);
}

TEST(Configuration, NamesOnlyOutboundsThatAreThere) {
    // The second outbound has no "t", so its "c" has to count as its tag: b4 is accepted below.
    const QString outbounds = uR"({"O":[{"t":"p0"},{"c":"b4"},{"t":"d0"}],"R":%1})"_qs;
    const auto check = [&](const QString& routing) {
        return failureOf([&] { ProxyConfig::checkOutboundTags(json(outbounds.arg(routing))); });
    };
    // An empty tag is let through, and the empty string means that nothing was thrown.
    EXPECT_EQ(check(uR"({"rl":[{"ot":"p0"},{"ot":"b4"},{"ot":""}]})"_qs), QString());
    // The index counts from 0, so the second rule is rules[1]. The known tags are listed sorted,
    // not in the order of the outbounds.
    EXPECT_TRUE(
        check(uR"({"rl":[{"ot":"p0"},{"ot":"x0"}]})"_qs)
            .startsWith(
                u"[ProxyConfig] routing.rules[1].outboundTag=\"x0\" references an outbound that is NOT "
                u"registered in outbounds[]. Known tags: [b4, d0, p0]"));
    // The fallback is checked too, even when there are no rules.
    EXPECT_TRUE(
        check(uR"({"fallbackTag":"x0"})"_qs).startsWith(u"[ProxyConfig] routing.fallbackTag=\"x0\" "));
}

TEST(DnsSection, OrdersNameServersByMode) {
    RoutingRulesPack pack;
    pack.directDomains = {u"a.com"_qs};
    const auto servers = [](bool intranet, const QStringList& api, RouteMode mode,
                            const std::optional<RoutingRulesPack>& rules) {
        QStringList list;
        const Json section = buildDns(intranet, api, {.routeMode = mode, .rulesPack = rules}, silent);
        // A server given as an object is bound to domains and is marked "/cn"; a plain string
        // serves the rest.
        for (const Json& server : section["sv"])
            list += server.is_string() ? textForm(server) : textForm(server["a"]) + QStringLiteral("/cn");
        return list.join(u' ');
    };
    const QStringList two = {u"A"_qs, u"B"_qs};
    // Without API servers the two public ones step in. Global mode has no "/cn" servers, even with
    // direct domains in the pack.
    EXPECT_EQ(servers(false, {}, RouteMode::global, pack), u"8.8.8.8 1.1.1.1 localhost");
    EXPECT_EQ(servers(true, two, RouteMode::global, {}), u"system A B localhost");
    // On an intranet the system's server comes first, then the domestic ones, then both API
    // servers. In the next case, outside it and with an empty pack, only A is kept of the two.
    EXPECT_EQ(servers(true, two, RouteMode::rule, pack), u"system 223.5.5.5/cn system/cn A B localhost");
    EXPECT_EQ(servers(false, two, RouteMode::rule, RoutingRulesPack()),
              u"223.5.5.5/cn system/cn A localhost");

    // No pack is given, so these 49 domains are built in.
    const Json domestic = buildDns(false, {}, {}, silent)["sv"][0];
    EXPECT_EQ(domestic["dm"].size(), 49u);
    EXPECT_TRUE(jsonText(domestic).startsWith(u"{\"a\":\"223.5.5.5\",\"p\":53,\"dm\":[\"geosite:cn\","));
    EXPECT_TRUE(jsonText(domestic).endsWith(u"],\"skipFallback\":false}"));
}

TEST(InboundSection, OpensTheLanOnlyWithAnAccount) {
    InboundSettings settings{.socksEnabled = false, .socksPort = 1080, .httpPort = 8080};
    // The common end of every inbound. It closes the sniffing object and the inbound itself, so
    // only a comma or the closing bracket may follow.
    const QString sniffing = uR"("sf":{"e":true,"dov":["http","tls"]}})"_qs;
    EXPECT_EQ(jsonText(buildInbounds(settings)),
              uR"([{"t":"b2","p":8080,"l":"127.0.0.1","c":"b2","s":{},)"_qs + sniffing + u']');
    settings.socksEnabled = true;
    settings.mixedInboundSupported = true;
    EXPECT_EQ(jsonText(buildInbounds(settings)[0]),
              uR"({"t":"b1","p":1080,"l":"127.0.0.1","c":"mixed","s":{"au":"noauth","u":true},)"_qs +
                  sniffing);
    settings.mixedInboundSupported = false;
    settings.lanCredentials = LanCredentials{.user = u"u"_qs, .password = u"p"_qs};
    const QString account = uR"("accounts":[{"user":"u","pass":"p"}],"noauth_loopback":true},)"_qs;
    EXPECT_EQ(jsonText(buildInbounds(settings)),
              uR"([{"t":"b1","p":1080,"l":"0.0.0.0","c":"b1","s":{"au":"password","u":false,)"_qs + account +
                  sniffing + uR"(,{"t":"b2","p":8080,"l":"0.0.0.0","c":"b2","s":{)"_qs + account + sniffing +
                  u']');
}

TEST(InboundSection, ReadsTheListenersOfTheCore) {
    // The places for port and udp have no quotes, so the caller decides their JSON type: true is a
    // boolean, "true" in quotes a string.
    const QString listener =
        uR"({"tag":"b1","protocol":"socks","addr":"::","port":%1,"udp":%2,"security":""})"_qs;
    const auto read = [&](const QString& port, const QString& udp) {
        return parseListenerSummary(json(listener.arg(port, udp)));
    };
    // Ports from 1 to 65535 are accepted. Anything outside, a udp that is no boolean, or an answer
    // that is null gives no listener instead of a corrected one.
    EXPECT_EQ(read(u"65535"_qs, u"true"_qs)->port, 65535);
    EXPECT_FALSE(read(u"65536"_qs, u"true"_qs));
    EXPECT_FALSE(read(u"0"_qs, u"true"_qs));
    EXPECT_FALSE(read(u"80"_qs, u"\"true\""_qs));
    EXPECT_FALSE(parseListenerSummary(Json()));
}

TEST(RoutingSection, LaysOutItsTiers) {
    RoutingRulesPack airport;
    airport.blockDomains = {u"domain:b.com"_qs};
    // An address among the domains has to come out as an ip rule of its own, right after the
    // domain rule.
    airport.directDomains = {u"domain:d.com"_qs, u"1.1.1.1"_qs};
    airport.proxyIps = {u"2.2.2.2"_qs};
    RoutingRulesPack user;
    user.directDomains = {u"domain:ud.com"_qs};
    user.blockIps = {u"3.3.3.3"_qs};
    RoutingSettings settings{.rulesPack = airport, .userRuleGroups = {{u"s1"_qs, user}}};

    const Json byRule = buildRouting(settings, true, silent);
    EXPECT_EQ(byRule["ds"], "in");
    // The user's rules stand before the airport's, so his direct domain wins over an airport's
    // block. The ads rule comes after the direct and proxy rules and only blocks what those let
    // pass.
    EXPECT_EQ(summaryOf(byRule),
              (QStringList{u"network udp > x0"_qs, u"do [domain:ud.com] > d0"_qs, u"ip [3.3.3.3] > x0"_qs,
                           u"do [domain:b.com] > x0"_qs, u"ip [10.0.0.0/8, …] > d0"_qs,
                           u"ip [geoip:cn] > d0"_qs, u"do [geosite:cn, …] > d0"_qs,
                           u"do [domain:d.com] > d0"_qs, u"ip [1.1.1.1] > d0"_qs, u"ip [2.2.2.2] > p0"_qs,
                           u"do [geosite:category-ads-all] > x0"_qs, u"network tcp > p0"_qs}));
    settings.ipIfNonMatchSupported = true;
    // No rule for the whole network closes the list this time, so the ads rule is the last.
    EXPECT_EQ(summaryOf(buildRouting(settings, false, silent)).last(), u"do [geosite:category-ads-all] > x0");

    settings.routeMode = RouteMode::global;
    QStringList lines;
    const Json global = buildRouting(settings, false, [&](const QString& line) { lines += line; });
    EXPECT_EQ(global["ds"], "as");
    // Only the blocks of both packs and the private ranges are kept; all other traffic goes to p0.
    // The user's direct domain is ignored, which the log has to tell.
    EXPECT_EQ(summaryOf(global), (QStringList{u"ip [3.3.3.3] > x0"_qs, u"do [domain:b.com] > x0"_qs,
                                              u"ip [10.0.0.0/8, …] > d0"_qs, u"network tcp,udp > p0"_qs}));
    EXPECT_TRUE(
        lines.contains(u"[ProxyConfig] Global mode suppresses user routing overrides for subscription s1 "
                       u"(direct/proxy rules ignored; block kept)"_qs));
    // Without the blocked domain only rules on addresses are left before the last one, and "ds"
    // changes from "as" to "in".
    settings.rulesPack->blockDomains = {};
    EXPECT_EQ(buildRouting(settings, false, silent)["ds"], "in");
}

TEST(RoutingSection, KeepsWithinTheRegularExpressionsOfTheCore) {
    RoutingRulesPack pack;
    pack.proxyDomains = numbered(u"regexp:^a"_qs, 100);
    // Two groups of 100 expressions share a budget of 128. The first group keeps all 100, the
    // second gets the remaining 28, and 200 - 128 = 72 are dropped, reported in one line for both.
    RoutingSettings settings{.regexSupported = true, .userRuleGroups = {{u"1"_qs, pack}, {u"2"_qs, pack}}};
    QStringList lines;
    const Json routing = buildRouting(settings, false, [&](const QString& line) { lines += line; });
    EXPECT_EQ(routing["rl"][0]["do"].size(), 100u);
    EXPECT_EQ(routing["rl"][1]["do"].size(), 28u);
    EXPECT_EQ(
        lines.filter(u"Dropped 72 user-subscription regexp rule(s) over the kernel budget of 128;"_qs).size(),
        1);

    // A core without regular expressions makes the build throw instead of losing the rules. The
    // count is 128 and not 200, so it is taken after the budget was applied.
    settings.regexSupported = false;
    try {
        buildRouting(settings, false, silent);
        FAIL();
    } catch (const RoutingRegexUnsupported& error) {
        EXPECT_EQ(error.ruleCount(), 128);
        EXPECT_TRUE(error.text().startsWith(u"routing_regex_unsupported: the active kernel did not advertise "
                                            u"regular-expression routing support for 128 rule(s)."));
    }
}

} // namespace vossik

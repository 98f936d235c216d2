/*
 * Drives a loaded core library from outside: curl and raw sockets enter at the inbounds that
 * begin() opens, pass the engine's rules and outbounds, and end at a local Server or acceptor.
 * What the clients receive is then compared with the engine's flow records and byte counters. The
 * inbounds ask for port 0, so a test must take its ports from the map that begin() returns, and
 * again after each new begin(). Flow records are picked by connection session name, because one
 * library serves several tests in the same process.
 */
#include "library.h"
#include "server.h"
#include <gmock/gmock.h>

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
namespace asio = boost::asio;

namespace {
// What curl prints, with the status behind it.
std::string curl(const std::string& arguments) {
    // The shell reads the arguments unquoted, so a space or '&' inside a URL would break the
    // command. -w puts a blank and the status behind the body, and the status is 000 when no HTTP
    // answer came. -m ends a transfer that hangs after 180 seconds.
    FILE* pipe = popen(("curl -s -m 180 -w ' %{http_code}' " + arguments + " 2>&1").c_str(), "r");
    std::string output;
    char piece[4096];
    for (size_t size; (size = fread(piece, 1, sizeof piece, pipe)) > 0;)
        output.append(piece, size);
    pclose(pipe);
    return output;
}

// The blank at the end lets callers append the URL or further options directly.
std::string local(const std::string& scheme, int port) {
    return "-x " + scheme + "://127.0.0.1:" + std::to_string(port) + " ";
}

// A connection made through the engine's SOCKS port.
asio::ip::tcp::socket throughSocks(asio::io_context& loop, int proxyPort, int port) {
    asio::ip::tcp::socket socket(loop);
    socket.connect({asio::ip::address_v4::loopback(), static_cast<uint16_t>(proxyPort)});
    // Greeting and connect request go out together: version 5 with one method, no authentication,
    // then a connect to the IPv4 address 127.0.0.1. The length of 11 is given because the text
    // contains zero bytes, at which a plain C string would end.
    std::string request("\5\1\0\5\1\0\1\x7f\0\0\1", 11);
    // The port goes high byte first: 8080 is 0x1F90 and is sent as 0x1F, 0x90.
    request += {char(port >> 8), char(port & 255)};
    asio::write(socket, asio::buffer(request));
    // Two bytes answer the greeting and ten the connect request. Index 3 is therefore the second
    // byte of the connect reply, its result, where 0 means success.
    std::array<char, 12> reply;
    asio::read(socket, asio::buffer(reply));
    EXPECT_EQ(reply[3], 0);
    return socket;
}

// The records of one connection session: the library keeps those of earlier tests too.
std::vector<PlainJson> flowsOf(const Core& core, const std::string& session, bool pending = false) {
    // Pending flows are those not yet acknowledged as uploaded; an acknowledged one still shows
    // among the recent ones.
    const PlainJson all =
        core.json(pending ? core.VLK(query_pending_flows)(500) : core.VLK(query_recent_flows)(5000));
    std::vector<PlainJson> flows;
    for (const PlainJson& flow : all["flows"])
        if (flow["connection_session_id"] == session)
            flows.push_back(flow);
    return flows;
}

// begin() merges this into its configuration as a patch, so the session name changes and all other
// defaults stay.
PlainJson session(const std::string& name) {
    return {{"observability", {{"connection_session_id", name}}}};
}
} // namespace

TEST(Proxy, CurlReachesAServerThroughEveryKindOfProxy) {
    const Server server;
    const Core core;
    const auto ports = core.begin();
    // The body of 2000 bytes comes first, then the blank and the status that curl() adds.
    const std::string expected = std::string(2000, 'x') + " 200";
    // With socks5h the proxy resolves the host name, with socks5 curl does it itself. -p makes
    // curl open a CONNECT tunnel even for a plain http URL, so b2 is tried both ways.
    for (const std::string& way :
         {local("socks5h", ports.at("b1")), local("socks5", ports.at("b1")), local("http", ports.at("b1")),
          local("http", ports.at("b2")), "-p " + local("http", ports.at("b2"))})
        EXPECT_EQ(curl(way + server.url("/2000")), expected) << way;
    // b2 does not speak SOCKS, so curl never gets as far as an HTTP status.
    EXPECT_THAT(curl(local("socks5h", ports.at("b2")) + server.url("/2000")), HasSubstr("000"));
}

TEST(Proxy, APlainRequestReachesTheServerAsItsOwn) {
    const Server server;
    const Core core;
    const auto ports = core.begin();
    // "/path" holds no number, so the server sends the request back as it arrived. -U makes curl
    // add a Proxy-Authorization header, which must not get through, and the absolute URL that curl
    // gives a proxy must arrive as a mere path.
    const std::string seen = curl(local("http", ports.at("b2")) + "-d a=1 -U u:p " + server.url("/path?q=1"));
    EXPECT_THAT(seen, StartsWith("POST /path?q=1 HTTP/1.1\r\n"));
    EXPECT_THAT(seen, HasSubstr("\r\n\r\na=1 200"));
    EXPECT_THAT(seen, Not(HasSubstr("Proxy-")));
}

TEST(Proxy, AccountsAreDemandedUnlessLoopbackIsFree) {
    const Server server;
    const Core core;
    const PlainJson accounts = {{{"user", "lan"}, {"pass", "secret"}}};
    const auto inbounds = [&](bool freeLoopback) {
        // A merge patch replaces arrays whole, so both inbounds have to be written out again even
        // though only their settings differ from the defaults.
        const PlainJson settings = {
            {"au", "password"}, {"accounts", accounts}, {"noauth_loopback", freeLoopback}};
        return PlainJson{{"I",
                          {{{"t", "b1"}, {"p", 0}, {"l", "0.0.0.0"}, {"c", "b1"}, {"s", settings}},
                           {{"t", "b2"}, {"p", 0}, {"l", "0.0.0.0"}, {"c", "b2"}, {"s", settings}}}}};
    };
    auto ports = core.begin(inbounds(false));
    // A SOCKS refusal comes before any HTTP is spoken and shows as 000, while the HTTP inbound can
    // answer 407 itself.
    for (const auto& [scheme, tag, refused] :
         {std::tuple("socks5h", "b1", " 000"), std::tuple("http", "b2", " 407")}) {
        const std::string way = local(scheme, ports.at(tag)) + server.url("/5");
        EXPECT_EQ(curl(way), refused);
        EXPECT_EQ(curl("-U lan:wrong " + way), refused);
        EXPECT_EQ(curl("-U lan:secret " + way), "xxxxx 200");
    }
    // The engine is ended before it begins with other settings, and the ports are read anew
    // because port 0 may yield different ones.
    core.VLK(end)();
    ports = core.begin(inbounds(true));
    EXPECT_EQ(curl(local("socks5h", ports.at("b1")) + server.url("/5")), "xxxxx 200");
    EXPECT_EQ(curl(local("http", ports.at("b2")) + server.url("/5")), "xxxxx 200");
}

TEST(Proxy, RulesBlockAndDirectByDomainAddressAndNetwork) {
    const Server server;
    const Core core;
    const auto rule = [](const char* matcher, const PlainJson& values, const char* tag) {
        return PlainJson{{"tp", "f"}, {matcher, values}, {"ot", tag}};
    };
    const auto ports = core.begin(
        {{"R",
          {{"ds", "in"},
           {"rl",
            {rule("network", "udp", "x0"), rule("do", {"full:a.test", "domain:b.test", "keyword:mid"}, "x0"),
             rule("do", {"regexp:^c\\d+\\.test$", "geosite:category-ads-all"}, "x0"),
             rule("ip", {"127.0.0.2", "127.1.0.0/16", "::1/128"}, "x0"),
             rule("ip", {"127.0.0.0/8"}, "d0")}}}}});
    // curl resolves nothing itself; names that no rule knows end as unreachable.
    for (const auto& [host, status] :
         {std::pair("a.test", " 403"), std::pair("x.a.test", " 504"), std::pair("B.Test", " 403"),
          std::pair("x.b.test", " 403"), std::pair("xb.test", " 504"), std::pair("amidst.test", " 403"),
          std::pair("c12.test", " 403"), std::pair("c.test", " 504"), std::pair("127.0.0.2", " 403"),
          std::pair("127.1.2.3", " 403"), std::pair("localhost", "xxx 200"),
          std::pair("127.0.0.1", "xxx 200")})
        EXPECT_EQ(curl(local("http", ports.at("b2")) + server.url("/3", host)), status) << host;

    // A candidate that can't be read leaves the live table as it is; a good one takes its place.
    const std::string blocked = local("http", ports.at("b2")) + server.url("/3", "a.test");
    // No outbound has the tag "nowhere", so the reload fails and the error names it. The 403 that
    // follows proves that the old rules still apply.
    EXPECT_NE(core.VLK(reload_routing)(R"({"R":{"rl":[{"do":["full:z"],"ot":"nowhere"}]}})"), 0);
    EXPECT_THAT(core.lastError(), HasSubstr("nowhere"));
    EXPECT_EQ(curl(blocked), " 403");
    EXPECT_EQ(core.VLK(reload_routing)(R"({"R":{"ds":"as","rl":[{"ip":["127.0.0.0/8"],"ot":"x0"}]}})"), 0);
    EXPECT_EQ(curl(blocked), " 504");
    EXPECT_EQ(curl(local("http", ports.at("b2")) + server.url("/3", "127.0.0.1")), " 403");
}

TEST(Proxy, EverythingButDirectTrafficTakesTheUpstream) {
    const Server server;
    // This comes from a different library file because loading the same file twice would give the
    // same handle, and both cores would share one state.
    const Core upstream(VLKCORE_qa);
    const PlainJson account = {{"au", "password"}, {"accounts", {{{"user", "u"}, {"pass", "p"}}}}};
    const auto upstreamPorts =
        upstream.begin({{"I", {{{"t", "b1"}, {"p", 0}, {"l", "127.0.0.1"}, {"c", "b1"}, {"s", account}}}}});
    const Core core;
    core.control(
        {{"upstream",
          {{"host", "127.0.0.1"}, {"port", upstreamPorts.at("b1")}, {"user", "u"}, {"password", "p"}}}});
    const auto ports = core.begin({{"R", {{"rl", {{{"do", {"full:localhost"}}, {"ot", "d0"}}}}}}});
    EXPECT_EQ(curl(local("socks5h", ports.at("b1")) + server.url("/3", "127.0.0.1")), "xxx 200");
    EXPECT_EQ(curl(local("socks5h", ports.at("b1")) + server.url("/4", "localhost")), "xxxx 200");
    // Ending the upstream closes what is still open, so the record is there to be counted. Exactly
    // one is expected, since the request for localhost must have gone past it.
    upstream.VLK(end)();
    EXPECT_EQ(flowsOf(upstream, "session-0").size(), 1);
}

TEST(Proxy, HundredsOfConnectionsHoldNoMoreThanTheirBuffers) {
    const Server server;
    const Core core;
    const auto ports = core.begin(session("many"));
    asio::io_context loop;
    std::vector<asio::ip::tcp::socket> clients;
    // All requests are sent before any answer is read, so that the 300 connections are open at the
    // same time.
    for (int i = 0; i < 300; ++i) {
        clients.push_back(throughSocks(loop, ports.at("b1"), server.port()));
        asio::write(clients.back(), asio::buffer(std::string("GET /30000 HTTP/1.1\r\n\r\n")));
    }
    // One that asks for much and reads nothing stops its server instead of filling memory.
    auto slow = throughSocks(loop, ports.at("b1"), server.port());
    asio::write(slow, asio::buffer(std::string("GET /4000000000 HTTP/1.1\r\n\r\n")));
    for (auto& client : clients) {
        std::string answer;
        boost::system::error_code end;
        asio::read(client, asio::dynamic_buffer(answer), end);
        // The answer includes the response head, so it is longer than the 30000 bytes of its body.
        EXPECT_GT(answer.size(), 30000);
    }
    // No count equals -1, so the first round can't succeed. Each round compares the count with the
    // one about 100 ms earlier, and soon() asks once more after a success, so the sending has to
    // stand still for two rounds running.
    int64_t before = -1;
    EXPECT_TRUE(soon([&] {
        std::this_thread::sleep_for(100ms);
        return std::exchange(before, server.sent()) == server.sent();
    }));
    // The 300 answers make up 9,000,000 bytes, which leaves some 31 million for whatever is
    // buffered on the way to the slow client.
    EXPECT_LT(server.sent(), 40'000'000);

    // An end does not wait for clients, of which one never reads, and tells of those it cut.
    EXPECT_EQ(core.VLK(end)(), 0);
    const auto flows = flowsOf(core, "many");
    // These are the 300 clients and the slow one, which is cut last and so stands at the end.
    ASSERT_EQ(flows.size(), 301);
    EXPECT_EQ(flows.back()["close_reason"], "stopped");
}

TEST(Proxy, CountsBytesAndKeepsRecordsOfClosedFlows) {
    const Server server;
    const Core core;
    const auto ports = core.begin(session("session-1"));
    curl(local("socks5h", ports.at("b1")) + server.url("/1000"));
    // The record may appear a little after curl has finished, so it is waited for.
    ASSERT_TRUE(soon([&] { return flowsOf(core, "session-1", true).size() == 1; }));
    const PlainJson flow = flowsOf(core, "session-1").front();
    // This run had a single flow, so the totals must equal that flow's own bytes. They exceed 1000
    // because the response head counts too.
    EXPECT_EQ(flow["bytes_down"], core.VLK(qd)());
    EXPECT_EQ(flow["bytes_up"], core.VLK(qu)());
    EXPECT_GT(core.VLK(qd)(), 1000);
    EXPECT_EQ(flow["outbound_tag"], "p0");
    EXPECT_EQ(flow["close_reason"], "completed");

    const PlainJson traffic = core.json(core.VLK(egress_traffic)("p0"));
    EXPECT_EQ(traffic["download_bytes"], core.VLK(qd)());
    EXPECT_EQ(traffic["connection_session_id"], "session-1");
    // A swap opens a new scope and leaves the counters.
    EXPECT_EQ(core.VLK(swap_outbound)(nodeAt(444, {{"connection_session_id", "session-2"}}).dump().c_str()),
              0);
    const PlainJson after = core.json(core.VLK(egress_traffic)("p0"));
    EXPECT_EQ(after["download_bytes"], 0);
    EXPECT_EQ(after["connection_session_id"], "session-2");
    EXPECT_NE(after["scope_id"], traffic["scope_id"]);

    const PlainJson keys = {{{"flow_id", flow["flow_id"]}, {"record_revision", 1}}};
    for (int i = 0; i < 2; ++i) // a repeated acknowledgement is accepted
        EXPECT_GE(core.VLK(acknowledge_uploaded_flows)(keys.dump().c_str()), 0);
    // Acknowledging takes the record off the pending list but keeps it among the recent flows.
    EXPECT_TRUE(flowsOf(core, "session-1", true).empty());
    EXPECT_EQ(flowsOf(core, "session-1").size(), 1);
}

TEST(Proxy, EndsTheSessionsOfOneOutbound) {
    const Server server;
    const Core core;
    // Without a running engine the answer is -1, which differs from 0 for a running one that has
    // no such sessions.
    EXPECT_EQ(core.VLK(terminate_outbound_sessions)("p0"), -1);
    const auto ports = core.begin();
    asio::io_context loop;
    auto client = throughSocks(loop, ports.at("b1"), server.port());
    EXPECT_EQ(core.VLK(terminate_outbound_sessions)("d0"), 0);
    EXPECT_EQ(core.VLK(terminate_outbound_sessions)("p0"), 1);
    char byte;
    boost::system::error_code ended;
    // Whether the connection ends in order or by a reset does not matter here, so any error will
    // do.
    client.read_some(asio::buffer(&byte, 1), ended);
    EXPECT_TRUE(ended);
}

TEST(Proxy, TellsWhoBrokeOffAndLetsNobodyTakeHalfForTheWhole) {
    const Core core;
    const auto ports = core.begin(session("broken-off"));
    asio::io_context loop;
    asio::ip::tcp::acceptor acceptor(loop, {asio::ip::address_v4::loopback(), 0});
    const auto reasonAfter = [&](bool serverBreaksOff) {
        // The second call finds the first one's record already there, so it has to wait for the
        // number to grow.
        const size_t before = flowsOf(core, "broken-off").size();
        auto client = throughSocks(loop, ports.at("b1"), acceptor.local_endpoint().port());
        auto server = acceptor.accept();
        asio::write(server, asio::buffer("half", 4));
        std::array<char, 4> half;
        // Reading the four bytes first makes sure that the connection works from end to end before
        // one side breaks it.
        asio::read(client, asio::buffer(half));
        auto& quitter = serverBreaksOff ? server : client;
        // Lingering for zero seconds makes close() send a reset instead of an orderly end.
        quitter.set_option(asio::socket_base::linger(true, 0));
        quitter.close();
        boost::system::error_code end;
        (serverBreaksOff ? client : server).read_some(asio::buffer(half), end);
        // An orderly end would let the other side take "half" for the complete answer, so the
        // reset has to be passed on.
        EXPECT_EQ(end, asio::error::connection_reset);
        EXPECT_TRUE(soon([&] { return flowsOf(core, "broken-off").size() > before; }));
        return flowsOf(core, "broken-off").back()["close_reason"];
    };
    EXPECT_EQ(reasonAfter(true), "server_reset");
    EXPECT_EQ(reasonAfter(false), "client_reset");
}

TEST(Proxy, StartsAndStopsWhileOthersAskAndConnect) {
    const Server server;
    const Core core;
    std::atomic<bool> done = false;
    std::atomic<int> port = 0;
    std::vector<std::thread> others;
    for (int i = 0; i < 3; ++i)
        others.emplace_back([&] {
            // The results are ignored, since the engine may be starting, running or stopped at
            // each of these calls. Every text still goes through text(), which releases it.
            while (!done) {
                core.text(core.VLK(capabilities)());
                core.text(core.VLK(runtime_status)());
                core.VLK(qd)();
                core.VLK(terminate_all_sessions)();
                core.VLK(swap_outbound)(nodeAt(444).dump().c_str());
                core.VLK(reload_routing)(R"({"R":{"rl":[]}})");
                core.text(core.VLK(query_recent_flows)(5));
            }
        });
    others.emplace_back([&] {
        while (!done) {
            asio::io_context loop;
            asio::ip::tcp::socket client(loop);
            boost::system::error_code failed;
            // The port is 0 before the first begin() and may be closed later, so errors are
            // expected here and only collected.
            client.connect({asio::ip::address_v4::loopback(), static_cast<uint16_t>(port)}, failed);
            const std::string url =
                "CONNECT " + server.url("").substr(7) + " HTTP/1.1\r\n\r\nGET /9 HTTP/1.1\r\n\r\n";
            asio::write(client, asio::buffer(url), failed);
            std::string answer;
            asio::read(client, asio::dynamic_buffer(answer), failed);
        }
    });
    for (int i = 0; i < 20; ++i) {
        port = core.begin().at("b2");
        std::this_thread::sleep_for(20ms);
        EXPECT_EQ(core.VLK(end)(), 0);
    }
    // The threads must have finished before the open texts are counted, as one of them could still
    // hold a text.
    done = true;
    for (std::thread& other : others)
        other.join();
    EXPECT_EQ(core.json(core.VLK(standin_report)())["texts"]["open"], 0);
}

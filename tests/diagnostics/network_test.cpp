/*
 * These tests cover the network diagnostics: reading ping output, looking up a host, choosing the
 * address to show for the local network, flushing the name cache and measuring the download speed.
 * Commands go to a fake runner that returns fixed output, and the speed test talks to small HTTP
 * servers started by the test itself. The expected values therefore come from the tables and
 * answers written here.
 */
#include "diagnostics/host_probes.h"
#include "diagnostics/own_addresses.h"
#include "diagnostics/speed_test.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/fake_command_runner.h"
#include "tests/support/http_server.h"

#include <gmock/gmock.h>

using namespace vossik;
using namespace std::chrono_literals;

TEST(NetworkTools, ReadWhatPingSaysInAnyLanguage) {
    // The order of preference shows in the rows. An English time field wins over the average, so
    // the first row gives 23 and not 31. Without that field the average wins over the single
    // reply, 15 and not 12 in the Chinese and Russian rows. A reply without a summary gives its
    // own time, and <1ms counts as 1.
    const std::pair<const char16_t*, const char16_t*> cases[] = {
        {u"Reply from 1.1.1.1: bytes=32 time=23ms TTL=57\nAverage = 31ms", u"23"},
        {u"Reply from 192.168.0.1: bytes=32 time<1ms TTL=64", u"1"},
        {u"64 bytes from 1.1.1.1: icmp_seq=1 ttl=57 time=4.21 ms", u"4.21"},
        {u"Minimum = 20ms, Maximum = 25ms, Average = 23ms", u"23"},
        {u"来自 1.1.1.1 的回复: 字节=32 时间=12ms TTL=57\n最短 = 11ms，最长 = 18ms，平均 = 15ms", u"15"},
        {u"鏉ヨ嚜 1.1.1.1 鐨勫洖澶�: 鏃堕棿=12ms TTL=57", u"12"},
        {u"Antwort von 192.168.0.1: Bytes=32 Zeit<1ms TTL=64", u"1"},
        {u"Ответ от 1.1.1.1: число байт=32 время=12мс TTL=57\n"
         u"Минимальное = 11мсек, Максимальное = 18 мсек, Среднее = 15 мсек",
         u"15"},
        {u"Request timed out.", nullptr},
        {u"Ping-Anforderung konnte Host nicht finden", nullptr}};
    // A null pointer becomes a null QString, which equals the empty one that stands for no time,
    // so both kinds of rows share one comparison.
    for (const auto& [output, time] : cases)
        EXPECT_EQ(readPingTime(QString::fromUtf16(output)).value_or(QString()), QString::fromUtf16(time));
}

TEST(NetworkTools, NeverHandPingAHostThatReadsAsAnOption) {
    FakeCommandRunner commands;
    // The runner would report 1 ms for any command, so an empty result for -t can only come from
    // pingHost itself.
    commands.answer = [](const Command&) { return CommandResult{.standardOutput = "time=1ms"}; };
    for (const char16_t* host : {u"-t", u"/?"})
        EXPECT_FALSE(await(pingHost(commands, QString::fromUtf16(host))));
    EXPECT_TRUE(commands.commands.isEmpty());
    EXPECT_EQ(await(pingHost(commands, QStringLiteral("example.com"))), u"1");
    EXPECT_EQ(commands.commands[0].arguments.last(), u"example.com");
}

TEST(NetworkTools, AskNobodyForTheAddressOfAnAddress) {
    FakeClock clock;
    const Task<HostLookup> lookup = lookUpHost(clock, QStringLiteral("192.0.2.1"), 4s);
    // This is checked before anything is awaited: an address given as text must be answered at
    // once, without using the 4 seconds.
    EXPECT_TRUE(lookup.isFinished()) << "the search for its name may take seconds";
    EXPECT_EQ(await(lookup).addresses, QStringList(QStringLiteral("192.0.2.1")));
}

TEST(NetworkTools, FindTheAddressThatOthersInTheLocalNetworkCanReach) {
    using Addresses = QList<LocalAddress>;
    const auto at = [](const char16_t* adapter, const char16_t* address) {
        return LocalAddress{QString::fromUtf16(adapter), QString::fromUtf16(address)};
    };
    const LocalAddress wsl = at(u"vEthernet (WSL)", u"172.20.0.1"), tunnel = at(u"utun3", u"10.9.0.2");
    const std::pair<Addresses, const char16_t*> cases[] = {
        {{wsl, tunnel, at(u"Ethernet", u"169.254.3.4"), at(u"Wi-Fi", u"192.168.1.7")}, u"192.168.1.7"},
        {{wsl, tunnel}, u"172.20.0.1"},
        {{at(u"VirtualBox Host-Only Network", u"192.168.56.1"), at(u"Ethernet 2", u"192.168.1.7")},
         u"192.168.1.7"},
        {{wsl, at(u"tunnel0", u"10.0.0.5")}, u"10.0.0.5"}, // a name that only begins like one
        {{at(u"Ethernet", u"169.254.3.4")}, nullptr}};
    for (const auto& [addresses, expected] : cases)
        EXPECT_EQ(lanAddress(addresses).value_or(QString()), QString::fromUtf16(expected));
    // The second block runs from 172.16 to 172.31, so both of its ends are tried here and the
    // neighbours 172.15 and 172.32 below. A shortened address such as 10.1 does not count.
    for (const char16_t* address : {u"10.1.2.3", u"192.168.0.1", u"172.16.0.1", u"172.31.255.255"})
        EXPECT_TRUE(isPrivateIpv4(QString::fromUtf16(address)));
    for (const char16_t* address : {u"172.15.0.1", u"172.32.0.1", u"8.8.4.4", u"10.1"})
        EXPECT_FALSE(isPrivateIpv4(QString::fromUtf16(address)));
}

TEST(NetworkTools, SayWhyTheNameCacheStays) {
    FakeClock clock;
    FakeCommandRunner commands;
    // The message is in capitals because the search for it must ignore case, and its line end must
    // be gone from the reported output.
    commands.answer = [](const Command&) {
        return CommandResult{.exitCode = 1, .standardError = "The requested operation: ACCESS IS DENIED\r\n"};
    };
    const DnsFlushResult flush = await(flushDnsCache(clock, commands));
    EXPECT_FALSE(flush.isOk);
    EXPECT_TRUE(flush.needsElevation);
    EXPECT_EQ(flush.output, u"The requested operation: ACCESS IS DENIED");
}

// Goes on whenever somebody looks at it, so that no download takes no time.
class MovingClock final : public Clock {
public:
    std::chrono::system_clock::time_point now() const override { return {}; }
    std::chrono::nanoseconds steady() const override { return m_time += 1ms; }

private:
    void nextDueChanged() override {}

    // Mutable because steady() is const and still has to move the time on by 1 ms per reading.
    mutable std::chrono::nanoseconds m_time{};
};

TEST(NetworkTools, MeasureTheSpeedWithTheFirstServerThatServes) {
    HttpServer refusing(HttpServer::answer({}, "403 Forbidden"));
    // It promises 100000 bytes, sends four and hangs up, so the status alone looks like a success.
    HttpServer breaking([](QSslSocket& peer, const QByteArray&) {
        peer.write("HTTP/1.1 200 OK\r\nContent-Length: 100000\r\n\r\nsome");
        peer.disconnectFromHost();
    });
    HttpServer serving(HttpServer::answer(QByteArray(100'000, 'x')));
    MovingClock clock;
    // The speed test asks for the port through a lambda that refers to this variable, so a later
    // change applies to the next run of the same object.
    std::optional<quint16> proxy;
    SpeedTest test({.clock = clock,
                    .tls = []() -> Task<QSslConfiguration> { co_return QSslConfiguration(); },
                    .origins = {refusing.url(), breaking.url(), serving.url()},
                    .proxyPort = [&proxy] { return proxy; }});
    const SpeedTest::Texts texts{.refused = [](int status) { return QString::number(status); },
                                 .noData = QStringLiteral("none")};
    const SpeedTestResult direct = await(test.run(SpeedTestMode::quick, texts));
    // Exactly the bytes of the third server: the four from the broken download are not added.
    EXPECT_EQ(direct.bytes, 100'000);
    EXPECT_TRUE(refusing.requests[0].startsWith("GET /__down?bytes=8000000 "));
    EXPECT_TRUE(serving.requests[0].startsWith("GET /files/100Mb.dat "));

    // The serving server now plays the proxy. A client sends a proxy the whole address in the
    // request line, which is how the request is told from a direct one, and the first origin
    // itself still has only its request from the first run.
    proxy = serving.serverPort();
    await(test.run(SpeedTestMode::quick, texts));
    EXPECT_TRUE(serving.requests[1].startsWith("GET http://127.0.0.1:")) << "not through the connection";
    EXPECT_EQ(refusing.requests.size(), 1);
}

#include "api/api_host_resolver.h"
#include "api/name_resolver.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/seeded_random.h"

#include <QNetworkDatagram>
#include <QUdpSocket>
#include <gtest/gtest.h>

using namespace vossik;
using namespace std::chrono_literals;

namespace {

const QString host = QStringLiteral("api.example");

// A resource record of class IN.
QByteArray record(const QByteArray& owner, DnsType type, const QByteArray& data) {
    return owner + QByteArray::fromHex("00") + char(type) + QByteArray::fromHex("00010000003c00") +
           char(data.size()) + data;
}

QByteArray answerTo(QByteArray question, const QByteArrayList& records) {
    question[2] = '\x81';
    question[7] = char(records.size());
    return question + records.join();
}

QByteArray ipv4(const QString& address) {
    QByteArray bytes;
    for (const QString& part : address.split(u'.'))
        bytes += char(part.toInt());
    return bytes;
}

// Answers with IPv4 addresses, and tells that there are none of the other kind.
struct DnsServer {
    DnsServer(const QString& address, quint16 port, QStringList addresses)
        : addresses(std::move(addresses)) {
        socket.bind(QHostAddress(address), port);
        QObject::connect(&socket, &QUdpSocket::readyRead, &socket, [this] {
            while (socket.hasPendingDatagrams()) {
                const QNetworkDatagram question = socket.receiveDatagram();
                ++questions;
                QByteArrayList records;
                if (question.data().at(question.data().size() - 3) == char(DnsType::ipv4))
                    for (const QString& address : this->addresses)
                        records += record(QByteArray::fromHex("c00c"), DnsType::ipv4, ipv4(address));
                QByteArray answer = answerTo(question.data(), records);
                answer[3] = records.isEmpty() ? errorForNone : '\0';
                socket.writeDatagram(answer, question.senderAddress(), quint16(question.senderPort()));
            }
        });
    }
    QStringList addresses;
    QUdpSocket socket;
    int questions = 0;
    char errorForNone = 0; // some servers say that they failed
};

struct DnsOverHttpsServer : HttpClient {
    Task<HttpResponse> send(HttpRequest request) override {
        requests += request.url.toString();
        const bool isIpv4 = request.url.query().endsWith(u"type=1");
        co_return HttpResponse{.status = 200,
                               .body = isIpv4 ? R"({"Status":0,"Question":[{"name":"api.example","type":1}],
                                     "Answer":[{"name":"api.example","type":1,"TTL":100,"data":"1.2.3.4"}]})"
                                              : "{}"};
    }
    QStringList requests;
};

struct NamesTest : testing::Test {
    FakeClock clock;
    SeededRandom random{1};
    QStringList log;
    AirportConfig airport;
    QStringList systemAddresses{QStringLiteral("::1"), QStringLiteral("9.9.9.9")};
    int systemLookups = 0;
    std::optional<Completer<QList<QHostAddress>>> slowSystem;
    DnsServer first{QStringLiteral("127.0.0.1"), 0, {}};
    DnsServer second{QStringLiteral("127.0.0.2"), first.socket.localPort(), {}};
    DnsServer third{QStringLiteral("127.0.0.3"), first.socket.localPort(), {}};
    NameResolver resolver{airport,
                          clock,
                          random,
                          [this](const QString& line) { log += line; },
                          [this](const QString&) -> Task<QList<QHostAddress>> {
                              ++systemLookups;
                              if (slowSystem)
                                  return slowSystem->task();
                              const Completer<QList<QHostAddress>> found;
                              found.complete(
                                  QList<QHostAddress>(systemAddresses.begin(), systemAddresses.end()));
                              return found.task();
                          },
                          first.socket.localPort()};
    DnsOverHttpsServer http;
    ApiHostResolver apiResolver{[this](const QString& name) { return resolver.resolve(name); }, http,
                                QStringLiteral("192.0.2.1"), clock};

    void useServers(const QStringList& servers) {
        AirportProfile profile;
        profile.dnsList = servers;
        airport.setConfig(profile);
    }
    std::string resolve(const QString& name = host) {
        return await(resolver.resolve(name)).join(u' ').toStdString();
    }
};

} // namespace

TEST(DnsMessage, ReadsAddresses) {
    const QByteArray question = *dnsQuestion(0x1234, host, DnsType::ipv4);
    EXPECT_EQ(question.toHex(), "123401000001000000000000"
                                "03617069076578616d706c6500"
                                "00010001");
    EXPECT_EQ(dnsQuestion(1, QString(64, u'a'), DnsType::ipv4), std::nullopt);
    EXPECT_EQ(dnsQuestion(1, QStringLiteral("a..b"), DnsType::ipv4), std::nullopt);

    const QByteArray pointer = QByteArray::fromHex("c00c");
    const QByteArray labelsAndPointer = QByteArray::fromHex("0377777"
                                                            "7c010");
    const QByteArray ipv6 = QByteArray::fromHex("20010db8000000000000000000000001");
    const QByteArray whole = answerTo(
        question, {record(labelsAndPointer, DnsType::ipv4, ipv4(QStringLiteral("1.2.3.4"))),
                   record(QByteArray(1, '\0'), DnsType(5), "\x01x"), record(pointer, DnsType::ipv6, ipv6),
                   record(pointer, DnsType::ipv4, ipv4(QStringLiteral("1.2.3.4")))});
    EXPECT_EQ(readDnsAnswer(whole, 0x1234),
              (QStringList{QStringLiteral("1.2.3.4"), QStringLiteral("2001:db8::1")}));
    EXPECT_EQ(readDnsAnswer(whole, 0x1235), std::nullopt);
    QByteArray failed = whole;
    failed[3] = 3;
    EXPECT_EQ(readDnsAnswer(failed, 0x1234), QStringList());
    for (qsizetype size = 0; size < whole.size(); ++size)
        readDnsAnswer(QByteArray(whole.constData(), size), 0x1234);
}

TEST_F(NamesTest, BelievesWhatMostServersSay) {
    if (second.socket.state() != QUdpSocket::BoundState)
        GTEST_SKIP() << "Wine has each port only once, whatever the address";
    const QString a = QStringLiteral("1.1.1.1"), b = QStringLiteral("2.2.2.2"), c = QStringLiteral("3.3.3.3");
    const struct {
        QStringList answers[3];
        std::string expected;
        QString line;
    } cases[] = {
        {{{a, b}, {a}, {c}}, "1.1.1.1", {}},
        {{{a, b}, {b, a}, {c}}, "1.1.1.1 2.2.2.2", {}},
        {{{a}, {b}, {c}},
         "1.1.1.1 2.2.2.2 3.3.3.3",
         QStringLiteral("[NameResolver] No DNS majority for api.example across 3 servers; returning union")},
    };
    useServers(
        {QStringLiteral("127.0.0.1"), QStringLiteral(" 127.0.0.2"), QStringLiteral("127.0.0.3"), QString()});
    second.errorForNone = 2;
    for (const auto& c : cases) {
        first.addresses = c.answers[0];
        second.addresses = c.answers[1];
        third.addresses = c.answers[2];
        EXPECT_EQ(resolve(), c.expected);
        EXPECT_EQ(log.value(0), c.line);
        clock.advance(121s);
    }
    EXPECT_EQ(systemLookups, 0);

    // One server is silent, and two tell different things.
    useServers({QStringLiteral("127.0.0.1"), QStringLiteral("127.0.0.2"), QStringLiteral("127.0.0.9")});
    const Task<QStringList> lookup = resolver.resolve(QStringLiteral("API.example."));
    runUntil([this, before = second.questions] { return second.questions == before + 2; });
    settle();
    EXPECT_FALSE(lookup.isFinished());
    clock.advance(3s);
    EXPECT_EQ(await(lookup), (QStringList{a, b}));
    EXPECT_EQ(log.last(),
              QStringLiteral("[NameResolver] 2-way DNS disagreement for api.example; returning union"));
}

TEST_F(NamesTest, AsksTheSystemLastAndRemembers) {
    EXPECT_EQ(resolve(QStringLiteral("10.0.0.1")), "10.0.0.1");
    EXPECT_EQ(resolve(QStringLiteral("::1")), "::1");
    EXPECT_EQ(systemLookups, 0);
    EXPECT_EQ(resolve(), "9.9.9.9 ::1");
    clock.advance(119s);
    EXPECT_EQ(resolve(), "9.9.9.9 ::1");
    EXPECT_EQ(systemLookups, 1);
    clock.advance(1s);
    systemAddresses.clear();
    EXPECT_EQ(resolve(), "");
    EXPECT_EQ(resolve(), "");
    EXPECT_EQ(systemLookups, 2);
    clock.advance(3s);
    EXPECT_EQ(resolve(), "");
    EXPECT_EQ(systemLookups, 3);

    EXPECT_EQ(resolve(QStringLiteral("first.example")), "");
    for (int i = 0; i < 256; ++i)
        resolve(QStringLiteral("host%1.example").arg(i));
    const int before = systemLookups;
    resolve(QStringLiteral("host0.example"));
    EXPECT_EQ(systemLookups, before);
    resolve(QStringLiteral("first.example"));
    EXPECT_EQ(systemLookups, before + 1);
    resolver.forget();
    resolve(QStringLiteral("first.example"));
    EXPECT_EQ(systemLookups, before + 2);
}

TEST_F(NamesTest, AsksAgainInAnotherNetwork) {
    slowSystem.emplace();
    const Completer<QList<QHostAddress>> former = *slowSystem;
    const Task<QStringList> asked = apiResolver.lookup(host, 5s);
    slowSystem.reset();
    const auto expectAddresses = [this](const std::string& addresses) {
        EXPECT_EQ(resolve(), addresses);
        EXPECT_EQ(await(apiResolver.lookup(host, 5s)).join(u' ').toStdString(), addresses);
    };
    resolver.forget();
    apiResolver.forget();
    expectAddresses("9.9.9.9 ::1");
    former.complete({QHostAddress(QStringLiteral("10.0.0.1"))}); // that of a login page
    await(asked);
    expectAddresses("9.9.9.9 ::1");
}

TEST(DnsOverHttps, FollowsAliases) {
    const auto read = [](const char* answers, const char* rest = "") {
        const QByteArray body =
            QByteArray(R"({"Status":0,"TC":false,"Question":[{"name":"API.example.","type":1}],)") + rest +
            "\"Answer\":[" + answers + "]}";
        const DnsOverHttpsAnswer answer = readDnsOverHttps(body, host, DnsType::ipv4);
        return answer.addresses.join(u' ').toStdString() + " " + std::to_string(answer.timeToLive.count());
    };
    EXPECT_EQ(read(R"({"name":"b.example","type":1,"TTL":60,"data":"1.2.3.4"},
                      {"name":"a.example","type":5,"TTL":20.9,"data":"b.example."},
                      {"name":"api.example.","type":5,"TTL":90,"data":"A.example"},
                      {"name":"other.example","type":1,"TTL":1,"data":"5.6.7.8"},
                      {"name":"api.example","type":1,"TTL":1,"data":"198.19.0.1"},
                      {"name":"api.example","type":1,"TTL":1,"data":"::1"}, 7)"),
              "1.2.3.4 20");
    EXPECT_EQ(read(R"({"name":"api.example","type":1,"data":"1.2.3.4"})"), "1.2.3.4 0");
    EXPECT_EQ(read(R"({"name":"api.example","type":1,"TTL":900,"data":"1.2.3.4"})"), "1.2.3.4 300");
    EXPECT_EQ(read(R"({"name":"api.example","type":1,"TTL":1,"data":"1.2.3.4"})", R"("TC":true,)"), " 0");
    EXPECT_TRUE(readDnsOverHttps(R"({"Status":0,"Question":[{"name":"other","type":1}],
                                     "Answer":[{"name":"api.example","type":1,"data":"1.2.3.4"}]})",
                                 host, DnsType::ipv4)
                    .addresses.isEmpty());
    EXPECT_EQ(normaliseAddresses({QStringLiteral("198.18.0.1"), QStringLiteral("::ffff:198.19.0.1"),
                                  QStringLiteral("198.20.0.1"), QStringLiteral("x"), QStringLiteral("0:0::1"),
                                  QStringLiteral("::1")}),
              (QStringList{QStringLiteral("198.20.0.1"), QStringLiteral("::1")}));
}

TEST_F(NamesTest, FindsApiHostsWhereDnsLies) {
    const auto lookUp = [&](const QString& name) { return await(apiResolver.lookup(name, 5s)); };

    EXPECT_EQ(lookUp(host), (QStringList{QStringLiteral("9.9.9.9"), QStringLiteral("::1")}));
    EXPECT_TRUE(http.requests.isEmpty());
    clock.advance(301s);
    systemAddresses = {QStringLiteral("198.18.0.7")};
    EXPECT_EQ(lookUp(QStringLiteral("API.example..")), QStringList{QStringLiteral("1.2.3.4")});
    EXPECT_EQ(http.requests,
              (QStringList{QStringLiteral("https://192.0.2.1/dns-query?name=api.example&type=1"),
                           QStringLiteral("https://192.0.2.1/dns-query?name=api.example&type=28")}));
    clock.advance(99s);
    lookUp(host);
    EXPECT_EQ(http.requests.size(), 2);
    clock.advance(1s);
    lookUp(host);
    EXPECT_EQ(http.requests.size(), 4);
    EXPECT_TRUE(lookUp(QString(254, u'a')).isEmpty());
    EXPECT_TRUE(await(apiResolver.lookup(host, 0s)).isEmpty());
    EXPECT_EQ(http.requests.size(), 4);
}

#include "api/name_resolver.h"

#include "api/dns_message.h"
#include "base/async/flow.h"
#include "base/async/worker.h"
#include "base/regex.h"
#include "base/text.h"

#include <QHostInfo>
#include <QNetworkDatagram>
#include <QNetworkProxy>
#include <QUdpSocket>

namespace vossik {

namespace {

using namespace std::chrono_literals;

constexpr std::size_t mostKnown = 256;

void addNew(QStringList& list, const QStringList& more) {
    for (const QString& text : more)
        if (!list.contains(text))
            list += text;
}

} // namespace

NameResolver::NameResolver(AirportConfig& airport, Clock& clock, RandomSource& random, LogLine log,
                           SystemLookup systemLookup, quint16 dnsPort)
    : m_airport(airport)
    , m_clock(clock)
    , m_random(random)
    , m_log(std::move(log))
    , m_systemLookup(std::move(systemLookup))
    , m_dnsPort(dnsPort) {}

Task<QStringList> NameResolver::resolve(QString host) {
    static const QRegularExpression ipv4 = regex(u"^([0-9]{1,3}\\.){3}[0-9]{1,3}$");
    if (ipv4.match(host).hasMatch() || !QHostAddress(host).isNull())
        co_return QStringList{host};

    host = host.toLower();
    if (host.endsWith(u'.'))
        host.chop(1);
    QStringList servers;
    if (m_airport.current())
        for (const QString& server : m_airport.current()->dnsList)
            if (!trimmed(server).isEmpty())
                servers += trimmed(server);
    servers.removeDuplicates();
    servers.sort();
    const QString key = m_airport.effectiveAirportId() + u'|' + servers.join(u',') + u'|' + host;

    std::erase_if(m_known, [now = m_clock.steady()](const Known& known) { return known.end <= now; });
    const auto known = std::ranges::find(m_known, key, &Known::key);
    if (known != m_known.end())
        co_return known->addresses;
    if (const auto running = m_running.find(key); running != m_running.end())
        co_return co_await running->second;

    const int network = m_network;
    const Task<QStringList> lookup = lookUp(servers, host);
    m_running.insert_or_assign(key, lookup);
    const QStringList addresses = co_await lookup;
    if (network == m_network) {
        m_running.erase(key);
        remember(key, addresses);
    }
    co_return addresses;
}

void NameResolver::forget() {
    ++m_network;
    m_known.clear();
    m_running.clear();
}

Task<QStringList> NameResolver::lookUp(QStringList servers, QString host) {
    if (const QStringList addresses = co_await askAll(servers, host); !addresses.isEmpty())
        co_return addresses;
    QStringList ipv4, others;
    const auto found = co_await waitAtMost(m_clock, m_systemLookup(host), 5s);
    for (const QHostAddress& address : found.value_or(QList<QHostAddress>()))
        addNew(address.protocol() == QAbstractSocket::IPv4Protocol ? ipv4 : others, {address.toString()});
    co_return ipv4 + others;
}

// Not with Qt's own threads: the end of the program would wait for them, for as long as a name server is
// silent.
Task<QList<QHostAddress>> NameResolver::lookUpWithSystem(QString host) {
    return onWorker([host] { return QHostInfo::fromName(host).addresses(); });
}

Task<QStringList> NameResolver::askAll(QStringList servers, QString host) {
    std::vector<Task<QStringList>> asked;
    for (const QString& server : servers)
        asked.push_back(ask(server, host));
    QList<QStringList> answers;
    for (const Task<QStringList>& answer : asked)
        if (const QStringList addresses = co_await answer; !addresses.isEmpty())
            answers += addresses;
    co_return combine(answers, host);
}

// Asks one server for both kinds of addresses.
Task<QStringList> NameResolver::ask(QString server, QString host) {
    struct Question {
        DnsType type;
        std::uint16_t id;
        std::optional<QStringList> addresses;
    };
    Question questions[] = {{DnsType::ipv4, std::uint16_t(m_random.below(0x10000)), {}},
                            {DnsType::ipv6, std::uint16_t(m_random.below(0x10000)), {}}};
    const QHostAddress address(server);
    const Completer<> answered;
    QUdpSocket socket;
    socket.setProxy(QNetworkProxy::NoProxy);
    QObject::connect(&socket, &QUdpSocket::readyRead, &socket, [&] {
        while (socket.hasPendingDatagrams()) {
            const QNetworkDatagram datagram = socket.receiveDatagram();
            if (datagram.senderPort() != m_dnsPort || datagram.senderAddress() != address)
                continue;
            for (Question& question : questions)
                if (const auto addresses = readDnsAnswer(datagram.data(), question.id);
                    addresses && (!question.addresses || question.addresses->isEmpty()))
                    question.addresses = addresses;
        }
        // "No address" may be a lie that outran the truth, so it counts only beside an address of the other
        // kind.
        const bool areAllAnswered = std::ranges::all_of(
            questions, [](const Question& question) { return question.addresses.has_value(); });
        const bool hasAddress = std::ranges::any_of(questions, [](const Question& question) {
            return question.addresses && !question.addresses->isEmpty();
        });
        if (areAllAnswered && hasAddress)
            answered.complete();
    });
    if (!socket.bind(QHostAddress(QHostAddress::AnyIPv4), 0))
        co_return QStringList();
    for (const Question& question : questions) {
        const std::optional<QByteArray> message = dnsQuestion(question.id, host, question.type);
        if (!message || socket.writeDatagram(*message, address, m_dnsPort) < 0)
            co_return QStringList();
    }
    co_await waitAtMost(m_clock, answered.task(), 3s);
    co_return questions[0].addresses.value_or(QStringList()) + questions[1].addresses.value_or(QStringList());
}

// What most servers say, so that one that lies does not decide. None of the answers is empty.
QStringList NameResolver::combine(const QList<QStringList>& answers, const QString& host) const {
    QStringList all;
    for (const QStringList& answer : answers)
        addNew(all, answer);
    QStringList agreed;
    for (const QString& address : all)
        if (std::ranges::count_if(answers, [&](const QStringList& answer) {
                return answer.contains(address);
            }) > answers.size() / 2)
            agreed += address;
    if (!agreed.isEmpty() || answers.isEmpty())
        return agreed;
    log(answers.size() == 2 ? QStringLiteral("2-way DNS disagreement for %1; returning union").arg(host)
                            : QStringLiteral("No DNS majority for %1 across %2 servers; returning union")
                                  .arg(host, QString::number(answers.size())));
    return all;
}

void NameResolver::remember(const QString& key, const QStringList& addresses) {
    if (m_known.size() >= mostKnown)
        m_known.erase(m_known.begin());
    m_known.push_back({key, addresses, m_clock.steady() + (addresses.isEmpty() ? 3s : 120s)});
}

} // namespace vossik

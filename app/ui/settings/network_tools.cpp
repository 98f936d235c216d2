#include "ui/settings/network_tools.h"

#include "base/async/worker.h"
#include "base/error.h"
#include "base/text.h"
#include "ui/common/latin_digits.h"

#include <numeric>

namespace vossik {

using namespace std::chrono_literals;

namespace {

QString line(const QString& label, const QString& value) {
    return label + QStringLiteral(": ") + value;
}

QString joined(const QStringList& values, const QString& otherwise) {
    return values.isEmpty() ? otherwise : values.join(QStringLiteral(", "));
}

QString kindText(NetworkKind kind, const AppLocalizations& strings) {
    switch (kind) {
    case NetworkKind::wifi:
        return strings.networkTypeWifi();
    case NetworkKind::ethernet:
        return strings.networkTypeEthernet();
    case NetworkKind::mobile:
        return strings.networkTypeMobile();
    case NetworkKind::vpn:
        return strings.networkTypeVpn();
    case NetworkKind::bluetooth:
        return strings.networkTypeBluetooth();
    case NetworkKind::none:
    case NetworkKind::other:
        break;
    }
    return strings.other();
}

Task<QStringList> listLocalAddresses() {
    QStringList addresses;
    for (const LocalAddress& address : co_await onWorker(readLocalAddresses))
        addresses += address.address;
    addresses.removeDuplicates();
    addresses.sort();
    co_return addresses;
}

QString milliseconds(double time, int decimals = 0) {
    return QString::number(time, 'f', decimals) + QStringLiteral(" ms");
}

double average(const QList<std::int64_t>& times) {
    return double(std::accumulate(times.begin(), times.end(), std::int64_t(0))) / double(times.size());
}

} // namespace

ScopedTaskOf<QString> diagnoseNetwork(ToolSectionCard* card, NetworkTools tools) {
    const Task<QStringList> addresses = listLocalAddresses();
    const Task<HostLookup> lookup = lookUpHost(tools.clock, testDomain.toString(), 4s);
    const Task<std::optional<QString>> outside = lookupPublicIp(tools.http, tools.addressSource);
    const QStringList local = co_await addresses;
    const HostLookup found = co_await lookup;
    const std::optional<QString> address = co_await outside;

    const AppLocalizations& strings = card->strings();
    const QString none = strings.notDetected();
    QStringList kinds;
    for (const NetworkKind kind : tools.readConnectivity())
        if (kind != NetworkKind::none)
            kinds += kindText(kind, strings);
    kinds.removeDuplicates();
    const QString dns =
        found.addresses.isEmpty()
            ? strings.failedWithDetail(found.error.isEmpty() ? none : found.error)
            : QStringLiteral("%1 (%2 ms)").arg(joined(found.addresses, none)).arg(found.time.count());
    const QDateTime now = utcDateTime(tools.clock.now()).toLocalTime();
    co_return QStringList{line(strings.networkType(), joined(kinds, none)),
                          line(strings.localIpv4(), joined(local, none)),
                          line(strings.publicIp(), address.value_or(strings.fetchFailed())),
                          line(strings.dnsTestExample(), dns),
                          line(strings.diagnosisTime(), now.toString(QStringLiteral("yyyy-MM-dd HH:mm:ss")))}
        .join(u'\n');
}

ScopedTaskOf<QString> checkWifi(ToolSectionCard* card, NetworkTools tools) {
    const std::vector<NetworkKind> networks = tools.readConnectivity();
    if (std::ranges::find(networks, NetworkKind::wifi) == networks.end())
        co_return card->strings().notWifiConnection();
    const Task<QStringList> addresses = listLocalAddresses();
    const Task<HostLookup> lookup = lookUpHost(tools.clock, testDomain.toString(), 10s);
    const Task<std::optional<QString>> outside = lookupPublicIp(tools.http, tools.addressSource);
    const QStringList local = co_await addresses;
    const bool hasDns = !(co_await lookup).addresses.isEmpty();
    const std::optional<QString> address = co_await outside;

    const int score = (address ? 100 : 80) - (hasDns ? 0 : 20) -
                      (local.isEmpty()                              ? 20
                       : std::ranges::none_of(local, isPrivateIpv4) ? 30
                                                                    : 0);
    const AppLocalizations& strings = card->strings();
    const QString rating = score >= 85   ? strings.riskLow()
                           : score >= 65 ? strings.riskMedium()
                                         : strings.riskHigh();
    co_return QStringList{line(strings.riskRating(), QStringLiteral("%1 (%2/100)").arg(rating).arg(score)),
                          line(strings.localAddress(), joined(local, strings.notDetected())),
                          line(strings.publicAddress(), address.value_or(strings.fetchFailed())),
                          line(strings.dnsAvailable(), hasDns ? strings.yes() : strings.no()),
                          {},
                          strings.wifiRecommendations() + u':',
                          strings.wifiTipAvoidOpenWifi(),
                          strings.wifiTipEnableProxy(),
                          strings.wifiTipDisableAutoJoin(),
                          strings.wifiTipKeepUpdated()}
        .join(u'\n');
}

ScopedTaskOf<QString> measureSpeed(ToolSectionCard* card, SpeedTest* test, SpeedTestMode mode) {
    const AppLocalizations& strings = card->strings();
    const SpeedTest::Texts texts{.refused =
                                     [&strings](int status) {
                                         return strings.speedTestRequestFailed(
                                             QStringLiteral("HTTP %1").arg(status));
                                     },
                                 .noData = strings.speedTestInsufficientData()};
    QString error;
    try {
        const SpeedTestResult result = co_await test->run(mode, texts);
        const auto number = [](double value) { return QString::number(value, 'f', 2); };
        const QString modeText = mode == SpeedTestMode::quick      ? strings.speedModeQuick()
                                 : mode == SpeedTestMode::standard ? strings.speedModeStandard()
                                                                   : strings.speedModeAccurate();
        co_return QStringList{line(strings.modeLabel(), modeText),
                              line(strings.downloadSpeed(), number(result.mbps()) + QStringLiteral(" Mbps")),
                              line(strings.downloadedData(),
                                   number(double(result.bytes) / 1024 / 1024) + QStringLiteral(" MB")),
                              line(strings.elapsed(), number(result.seconds) + QStringLiteral(" s")),
                              line(strings.host(), result.host)}
            .join(u'\n');
    } catch (const Error& failure) {
        error = failure.text();
    }
    co_return strings.speedTestFailed(error);
}

ScopedTaskOf<QString> lookUpDomain(ToolSectionCard* card, NetworkTools tools, QString domain) {
    domain = trimmed(domain);
    if (domain.isEmpty())
        co_return card->strings().enterDomain();
    const HostLookup found = co_await lookUpHost(tools.clock, domain, 5s);
    const AppLocalizations& strings = card->strings();
    if (found.addresses.isEmpty())
        co_return strings.dnsLookupFailed(found.error);
    co_return QStringList{line(strings.domain(), domain), line(strings.result(), joined(found.addresses, {})),
                          line(strings.elapsed(), milliseconds(double(found.time.count())))}
        .join(u'\n');
}

ScopedTaskOf<QString> forgetDomains(ToolSectionCard* card, NetworkTools tools, QString domain) {
    const DnsFlushResult flush = co_await flushDnsCache(tools.clock, tools.commands);
    const AppLocalizations& strings = card->strings();
    const QString detail = flush.output.isEmpty() ? strings.notDetected() : flush.output;
    QStringList lines{
        line(strings.command(), flush.command),
        line(strings.result(), flush.isOk ? strings.dnsCacheFlushed() : strings.dnsCacheFlushFailed(detail))};
    if (flush.needsElevation)
        lines += strings.adminPrivilegesTip();
    if (flush.isOk) {
        domain = trimmed(domain);
        if (domain.isEmpty())
            domain = testDomain.toString();
        const HostLookup found = co_await lookUpHost(tools.clock, domain, 5s);
        lines += line(domain, found.addresses.isEmpty() ? strings.dnsLookupFailed(found.error)
                                                        : joined(found.addresses, {}));
    }
    co_return lines.join(u'\n');
}

ScopedTaskOf<QString> ping(ToolSectionCard* card, NetworkTools tools, QString host) {
    constexpr int attempts = 4;
    host = trimmed(host);
    if (host.isEmpty())
        co_return card->strings().hostRequired();
    card->setOutput(QStringLiteral("Ping %1 ...").arg(host));
    if (const std::optional<QString> time = co_await pingHost(tools.commands, host))
        co_return card->strings().pingSucceeded(host, *time + QStringLiteral(" ms"));

    const HostLookup found = co_await lookUpHost(tools.clock, host, 3s);
    QString text = QStringLiteral("PING %1 (%2): TCP/443").arg(host, found.addresses.value(0, host));
    QList<std::int64_t> times;
    for (int i = 0; i < attempts; ++i) {
        if (i > 0)
            co_await tools.clock.sleep(500ms);
        const TcpProbeResult probe = co_await tcpProbe(tools.clock, host, 443);
        if (probe.isOk)
            times += probe.time.count();
        text +=
            QStringLiteral("\ntcp_seq=%1: ").arg(i) +
            (probe.isOk ? QStringLiteral("time=%1 ms").arg(probe.time.count()) : QStringLiteral("timeout"));
        card->setOutput(text);
    }
    text +=
        QStringLiteral("\n--- %1 ping statistics ---\n%2 packets transmitted, %3 received, %4% packet loss")
            .arg(host, QString::number(attempts), QString::number(times.size()),
                 QString::number((attempts - times.size()) * 100 / attempts));
    if (!times.isEmpty()) {
        const auto [least, most] = std::ranges::minmax(times);
        text +=
            QStringLiteral("\nrtt min/avg/max = %1/%2/%3 ms")
                .arg(QString::number(least), QString::number(average(times), 'f', 1), QString::number(most));
    }
    co_return text;
}

ScopedTaskOf<QString> tcping(ToolSectionCard* card, NetworkTools tools, QString host, QString port) {
    constexpr int attempts = 3;
    host = trimmed(host);
    bool isNumber = false;
    const int number = withLatinDigits(trimmed(port)).toInt(&isNumber);
    if (host.isEmpty() || !isNumber || number < 1 || number > 65535)
        co_return card->strings().enterValidHostPort();
    QList<std::int64_t> times;
    QStringList failures;
    for (int i = 0; i < attempts; ++i) {
        const TcpProbeResult probe = co_await tcpProbe(tools.clock, host, quint16(number));
        if (probe.isOk)
            times += probe.time.count();
        else
            failures += probe.message;
    }
    const AppLocalizations& strings = card->strings();
    if (times.isEmpty())
        co_return strings.tcpingFailed(failures.join(QStringLiteral(" | ")));
    const auto [least, most] = std::ranges::minmax(times);
    co_return QStringList{line(strings.target(), QStringLiteral("%1:%2").arg(host).arg(number)),
                          strings.pingSuccessCount(QString::number(times.size()), QString::number(attempts)),
                          line(strings.statMin(), milliseconds(double(least))),
                          line(strings.statAvg(), milliseconds(average(times), 1)),
                          line(strings.statMax(), milliseconds(double(most)))}
        .join(u'\n');
}

} // namespace vossik

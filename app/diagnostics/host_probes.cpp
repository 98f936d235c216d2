#include "diagnostics/host_probes.h"

#include "base/async/flow.h"
#include "base/async/worker.h"
#include "base/regex.h"
#include "base/text.h"
#include "diagnostics/system_tools.h"

#include <QHostInfo>
#include <QNetworkProxy>
#include <QTcpSocket>

namespace vossik {

using namespace std::chrono_literals;

static std::chrono::milliseconds since(const Clock& clock, std::chrono::nanoseconds start) {
    return std::chrono::duration_cast<std::chrono::milliseconds>(clock.steady() - start);
}

Task<HostLookup> lookUpHost(Clock& clock, QString host, std::chrono::milliseconds limit) {
    // The system would look for its name, which may take seconds.
    if (const QHostAddress address(host); !address.isNull())
        co_return HostLookup{.addresses = {address.toString()}};
    const std::chrono::nanoseconds start = clock.steady();
    const auto found =
        co_await waitAtMost(clock, onWorker([host] { return QHostInfo::fromName(host); }), limit);
    HostLookup lookup{.time = since(clock, start)};
    if (!found) {
        lookup.error = QStringLiteral("timeout");
        co_return lookup;
    }
    for (const QHostAddress& address : found->addresses())
        lookup.addresses += address.toString();
    lookup.addresses.removeDuplicates();
    if (lookup.addresses.isEmpty())
        lookup.error = found->errorString();
    co_return lookup;
}

Task<TcpProbeResult> tcpProbe(Clock& clock, QString host, quint16 port) {
    constexpr std::chrono::milliseconds limit = 4s;
    const std::chrono::nanoseconds start = clock.steady();
    const HostLookup lookup = co_await lookUpHost(clock, host, limit);
    TcpProbeResult probe{.message = lookup.error};
    // Side by side: a network without a way for IPv6 may swallow what is sent there.
    const Completer<> decided;
    std::vector<std::unique_ptr<QTcpSocket>> sockets;
    qsizetype failures = 0;
    for (const QString& address : lookup.addresses) {
        QTcpSocket* socket = sockets.emplace_back(std::make_unique<QTcpSocket>()).get();
        socket->setProxy(QNetworkProxy::NoProxy);
        QObject::connect(socket, &QAbstractSocket::connected, [&probe, &decided] {
            probe.isOk = true;
            decided.complete();
        });
        QObject::connect(socket, &QAbstractSocket::errorOccurred, [&, socket] {
            probe.message = socket->errorString();
            if (++failures == lookup.addresses.size())
                decided.complete();
        });
        socket->connectToHost(QHostAddress(address), port);
    }
    if (!sockets.empty() && !co_await waitAtMost(clock, decided.task(), limit - since(clock, start)))
        probe.message = QStringLiteral("timeout");
    if (probe.isOk)
        probe.message.clear();
    probe.time = since(clock, start);
    co_return probe;
}

std::optional<QString> readPingTime(const QString& output) {
    // The second word is Chinese that was read in the wrong code page.
    static const QRegularExpression answer =
        regex(u"(?:time|鏃堕棿)\\s*[<=>锛?=]?\\s*([0-9]+(?:\\.[0-9]+)?)\\s*ms");
    // In any other language the last time, which is the average, if ping tells one. Some write the unit in
    // Cyrillic letters.
    static const QRegularExpression last = regex(u"[\\s\\S]*[=<]\\s*([0-9]+(?:\\.[0-9]+)?)\\s*(?:ms|мс)");
    for (const QRegularExpression& form : {answer, last})
        if (const QRegularExpressionMatch match = form.match(output); match.hasMatch())
            return match.captured(1);
    return std::nullopt;
}

// What both outputs of a program say together.
static QString outputOf(const CommandResult& result) {
    return trimmed(trimmed(systemText(result.standardOutput)) + u'\n' +
                   trimmed(systemText(result.standardError)));
}

Task<std::optional<QString>> pingHost(CommandRunner& commands, QString host) {
    // Ping would read it as an option.
    if (host.startsWith(u'-') || host.startsWith(u'/'))
        co_return std::nullopt;
    Command command = pingCommand(host);
    command.timeLimit = 12s;
    try {
        co_return readPingTime(outputOf(co_await commands.runChildProcess(command)));
    } catch (const CommandFailure&) {
        // There is no such program here; the caller has other ways.
    }
    co_return std::nullopt;
}

Task<DnsFlushResult> flushDnsCache(Clock& clock, CommandRunner& commands) {
    constexpr std::chrono::milliseconds limit = 8s;
    Command command = flushDnsCommand();
    command.timeLimit = limit;
    DnsFlushResult flush{.command = command.program + u' ' + command.arguments.join(u' ')};
    const std::chrono::nanoseconds start = clock.steady();
    try {
        const CommandResult result = co_await commands.runChildProcess(command);
        const bool isLate = since(clock, start) >= limit;
        flush.isOk = !isLate && result.exitCode == 0;
        flush.output = isLate ? QStringLiteral("timeout") : outputOf(result);
    } catch (const CommandFailure& failure) {
        flush.output = failure.text();
    }
    const QString output = flush.output.toLower();
    flush.needsElevation = std::ranges::any_of(
        std::initializer_list<QStringView>{u"access is denied", u"permission denied",
                                           u"operation not permitted", u"requires elevation",
                                           u"run as administrator", u"not permitted"},
        [&output](QStringView refusal) { return output.contains(refusal); });
    co_return flush;
}

} // namespace vossik

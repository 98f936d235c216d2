#include "tunnel/tun_bypass.h"

#include "base/fake_address.h"
#include "base/text.h"

#include <QHostAddress>
#include <QUrl>
#include <algorithm>
#include <optional>

namespace vossik {

namespace {

std::optional<quint32> ipv4(const QString& text) {
    // Qt also takes short forms such as "1.2".
    const QHostAddress address(text);
    return text.count(u'.') == 3 && address.protocol() == QAbstractSocket::IPv4Protocol
               ? std::optional(address.toIPv4Address())
               : std::nullopt;
}

std::optional<int> prefixLength(const QString& text, int longest) {
    const std::optional<std::int64_t> length = parseInteger(text);
    return length && *length >= 0 && *length <= longest ? std::optional(int(*length)) : std::nullopt;
}

quint32 network(quint32 address, int prefix) {
    return prefix == 0 ? 0 : address & (0xFFFF'FFFF << (32 - prefix));
}

// The address in "8.8.8.8", "[::1]" or "tls://8.8.8.8:853"; empty when there is none.
QString addressIn(const QString& entry) {
    const QString text = trimmed(entry);
    if (const QString address = TunBypass::stripBrackets(text); TunBypass::isAddress(address))
        return address;
    const QUrl url(text.contains(QStringLiteral("://")) ? text : QStringLiteral("dns://") + text);
    const QString host = TunBypass::stripBrackets(url.host());
    return TunBypass::isAddress(host) ? host : QString();
}

} // namespace

TunBypass::TunBypass(Servers userDnsServers, Servers airportDnsServers, LogLine log)
    : m_userDnsServers(std::move(userDnsServers))
    , m_airportDnsServers(std::move(airportDnsServers))
    , m_log(std::move(log)) {}

QStringList TunBypass::dnsBypassAddresses() const {
    QStringList addresses;
    for (const char* resolver : {"223.5.5.5", "223.6.6.6", "119.29.29.29", "182.254.116.116", "180.76.76.76",
                                 "120.53.53.53", "1.1.1.1", "1.0.0.1", "8.8.8.8", "8.8.4.4"})
        addresses += QString::fromLatin1(resolver);
    for (const QString& entry : m_userDnsServers() + m_airportDnsServers())
        if (const QString address = addressIn(entry); !address.isEmpty() && !isFakeIp(address))
            addresses = together(addresses, {address});
    m_log(QStringLiteral("[NativeCore] Native desktop TUN DNS bypass IPs: ") + shownList(addresses));
    return addresses;
}

QStringList TunBypass::normalise(const QStringList& entries, const QString& source) const {
    QStringList kept;
    QStringList fake;
    QStringList others;
    for (const QString& given : entries) {
        const QString entry = trimmed(given);
        if (entry.isEmpty())
            continue;
        QStringList& group = isFakeIp(entry) ? fake : isAddressOrCidr(entry) ? kept : others;
        group = together(group, {entry});
    }
    if (!fake.isEmpty())
        m_log(QStringLiteral("[NativeCore] Dropped fake-IP bypass entries from %1: %2 (range=198.18.0.0/15)")
                  .arg(source, shownList(fake)));
    if (!others.isEmpty())
        m_log(QStringLiteral("[NativeCore] Dropped non-address bypass entries from %1: %2")
                  .arg(source, shownList(others)));
    return kept;
}

QStringList TunBypass::filterForCore(const QStringList& entries, const QString& source) const {
    QStringList kept;
    QStringList privateOnes;
    for (const QString& entry : normalise(entries, source))
        (isPrivateRangeEntry(entry) ? privateOnes : kept) += entry;
    if (!privateOnes.isEmpty())
        m_log(QStringLiteral("[NativeCore] Dropped private-range bypass entries from %1: %2 (covered by the "
                             "session private CIDR bypass)")
                  .arg(source, shownList(privateOnes)));
    kept.removeIf([](const QString& entry) { return !isIpv4(entry); });
    return kept;
}

bool TunBypass::isFakeIp(const QString& text) {
    const std::optional<quint32> address = ipv4(text);
    return address && isFakeIpAddress(QHostAddress(*address));
}

bool TunBypass::isIpv4(const QString& text) {
    return ipv4(text).has_value();
}

bool TunBypass::isAddress(const QString& text) {
    return isIpv4(text) || QHostAddress(text).protocol() == QAbstractSocket::IPv6Protocol;
}

bool TunBypass::isAddressOrCidr(const QString& text) {
    const QStringList parts = trimmed(text).split(u'/');
    const QString address = stripBrackets(parts[0]);
    if (parts.size() > 2 || !isAddress(address))
        return false;
    return parts.size() == 1 || prefixLength(parts[1], isIpv4(address) ? 32 : 128);
}

bool TunBypass::isPrivateRangeEntry(const QString& text) {
    struct Range {
        quint32 network;
        int prefix;
    };
    constexpr Range ranges[] = {{0x0A00'0000, 8},   // 10.0.0.0
                                {0xAC10'0000, 12},  // 172.16.0.0
                                {0xC0A8'0000, 16},  // 192.168.0.0
                                {0xA9FE'0000, 16},  // 169.254.0.0
                                {0x6440'0000, 10}}; // 100.64.0.0
    const qsizetype slash = text.indexOf(u'/');
    const std::optional<quint32> address = ipv4(stripBrackets(slash < 0 ? text : text.left(slash)));
    const std::optional<int> prefix = slash < 0 ? 32 : prefixLength(text.mid(slash + 1), 32);
    return address && prefix && std::ranges::any_of(ranges, [&](const Range& range) {
               return *prefix >= range.prefix && network(*address, range.prefix) == range.network;
           });
}

QString TunBypass::stripBrackets(const QString& text) {
    const QString bare = trimmed(text);
    return bare.size() >= 2 && bare.startsWith(u'[') && bare.endsWith(u']') ? bare.sliced(1, bare.size() - 2)
                                                                            : bare;
}

QStringList together(QStringList first, const QStringList& second) {
    for (const QString& entry : second)
        if (!first.contains(entry))
            first += entry;
    return first;
}

QStringList without(const QStringList& list, const QStringList& removed) {
    QStringList rest = list;
    rest.removeIf([&removed](const QString& entry) { return removed.contains(entry); });
    return rest;
}

QString shownList(const QStringList& list) {
    return u'[' + list.join(QStringLiteral(", ")) + u']';
}

} // namespace vossik

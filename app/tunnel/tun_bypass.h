// Which addresses may go past the tunnel: the rules for the list that the core gets.
#pragma once

#include "base/log_line.h"

#include <QStringList>

namespace vossik {

class TunBypass {
public:
    // Both give name servers as the settings hold them: addresses, or URLs with one.
    using Servers = std::function<QStringList()>;
    TunBypass(Servers userDnsServers, Servers airportDnsServers, LogLine log);

    // Public resolvers, then those of the user and the airport.
    QStringList dnsBypassAddresses() const;

    // Addresses and networks alone, each once. `source` names the list in the log.
    QStringList normalise(const QStringList& entries, const QString& source) const;
    // What the core takes: public IPv4 addresses.
    QStringList filterForCore(const QStringList& entries, const QString& source) const;

    // 198.18.0.0/15 lies inside the tunnel: an entry there would loop.
    static bool isFakeIp(const QString& text);
    static bool isAddress(const QString& text);
    static bool isIpv4(const QString& text);
    static bool isAddressOrCidr(const QString& text);
    // Within a private range, which the core leaves out of the tunnel by itself.
    static bool isPrivateRangeEntry(const QString& text);
    static QString stripBrackets(const QString& text);

private:
    const Servers m_userDnsServers;
    const Servers m_airportDnsServers;
    const LogLine m_log;
};

// The first list with what the second has more.
QStringList together(QStringList first, const QStringList& second);
QStringList without(const QStringList& list, const QStringList& removed);
// "[1.1.1.1, 8.8.8.8]"
QString shownList(const QStringList& list);

} // namespace vossik

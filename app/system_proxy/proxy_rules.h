// Tells whether a proxy setting is our own, and which addresses never go through the proxy.
#pragma once

#include "system_proxy/system_proxy.h"

namespace vossik {

struct ProxyServerString {
    struct Endpoint {
        QString host; // in small letters
        int port;

        bool operator==(const Endpoint&) const = default;
    };

    // Out of "http=127.0.0.1:21081;socks=localhost:21080"; what has no port is left out.
    static QList<Endpoint> parseEndpoints(QStringView text);
    // Only when it names no other proxy beside ours.
    static bool pointsToOwnedProxy(QStringView text, LocalPorts ports);
};

bool isLoopbackHost(QStringView host);
// The connection uses our proxy now.
bool pointsToOwnedProxy(const WinInetConnectionConfig& config, LocalPorts ports);

struct BypassList {
    // Without the port; empty for what has no place in the list, such as an IPv6 address.
    static QString normalizeEntry(QStringView entry);
    // Our own entries: local networks, the connectivity checks of systems and browsers, and the hosts of
    // `urls`.
    static QStringList withDefaults(const QStringList& urls);
    // The user's entries first, in their order and spelling, then ours; each once.
    static QString merge(QStringView existing, const QStringList& urls);
    static QString removeOwnedEntries(QStringView existing, const QStringList& urls);
    // As only this client writes it.
    static bool hasOwnedEntries(const QString& existing);
};

struct MacBypassDomains {
    static QStringList parseOutput(QStringView text);
    // None when both name the same domains, else what differs.
    static std::optional<QString> ownershipMismatch(const QStringList& live, const QStringList& owned);
};

} // namespace vossik

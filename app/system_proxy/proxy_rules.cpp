#include "system_proxy/proxy_rules.h"

#include "base/text.h"

#include <QSet>
#include <QUrl>

namespace vossik {

namespace {

// Keeps texts in their order, each once whatever its letter case.
class DistinctTexts {
public:
    void add(const QString& text) {
        if (!text.isEmpty() && !m_known.contains(text.toLower())) {
            m_known.insert(text.toLower());
            m_texts += text;
        }
    }
    // So that it is never added.
    void exclude(const QString& text) { m_known.insert(text.toLower()); }
    const QStringList& texts() const { return m_texts; }

private:
    QSet<QString> m_known;
    QStringList m_texts;
};

QStringList defaultBypassEntries() {
    QStringList entries{
        QStringLiteral("<local>"),
        QStringLiteral("localhost"),
        QStringLiteral("127.*"),
        QStringLiteral("edge.microsoft.com"),
        QStringLiteral("www.msftconnecttest.com"),
        QStringLiteral("ipv6.msftconnecttest.com"),
        QStringLiteral("www.msftncsi.com"),
        QStringLiteral("ipv6.msftncsi.com"),
        QStringLiteral("dns.msftncsi.com"),
        QStringLiteral("connectivitycheck.gstatic.com"),
        QStringLiteral("clients1.google.com"),
        QStringLiteral("clients3.google.com"),
        QStringLiteral("detectportal.firefox.com"),
        QStringLiteral("captive.apple.com"),
        QStringLiteral("gsp1.apple.com"),
        QStringLiteral("activity.windows.com"),
        QStringLiteral("edge.activity.windows.com"),
        QStringLiteral("settings-win.data.microsoft.com"),
        QStringLiteral("connectivitycheck.android.com"),
        QStringLiteral("10.*"),
        QStringLiteral("192.168.*"),
    };
    for (int second = 16; second < 32; ++second)
        entries += QStringLiteral("172.%1.*").arg(second);
    return entries << QStringLiteral("169.254.*") << QStringLiteral("100.64.*");
}

} // namespace

QList<ProxyServerString::Endpoint> ProxyServerString::parseEndpoints(QStringView text) {
    QList<Endpoint> endpoints;
    for (QStringView entry : text.split(u';')) {
        entry = trimmedView(entry.mid(entry.indexOf(u'=') + 1));
        if (entry.isEmpty())
            continue;
        const QUrl url(entry.contains(u"://") ? entry.toString()
                                              : QStringLiteral("proxy://") + entry.toString());
        if (url.isValid() && !url.host().isEmpty() && url.port() >= 0)
            endpoints += {url.host().toLower(), url.port()};
    }
    return endpoints;
}

bool ProxyServerString::pointsToOwnedProxy(QStringView text, LocalPorts ports) {
    const QList<Endpoint> endpoints = parseEndpoints(text);
    return !endpoints.isEmpty() && std::ranges::all_of(endpoints, [ports](const Endpoint& endpoint) {
        return isLoopbackHost(endpoint.host) && (endpoint.port == ports.http || endpoint.port == ports.socks);
    });
}

bool isLoopbackHost(QStringView host) {
    const QString name = host.toString().toLower();
    return name == u"127.0.0.1" || name == u"localhost" || name == u"::1" || name == u"[::1]";
}

bool pointsToOwnedProxy(const WinInetConnectionConfig& config, LocalPorts ports) {
    return (config.flags & WinInetConnectionConfig::proxy) &&
           ProxyServerString::pointsToOwnedProxy(config.server, ports);
}

QString BypassList::normalizeEntry(QStringView entry) {
    const QString text = trimmed(entry);
    // With a scheme it is for that scheme alone: "ftp://*" is not "*".
    if ((text.startsWith(u'<') && text.endsWith(u'>')) || text.contains(u"://"))
        return text;
    const auto colons = text.count(u':');
    if (colons > 1)
        return {};
    return colons == 1 ? trimmed(text.left(text.indexOf(u':'))) : text;
}

QStringList BypassList::withDefaults(const QStringList& urls) {
    DistinctTexts entries;
    for (const QString& entry : defaultBypassEntries())
        entries.add(entry);
    for (const QString& url : urls)
        entries.add(trimmed(QUrl(url).host()));
    return entries.texts();
}

QString BypassList::merge(QStringView existing, const QStringList& urls) {
    DistinctTexts entries;
    for (const QStringView entry : existing.split(u';'))
        entries.add(normalizeEntry(entry));
    for (const QString& entry : withDefaults(urls))
        entries.add(entry);
    return entries.texts().join(u';');
}

QString BypassList::removeOwnedEntries(QStringView existing, const QStringList& urls) {
    DistinctTexts entries;
    for (const QString& entry : withDefaults(urls))
        entries.exclude(normalizeEntry(entry));
    for (const QStringView entry : existing.split(u';'))
        entries.add(normalizeEntry(entry));
    return entries.texts().join(u';');
}

bool BypassList::hasOwnedEntries(const QString& existing) {
    const QStringList entries = existing.split(u';');
    return std::ranges::all_of(defaultBypassEntries(), [&entries](const QString& entry) {
        return entries.contains(entry, Qt::CaseInsensitive);
    });
}

QStringList MacBypassDomains::parseOutput(QStringView text) {
    QStringList domains;
    for (const QStringView line : text.split(u'\n')) {
        const QString domain = trimmed(line);
        if (domain.toLower().startsWith(QStringLiteral("there aren't any")))
            return {};
        if (!domain.isEmpty())
            domains += domain;
    }
    return domains;
}

std::optional<QString> MacBypassDomains::ownershipMismatch(const QStringList& live,
                                                           const QStringList& owned) {
    const auto sortedSet = [](const QStringList& texts) {
        QStringList result;
        for (const QString& text : texts)
            if (const QString domain = trimmed(text).toLower(); !domain.isEmpty())
                result += domain;
        result.removeDuplicates();
        result.sort();
        return result;
    };
    const auto without = [](QStringList texts, const QStringList& others) {
        texts.removeIf([&others](const QString& text) { return others.contains(text); });
        return texts.join(u',');
    };
    const QStringList liveSet = sortedSet(live);
    const QStringList ownedSet = sortedSet(owned);
    if (liveSet == ownedSet)
        return std::nullopt;
    return QStringLiteral("ownership-check/bypass missing=%1 unexpected=%2")
        .arg(without(ownedSet, liveSet), without(liveSet, ownedSet));
}

} // namespace vossik

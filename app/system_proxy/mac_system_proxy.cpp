#include "system_proxy/mac_system_proxy.h"

#include "base/error.h"
#include "base/text.h"
#include "system_proxy/proxy_rules.h"

#include <QRegularExpression>

namespace vossik {

struct MacSystemProxy::ProxyKind {
    const char* list;
    QString label;
    QString readCommand;
    QString serverCommand;
    QString stateCommand;
};

namespace {

const Json& listOf(const Json& snapshot, const char* name) {
    static const Json none = Json::array();
    const Json* list = member(snapshot, name);
    return list && list->is_array() ? *list : none;
}

QStringList textsOf(const Json& list) {
    QStringList texts;
    for (const Json& element : list)
        texts += textForm(element);
    return texts;
}

QString serviceOf(const Json& entry) {
    return trimmed(asText(member(entry, "service")).value_or(QString()));
}

bool isOwnedProxy(bool isEnabled, const QString& server, std::optional<std::int64_t> port,
                  std::optional<std::int64_t> ownPort) {
    return ownPort && isEnabled && server == QStringLiteral("127.0.0.1") && port == ownPort;
}

} // namespace

MacSystemProxy::MacSystemProxy(CommandRunner& commands, LogLine log)
    : m_commands(commands)
    , m_log(std::move(log)) {}

Task<> MacSystemProxy::restoreSnapshot(Json snapshot, LocalPorts current) {
    static const ProxyKind kinds[] = {
        {"services", QStringLiteral("SOCKS"), QStringLiteral("-getsocksfirewallproxy"),
         QStringLiteral("-setsocksfirewallproxy"), QStringLiteral("-setsocksfirewallproxystate")},
        {"webServices", QStringLiteral("HTTP"), QStringLiteral("-getwebproxy"),
         QStringLiteral("-setwebproxy"), QStringLiteral("-setwebproxystate")},
        {"secureWebServices", QStringLiteral("HTTPS"), QStringLiteral("-getsecurewebproxy"),
         QStringLiteral("-setsecurewebproxy"), QStringLiteral("-setsecurewebproxystate")},
    };
    const std::optional<std::int64_t> socksPort = asInt(member(snapshot, "socksPort"));
    const std::optional<std::int64_t> httpPort = asInt(member(snapshot, "httpPort"));
    co_await restoreAutomaticProxy(snapshot, httpPort);
    bool hasProxies = false;
    for (const ProxyKind& kind : kinds) {
        const Json& entries = listOf(snapshot, kind.list);
        if (entries.empty())
            continue;
        hasProxies = true;
        co_await restoreProxyKind(kind, &kind == kinds ? socksPort : httpPort, entries, current);
    }
    if (const Json& domains = listOf(snapshot, "bypassDomains"); !domains.empty()) {
        const Json* owned = member(snapshot, "ownedBypassDomains");
        co_await restoreBypassDomains(domains, owned && owned->is_array() ? std::optional(textsOf(*owned))
                                                                          : std::nullopt);
    }
    if (!hasProxies)
        throw StateError(QStringLiteral("Missing macOS proxy services in snapshot"));
}

Task<> MacSystemProxy::restoreProxyKind(ProxyKind kind, std::optional<std::int64_t> ownPort, Json entries,
                                        LocalPorts current) {
    bool isResidueLogged = false;
    for (const Json& entry : entries) {
        const QString service = serviceOf(entry);
        if (service.isEmpty())
            continue;
        bool isEnabled = boolOf(member(entry, "enabled")).value_or(false);
        QString server = trimmed(asText(member(entry, "server")).value_or(QString()));
        std::int64_t port = asInt(member(entry, "port")).value_or(0);
        if (server == QStringLiteral("127.0.0.1") && (port == current.socks || port == current.http)) {
            if (!isResidueLogged)
                m_log(QStringLiteral("[OrmicCore] proxy_restore_self_residue port=%1").arg(current.http));
            isResidueLogged = true;
            isEnabled = false;
            server.clear();
            port = 0;
        }
        const ServiceProxy live = co_await readServiceProxy(service, kind.readCommand);
        if (!isOwnedProxy(live.isEnabled, live.server, live.port, ownPort)) {
            m_log(QStringLiteral(
                      "[OrmicCore] Skipping macOS %1 proxy restore for \"%2\": live state is no longer "
                      "Tolvenar-owned")
                      .arg(kind.label, service));
            continue;
        }
        if (!server.isEmpty() && port > 0)
            co_await runNetworksetup({kind.serverCommand, service, server, QString::number(port)});
        co_await runNetworksetup(
            {kind.stateCommand, service, isEnabled ? QStringLiteral("on") : QStringLiteral("off")});
    }
}

Task<> MacSystemProxy::restoreAutomaticProxy(Json snapshot, std::optional<std::int64_t> httpPort) {
    const QStringList owned = textsOf(listOf(snapshot, "automaticProxyOwnedServices"));
    for (const Json& saved : listOf(snapshot, "automaticProxyServices")) {
        const QString service = asText(member(saved, "service")).value_or(QString());
        if (!owned.contains(service))
            continue;
        const ServiceProxy web = co_await readServiceProxy(service, QStringLiteral("-getwebproxy"));
        const AutomaticProxy live = co_await readAutomaticProxy(service);
        if (!isOwnedProxy(web.isEnabled, web.server, web.port, httpPort) ||
            asText(member(saved, "pacUrl")).value_or(QString()) != live.scriptUrl)
            continue;
        const bool turnsScriptOn = boolOf(member(saved, "pacEnabled")) == true && !live.isScriptOn;
        const bool turnsDiscoveryOn =
            boolOf(member(saved, "discoveryEnabled")) == true && !live.isDiscoveryOn;
        if (turnsScriptOn)
            co_await runNetworksetup({QStringLiteral("-setautoproxystate"), service, QStringLiteral("on")});
        if (turnsDiscoveryOn)
            co_await runNetworksetup(
                {QStringLiteral("-setproxyautodiscovery"), service, QStringLiteral("on")});
        if (!turnsScriptOn && !turnsDiscoveryOn)
            continue;
        const AutomaticProxy now = co_await readAutomaticProxy(service);
        if ((turnsScriptOn && !now.isScriptOn) || (turnsDiscoveryOn && !now.isDiscoveryOn))
            throw StateError(QStringLiteral("macOS automatic proxy restore not confirmed"));
    }
}

Task<> MacSystemProxy::restoreBypassDomains(Json entries, std::optional<QStringList> owned) {
    for (const Json& entry : entries) {
        const QString service = serviceOf(entry);
        if (service.isEmpty())
            continue;
        const QStringList live = MacBypassDomains::parseOutput(
            co_await runNetworksetup({QStringLiteral("-getproxybypassdomains"), service}));
        if (!owned || MacBypassDomains::ownershipMismatch(live, *owned)) {
            m_log(QStringLiteral(
                      "[OrmicCore] Skipping macOS bypass restore for \"%1\": live state is no longer "
                      "Tolvenar-owned")
                      .arg(service));
            continue;
        }
        QStringList domains;
        for (const QString& text : textsOf(listOf(entry, "domains")))
            if (const QString domain = trimmed(text); !domain.isEmpty())
                domains += domain;
        if (domains.isEmpty())
            domains += QString(); // which empties the list
        co_await runNetworksetup(QStringList{QStringLiteral("-setproxybypassdomains"), service} + domains);
    }
}

Task<MacSystemProxy::ServiceProxy> MacSystemProxy::readServiceProxy(QString service, QString command) {
    ServiceProxy proxy;
    for (const QString& text : (co_await runNetworksetup({command, service})).split(u'\n')) {
        const QString line = trimmed(text);
        const QString rest = trimmed(line.mid(line.indexOf(u':') + 1));
        if (line.startsWith(QStringLiteral("Enabled:")))
            proxy.isEnabled = rest.toLower() == QStringLiteral("yes");
        else if (line.startsWith(QStringLiteral("Server:")))
            proxy.server = rest;
        else if (line.startsWith(QStringLiteral("Port:")))
            proxy.port = parseInteger(rest);
    }
    co_return proxy;
}

Task<MacSystemProxy::AutomaticProxy> MacSystemProxy::readAutomaticProxy(QString service) {
    static const QRegularExpression enabledLine(QStringLiteral("^Enabled:\\s*(Yes|No)\\s*$"),
                                                QRegularExpression::MultilineOption);
    static const QRegularExpression urlLine(QStringLiteral("^URL:[ \\t]*(.*)$"),
                                            QRegularExpression::MultilineOption);
    static const QRegularExpression discoveryText(
        QStringLiteral("^Auto Proxy Discovery:\\s*(On|Off|Yes|No)\\s*$"));
    const QString script = co_await runNetworksetup({QStringLiteral("-getautoproxyurl"), service});
    const QString discovery = co_await runNetworksetup({QStringLiteral("-getproxyautodiscovery"), service});
    const auto enabled = enabledLine.match(script);
    const auto url = urlLine.match(script);
    const auto isDiscoveryOn = discoveryText.match(trimmed(discovery));
    if (!enabled.hasMatch() || !url.hasMatch() || !isDiscoveryOn.hasMatch())
        throw StateError(QStringLiteral("Cannot read macOS automatic proxy switches"));
    const QString word = isDiscoveryOn.captured(1);
    co_return AutomaticProxy{enabled.captured(1) == QStringLiteral("Yes"), trimmed(url.captured(1)),
                             word == QStringLiteral("On") || word == QStringLiteral("Yes")};
}

Task<QString> MacSystemProxy::runNetworksetup(QStringList arguments) {
    const CommandResult result =
        co_await m_commands.run({.program = QStringLiteral("networksetup"),
                                 .arguments = arguments,
                                 .label = QStringLiteral("macOS network proxy configuration"),
                                 .environment = {{QStringLiteral("LC_ALL"), QStringLiteral("C")}}});
    co_return CommandRunner::decodeOutput(result.standardOutput);
}

} // namespace vossik

#include "nodes/entry_address.h"

#include "proxy_config/outbound_list.h"

#include <QHostAddress>

namespace vossik {

static QString trimmedSetting(const Json& settings, const char* name) {
    return readOptionalText(member(settings, name)).value_or(QString());
}

QString nameOfServer(const ServerNode& node) {
    const QString name = trimmedSetting(node.settings(), "originalServer");
    return name.isEmpty() ? node.server() : name;
}

QString originHost(const ServerNode& node) {
    const QString host = trimmedSetting(node.settings(), "entry_pool_origin_host");
    return host.isEmpty() ? nameOfServer(node) : host;
}

std::int64_t originPort(const ServerNode& node) {
    return asInt(member(node.settings(), "entry_pool_origin_port")).value_or(node.port());
}

std::int64_t portOf(const EntryPoolMember& member, const ServerNode& node) {
    return member.port != 0 ? member.port : originPort(node);
}

bool isAtEntry(const ServerNode& node) {
    return !trimmedSetting(node.settings(), "entry_pool_origin_host").isEmpty();
}

QString listedEndpointOf(const ServerNode& node) {
    return QStringLiteral("%1:%2").arg(originHost(node)).arg(originPort(node));
}

ServerNode atOrigin(const ServerNode& node) {
    if (!isAtEntry(node))
        return node;
    ServerNodeFields fields = node.fields();
    fields.server = originHost(node);
    fields.port = originPort(node);
    for (const char* name : {"entry_pool_origin_host", "entry_pool_origin_port", "originalServer",
                             "_desktop_tun_resolved_bypass_ips"})
        fields.settings.erase(name);
    if (const Json* endpoint = member(fields.settings, "endpoint"); endpoint && endpoint->is_object()) {
        Json own = *endpoint;
        // A name stands in "domain".
        if (QHostAddress(fields.server).isNull())
            own.erase("ip");
        else
            own["ip"] = fields.server;
        own["port"] = fields.port;
        fields.settings["endpoint"] = std::move(own);
    }
    return node.withFields(std::move(fields));
}

ServerNode rewriteNode(const ServerNode& node, const EntryPoolMember& entry) {
    const ServerNode origin = atOrigin(node);
    const QString host = originHost(origin);
    const std::int64_t port = portOf(entry, origin);
    ServerNodeFields fields = origin.fields();
    Json& settings = fields.settings;
    if (trimmedSetting(settings, "sni").isEmpty())
        settings["sni"] = impliedServerName(origin, host); // not always the address
    const QString transport =
        asText(firstMember(settings, {"network"})).value_or(origin.network().value_or(QString())).toLower();
    const bool namesHost = QStringList{QStringLiteral("ws"), QStringLiteral("h2"), QStringLiteral("xhttp"),
                                       QStringLiteral("splithttp")}
                               .contains(transport);
    if (namesHost && trimmedSetting(settings, "host").isEmpty())
        settings["host"] = host;
    settings.erase("originalServer"); // of the address before
    settings.erase("_desktop_tun_resolved_bypass_ips");
    settings["server"] = entry.addr;
    settings["entry_pool_origin_port"] = origin.port();
    settings["entry_pool_origin_host"] = host;
    if (const Json* endpoint = member(settings, "endpoint");
        endpoint && endpoint->is_object() && origin.type().toLower() == QStringLiteral("tarrick")) {
        Json dialled = *endpoint;
        dialled["ip"] = entry.addr;
        dialled["port"] = port;
        if (trimmedSetting(dialled, "domain").isEmpty() && QHostAddress(host).isNull())
            dialled["domain"] = host;
        settings["endpoint"] = std::move(dialled);
    }
    fields.server = entry.addr;
    fields.port = port;
    return origin.withFields(std::move(fields));
}

} // namespace vossik

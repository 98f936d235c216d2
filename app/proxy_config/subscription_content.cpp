// Reads nodes from what a subscription answers with.
#include "base/text.h"
#include "proxy_config/node_settings.h"
#include "proxy_config/share_link.h"
#include "proxy_config/yaml_reader.h"

namespace vossik {

QList<ServerNode> ServerNode::parseProxiesDocument(const QString& text, const LogLine& print) {
    QList<ServerNode> nodes;
    const auto document = readYaml(text, nodeJsonLimits);
    const Json* proxies = document ? member(*document, "proxies") : nullptr;
    if (!proxies || !proxies->is_array())
        return nodes;
    for (const Json& entry : *proxies) {
        const auto decoded = decodeJsonOption(textOf(&entry));
        if (const Json* map = asStringMap(decoded ? &*decoded : &entry))
            nodes += fromClashConfig(*map, print);
    }
    return nodes;
}

QList<ServerNode> ServerNode::parseSubscriptionContent(const QString& text, const LogLine& log,
                                                       const LogLine& print) {
    const QStringView content = trimmedView(text);
    QList<ServerNode> nodes;
    if (content.startsWith(u'#') || text.contains(u"proxies:") || text.contains(u"port:"))
        nodes = parseProxiesDocument(text, print);
    if (nodes.isEmpty())
        nodes = parseLinkList(text, print);
    nodes.removeIf([&log](const ServerNode& node) { return node.shouldDrop(log); });
    return nodes;
}

QList<ServerNode> ServerNode::parseSubscriptionContentOnWorker(const QString& text, const LogLine& print) {
    return parseSubscriptionContent(text, print, print);
}

} // namespace vossik

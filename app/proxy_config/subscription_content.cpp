#include "proxy_config/subscription_content.h"

#include "base/text.h"
#include "proxy_config/clash_node.h"
#include "proxy_config/link_parsers.h"
#include "proxy_config/node_settings.h"
#include "proxy_config/share_link.h"
#include "proxy_config/yaml_reader.h"

namespace vossik {

namespace {

// A text of digits alone comes out of YAML as a number, which the core refuses in these places.
void restoreTexts(Json& entry) {
    const auto restore = [](Json& map, std::initializer_list<std::string_view> names) {
        for (const std::string_view name : names)
            if (const auto found = map.find(name); found != map.end() && found->is_number())
                *found = textForm(*found);
    };
    restore(entry, {"sid", "auth", "ticket", "obfs-password"});
    for (const char* name : {"reality-opts", "realityOpts", "tls", "tarrick"})
        if (const auto inner = entry.find(name); inner != entry.end() && inner->is_object())
            restore(*inner, {"short-id", "shortId", "_tarrick_short_id_hex", "user_id_hex", "key_handle"});
}

QList<ServerNode> nodesIn(YamlDocument& document, const LogLine& print) {
    QList<ServerNode> nodes;
    const auto proxies = document.value.is_object() ? document.value.find("proxies") : document.value.end();
    if (proxies == document.value.end() || !proxies->is_array())
        return nodes;
    for (Json& entry : *proxies) {
        if (const auto decoded = decodeJsonOption(textOf(&entry)))
            entry = *decoded;
        else if (entry.is_object())
            restoreTexts(entry);
        if (const Json* map = asStringMap(&entry))
            nodes += fromClashConfig(*map, print);
    }
    return nodes;
}

} // namespace

QList<ServerNode> parseProxiesDocument(const QString& text, const LogLine& print) {
    YamlDocument document = readYaml(text, nodeJsonLimits);
    return nodesIn(document, print);
}

QList<ServerNode> parseSubscriptionContent(const QString& text, const LogLine& log, const LogLine& print) {
    const QStringView content = trimmedView(text);
    QList<ServerNode> nodes;
    QString kind = QStringLiteral("list of links");
    if (content.startsWith(u'#') || text.contains(u"proxies:") || text.contains(u"port:")) {
        YamlDocument document = readYaml(text, nodeJsonLimits);
        nodes = nodesIn(document, print);
        kind = QStringLiteral("YAML document");
        if (!document.error.isEmpty())
            kind += QStringLiteral(" with an error at ") + document.error;
    }
    if (nodes.isEmpty())
        nodes = parseLinkList(text, print);
    nodes.removeIf([&log](const ServerNode& node) { return node.shouldDrop(log); });
    if (nodes.isEmpty() && !content.isEmpty())
        log(QStringLiteral("[Sub] no node in the answer, a %1").arg(kind));
    return nodes;
}

QList<ServerNode> parseSubscriptionContentOnWorker(const QString& text, const LogLine& print) {
    const QList<ServerNode> nodes = parseSubscriptionContent(text, print, print);
    prepareKeys(nodes);
    return nodes;
}

void prepareKeys(const QList<ServerNode>& nodes) {
    for (const ServerNode& node : nodes) {
        try {
            node.identityKey();
            outboundTagForNode(node);
        } catch (const std::exception&) {
            qHash(node, 0); // by its fields, since it has no outbound
        }
    }
}

} // namespace vossik

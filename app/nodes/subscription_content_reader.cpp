#include "nodes/subscription_content_reader.h"

#include "base/async/worker.h"
#include "base/regex.h"
#include "base/text.h"
#include "proxy_config/link_parsers.h"
#include "proxy_config/subscription_content.h"

#include <QSet>

namespace vossik {

namespace {

constexpr qsizetype longestContent = 20 * 1024 * 1024;

SubscriptionContent readOnWorker(const QString& text, const QList<ServerNode>& known, const LogLine& print) {
    QList<ServerNode> nodes = parseSubscriptionContentOnWorker(text, print);
    if (nodes.isEmpty())
        return {{}, emptySubscriptionOf(text)};
    if (!known.isEmpty()) {
        const QSet<ServerNode> knownNodes(known.begin(), known.end());
        for (ServerNode& node : nodes)
            if (const auto same = knownNodes.constFind(node); same != knownNodes.constEnd())
                node = same->withFields(node.fields());
        prepareKeys(nodes);
    }
    return {std::move(nodes), std::nullopt};
}

} // namespace

EmptySubscription emptySubscriptionOf(const QString& text) {
    using enum EmptySubscription;
    const QStringView content = trimmedView(text);
    if (content.isEmpty())
        return nothing;
    if (content.startsWith(u'<'))
        return webPage;
    if (content.contains(QChar::ReplacementCharacter) || content.contains(QChar::Null))
        return unreadable;
    if ((content.startsWith(u'{') || content.startsWith(u'[')) && parseJson(content))
        return jsonAnswer;

    const LogLine silent = [](const QString&) {};
    const QList<ServerNode> nodes = parseProxiesDocument(text, silent) + parseLinkList(text, silent);
    if (!nodes.isEmpty()) // what is left are notices about traffic and the like
        return std::ranges::all_of(nodes, [](const auto& node) { return node.isSupportedType(node.type()); })
                   ? nothing
                   : unsupportedNodes;
    static const QRegularExpression link = regex(u"(?:^|[\\r\\n])\\s*[A-Za-z][A-Za-z0-9+.-]*://");
    return link.match(plainLinkList(text)).hasMatch() ? unsupportedNodes : unreadable;
}

Task<SubscriptionContent> readSubscriptionContent(QString text, QList<ServerNode> known, LogLine log,
                                                  LogLine print) {
    if (text.size() > longestContent) {
        log(QStringLiteral("[Sub] subscription too large (%1 bytes), rejecting").arg(text.size()));
        co_return {{}, EmptySubscription::unreadable};
    }
    SubscriptionContent content =
        co_await onWorker([text = std::move(text), known = std::move(known), print = std::move(print)] {
            return readOnWorker(text, known, print);
        });
    if (content.emptyAnswer)
        log(QStringLiteral("[Sub] no node in the answer: ") + name(*content.emptyAnswer));
    co_return content;
}

} // namespace vossik

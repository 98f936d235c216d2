// Reads nodes from what a subscription answers with.
#pragma once

#include "proxy_config/server_node.h"

namespace vossik {

// Reads the "proxies" of a YAML document.
QList<ServerNode> parseProxiesDocument(const QString& text, const LogLine& print);
// Reads a subscription of either form, without the nodes that `shouldDrop` rejects. Never fails.
QList<ServerNode> parseSubscriptionContent(const QString& text, const LogLine& log, const LogLine& print);
// The same for workers, which have no log. The keys of the nodes are made there too. Lists of thousands
// are best let go with releaseOnWorker().
QList<ServerNode> parseSubscriptionContentOnWorker(const QString& text, const LogLine& print);
// For workers: makes the keys by which nodes are compared and found, which takes a while for thousands.
void prepareKeys(const QList<ServerNode>& nodes);

} // namespace vossik

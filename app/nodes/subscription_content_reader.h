// Makes nodes of a subscription's content, on a worker.
#pragma once

#include "base/async/task.h"
#include "base/enumeration.h"
#include "proxy_config/server_node.h"

namespace vossik {

// What an answer was that had no node in it.
VOSSIK_ENUMERATION(EmptySubscription, nothing, webPage, jsonAnswer, unreadable, unsupportedNodes);

struct SubscriptionContent {
    QList<ServerNode> nodes;
    std::optional<EmptySubscription> emptyAnswer; // when there are none
};

// Nodes that are among the known ones keep their probe results. A text of more than 20 Mi characters is
// refused. Never fails.
Task<SubscriptionContent> readSubscriptionContent(QString text, QList<ServerNode> known, LogLine log,
                                                  LogLine print);

// For workers: what the text without nodes is.
EmptySubscription emptySubscriptionOf(const QString& text);

} // namespace vossik

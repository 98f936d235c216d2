// A subscription or node link that the user brought himself, as exit of a chain behind the airport's node.
#pragma once

#include "base/json.h"
#include "base/log_line.h"

#include <QDateTime>
#include <QList>

namespace vossik {

struct UserSubscription {
    QString id;
    QString url; // an address, or links to nodes
    QString name;
    QDateTime addedAt;
    std::optional<QDateTime> lastUpdatedAt;
    std::int64_t nodeCount = 0; // of the last refresh that worked
    // The node chosen as exit; at most one subscription has one.
    std::optional<QString> chainExitNodeKey;
    std::optional<QString> chainExitNodeName;

    bool operator==(const UserSubscription&) const = default;
    bool hasChainExit() const { return chainExitNodeKey && !chainExitNodeKey->isEmpty(); }

    Json toJson() const;
    // Fails with a TypeError or FormatError.
    static UserSubscription fromJson(const Json& record);
};

// The stored list, without what cannot be read. Never fails.
QList<UserSubscription> readUserSubscriptions(const QString& text, const LogLine& log);

} // namespace vossik

// One past connection, as the history keeps it.
#pragma once

#include "base/json.h"

#include <QDateTime>

namespace vossik {

struct ConnectionHistoryRecord {
    QDateTime date; // when the connection ended
    QString node;
    double uploadMb = 0;
    double downloadMb = 0;
    std::int64_t durationSeconds = 0;
    std::optional<QString> server;
    std::optional<std::int64_t> port;
    std::optional<QString> protocol;
    std::optional<QString> network;
    // The destinations reached: objects with "dest", "out" and "ts". Kept as they were stored.
    std::vector<Json> accessLog;

    // A value of the wrong kind is a TypeError; a date that cannot be read becomes `now`.
    static ConnectionHistoryRecord fromJson(const Json& object, const QDateTime& now);
    Json toJson() const;
    bool operator==(const ConnectionHistoryRecord&) const = default;
};

} // namespace vossik

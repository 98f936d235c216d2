/*
 * Reads a past connection from JSON and writes it back. Reading throws on a wrong shape, but gives
 * a missing node an empty text; writing leaves out optional values that are unset.
 */
#include "foundation/connection_history_record.h"

#include "base/error.h"
#include "base/record_members.h"

namespace vossik {

ConnectionHistoryRecord ConnectionHistoryRecord::fromJson(const Json& object, const QDateTime& now) {
    if (!object.is_object())
        throw TypeError(QStringLiteral("the record is no object"));
    ConnectionHistoryRecord record;
    // A missing date becomes an empty text, which Qt parses to an invalid date, so missing and
    // unreadable dates both end as `now`.
    record.date =
        QDateTime::fromString(asText(member(object, "date")).value_or(QString()), Qt::ISODateWithMs);
    if (!record.date.isValid())
        record.date = now;
    record.node = asText(member(object, "node")).value_or(QString());
    const RecordMembers members(object);
    record.uploadMb = members.real("uploadMb");
    record.downloadMb = members.real("downloadMb");
    record.durationSeconds = members.integer("durationSeconds");
    record.server = asText(member(object, "server"));
    record.port = members.optionalInteger("port");
    record.protocol = asText(member(object, "protocol"));
    record.network = asText(member(object, "network"));
    if (const Json* log = firstMember(object, {"accessLog"})) {
        // One entry that is no object rejects the whole record; an empty list passes.
        if (!log->is_array() ||
            !std::ranges::all_of(*log, [](const Json& entry) { return entry.is_object(); }))
            throw TypeError(QStringLiteral("\"accessLog\" is no list of objects"));
        record.accessLog.assign(log->begin(), log->end());
    }
    return record;
}

Json ConnectionHistoryRecord::toJson() const {
    // In UTC the text names the same instant on a machine in another time zone: 14:00 at UTC+2 is
    // written as 12:00:00.000Z.
    Json object = {{"date", date.toUTC().toString(Qt::ISODateWithMs)},
                   {"node", node},
                   {"uploadMb", uploadMb},
                   {"downloadMb", downloadMb},
                   {"durationSeconds", durationSeconds}};
    if (server)
        object["server"] = *server;
    if (port)
        object["port"] = *port;
    if (protocol)
        object["protocol"] = *protocol;
    if (network)
        object["network"] = *network;
    if (!accessLog.empty())
        object["accessLog"] = accessLog;
    return object;
}

} // namespace vossik

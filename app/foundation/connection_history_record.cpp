#include "foundation/connection_history_record.h"

#include "base/error.h"

namespace vossik {

namespace {

const Json* numberIn(const Json& object, const char* name) {
    const Json* value = firstMember(object, {name});
    if (value && !value->is_number())
        throw TypeError(QStringLiteral("\"%1\" is no number").arg(QLatin1StringView(name)));
    return value;
}

double realIn(const Json& object, const char* name) {
    const Json* value = numberIn(object, name);
    return value ? value->get<double>() : 0;
}

} // namespace

ConnectionHistoryRecord ConnectionHistoryRecord::fromJson(const Json& object, const QDateTime& now) {
    if (!object.is_object())
        throw TypeError(QStringLiteral("the record is no object"));
    ConnectionHistoryRecord record;
    record.date =
        QDateTime::fromString(asText(member(object, "date")).value_or(QString()), Qt::ISODateWithMs);
    if (!record.date.isValid())
        record.date = now;
    record.node = asText(member(object, "node")).value_or(QString());
    record.uploadMb = realIn(object, "uploadMb");
    record.downloadMb = realIn(object, "downloadMb");
    record.durationSeconds = asInt(numberIn(object, "durationSeconds")).value_or(0);
    record.server = asText(member(object, "server"));
    record.port = asInt(numberIn(object, "port"));
    record.protocol = asText(member(object, "protocol"));
    record.network = asText(member(object, "network"));
    if (const Json* log = firstMember(object, {"accessLog"})) {
        if (!log->is_array() ||
            !std::ranges::all_of(*log, [](const Json& entry) { return entry.is_object(); }))
            throw TypeError(QStringLiteral("\"accessLog\" is no list of objects"));
        record.accessLog.assign(log->begin(), log->end());
    }
    return record;
}

Json ConnectionHistoryRecord::toJson() const {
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

/*
 * Renders an event as JSON in three forms: sent alone, sent within a batch, and kept in the
 * outbox. All share the type's wire text and leave out empty data and trace ids. The user id and
 * the realtime mark appear only in the outbox form.
 */
#include "foundation/client_event.h"

#include "base/async/clock.h"

namespace vossik {

namespace {

// The number of a ClientEventType is its row here, so the rows must keep the order of the
// enumeration, and a new type needs its row at the same place.
constexpr struct {
    const char16_t* wireText;
    EventLevel level;
} types[] = {
    {u"operational_error", EventLevel::warning},         {u"connection_session_start", EventLevel::info},
    {u"connection_session_connected", EventLevel::info}, {u"connection_session_failed", EventLevel::warning},
    {u"connection_session_ended", EventLevel::info},     {u"cert_pinning_failed", EventLevel::error},
};

void putText(Json& map, const char* name, const std::optional<QString>& text) {
    if (text && !text->isEmpty())
        map[name] = *text;
}

void putData(Json& map, const Json& data) {
    if (data.is_object() && !data.empty())
        map["event_data"] = data;
}

} // namespace

QString wireText(ClientEventType type) {
    return QString::fromUtf16(types[static_cast<int>(type)].wireText);
}

EventLevel defaultLevel(ClientEventType type) {
    return types[static_cast<int>(type)].level;
}

Json ClientEvent::singleEvent() const {
    Json map = {{"event_id", id}, {"device_id", deviceId}, {"event_type", wireText(type)}};
    map["timestamp"] = unixSeconds(time);
    if (sequence)
        map["event_sequence"] = *sequence;
    if (level)
        map["event_level"] = name(*level);
    putData(map, data);
    putText(map, "trace_id", traceId);
    return map;
}

Json ClientEvent::batchElement() const {
    // Derived from the single form, so a member added there reaches batches too.
    Json map = singleEvent();
    map.erase("device_id");
    return map;
}

Json ClientEvent::outboxRecord() const {
    Json map = {{"event_id", id}, {"device_id", deviceId}, {"event_type", wireText(type)}};
    // A connectionSessionFailed without a level is kept as a warning, whereas singleEvent would
    // leave the level out.
    map["event_level"] = name(level.value_or(defaultLevel(type)));
    map["timestamp"] = unixSeconds(time);
    putData(map, data);
    putText(map, "trace_id", traceId);
    if (sequence)
        map["event_sequence"] = *sequence;
    if (userId)
        map["user_id"] = *userId;
    if (isRealtime)
        map["is_realtime"] = true;
    return map;
}

} // namespace vossik

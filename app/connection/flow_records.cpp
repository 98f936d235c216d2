#include "connection/flow_records.h"

#include "base/text.h"
#include "core_bridge/core_flows.h"

#include <algorithm>
#include <cmath>

namespace vossik {

namespace {

constexpr std::int64_t greatest16 = 0xFFFF, greatest32 = 0xFFFFFFFF, greatest53 = (std::int64_t(1) << 53) - 1;
constexpr qsizetype longestText = 256;

std::optional<std::int64_t> integerIn(const Json& object, const char* name, std::int64_t least,
                                      std::int64_t greatest) {
    const std::optional<std::int64_t> value = intOf(member(object, name));
    return value && *value >= least && *value <= greatest ? value : std::nullopt;
}

// Absent, or one that fits.
bool mayHaveInteger(const Json& object, const char* name, std::int64_t greatest) {
    return !object.contains(name) || integerIn(object, name, 0, greatest);
}

bool isFlowId(QStringView text) {
    return text.size() == 32 && std::ranges::all_of(text, [](QChar digit) {
               return (digit >= u'0' && digit <= u'9') || (digit >= u'a' && digit <= u'f');
           });
}

bool isOneOf(const std::optional<QString>& text, std::initializer_list<const char*> words) {
    return text &&
           std::ranges::any_of(words, [&text](const char* word) { return *text == QLatin1StringView(word); });
}

std::optional<Json> checkedEvent(const Json& event) {
    const bool isValid = integerIn(event, "sequence", 0, greatest16) &&
                         integerIn(event, "elapsed_ms", 0, greatest53) &&
                         mayHaveInteger(event, "attempt", greatest16) &&
                         mayHaveInteger(event, "transport_stream_id", greatest53) &&
                         isOneOf(textOf(member(event, "kind")), {"started",
                                                                 "admission_accepted",
                                                                 "admission_rejected",
                                                                 "route_selected",
                                                                 "route_failed",
                                                                 "egress_generation_selected",
                                                                 "dialer_created",
                                                                 "dns_started",
                                                                 "dns_succeeded",
                                                                 "dns_failed",
                                                                 "transport_attempt_started",
                                                                 "transport_attempt_failed",
                                                                 "transport_opened",
                                                                 "stream_opened",
                                                                 "stream_closed",
                                                                 "retry_scheduled",
                                                                 "peer_correlated",
                                                                 "first_byte_down",
                                                                 "error_observed",
                                                                 "closed"});
    if (!isValid)
        return std::nullopt;
    Json result = Json::object();
    for (const char* name : {"sequence", "elapsed_ms", "kind", "attempt", "transport_stream_id"})
        if (event.contains(name))
            result[name] = event[name];
    return result;
}

std::optional<Json> checkedAttempt(const Json& attempt) {
    // In small letters; a value that is no text fits nothing.
    const auto word = [&attempt](const char* name) {
        const std::optional<QString> text = textOf(member(attempt, name));
        return text ? std::optional(text->toLower()) : std::nullopt;
    };
    const std::optional<QString> id = word("peer_flow_correlation_id"), protocol = word("protocol"),
                                 transport = word("transport_kind"), outcome = word("outcome");
    const std::optional<bool> isOpened = boolOf(member(attempt, "opened"));
    const bool hasTransport = attempt.contains("transport_kind"), hasOutcome = attempt.contains("outcome");
    if (!integerIn(attempt, "sequence", 1, greatest16) || !id || !isFlowId(*id) ||
        !isOneOf(protocol, {"morvane", "tarrick"}) || !isOpened ||
        !mayHaveInteger(attempt, "transport_stream_id", greatest53) ||
        (hasTransport && !isOneOf(transport, {"tcp", "quic"})) ||
        (hasOutcome && (!isOneOf(outcome, {"pending", "opened", "failed", "cancelled", "timed_out"}) ||
                        *isOpened != (outcome == QStringLiteral("opened")))))
        return std::nullopt;
    Json result = {
        {"sequence", attempt["sequence"]}, {"peer_flow_correlation_id", *id}, {"protocol", *protocol}};
    if (hasTransport)
        result["transport_kind"] = *transport;
    if (hasOutcome)
        result["outcome"] = *outcome;
    if (attempt.contains("transport_stream_id"))
        result["transport_stream_id"] = attempt["transport_stream_id"];
    result["opened"] = *isOpened;
    return result;
}

// Keeps the valid ones of the first entries, and counts all others to those that the core has dropped itself.
void addList(Json& flow, const Json& record, const char* name, std::size_t most,
             std::optional<Json> (*check)(const Json&)) {
    const std::string droppedName =
        name == std::string_view("timeline") ? "timeline_events_dropped" : std::string(name) + "_dropped";
    std::int64_t dropped = integerIn(record, droppedName.c_str(), 0, greatest32).value_or(0);
    Json kept = Json::array();
    if (const Json* const list = member(record, name); list && list->is_array()) {
        for (std::size_t i = 0; i < std::min(most, list->size()); ++i)
            if (std::optional<Json> entry = check((*list)[i]))
                kept.push_back(std::move(*entry));
        dropped = std::min<std::int64_t>(greatest32, dropped + std::int64_t(list->size() - kept.size()));
    }
    if (!kept.empty())
        flow[name] = std::move(kept);
    if (dropped > 0)
        flow[droppedName] = dropped;
}

} // namespace

std::optional<Json> sanitizeClosedFlow(const Json& record) {
    const QString id = trimmed(asText(member(record, "flow_id")).value_or(QString())).toLower();
    const Json* const closedAt = member(record, "close_unix_ms");
    if (!isFlowId(id) || !closedAt || !closedAt->is_number() || closedAt->get<double>() <= 0)
        return std::nullopt;
    Json flow = {{"flow_id", id},
                 {"record_revision", integerIn(record, "record_revision", 1, greatest32).value_or(1)}};
    for (const char* name :
         {"trace_id", "connection_session_id", "peer_flow_correlation_id", "peer_flow_correlation_protocol",
          "transport_stream_id", "egress_generation_id", "ordered_endpoint_fingerprint",
          "switch_operation_id", "duration_ms", "connect_ms", "first_byte_down_ms", "bytes_up", "bytes_down",
          "close_unix_ms", "close_reason", "route_reason", "close_reason_raw", "outbound_tag", "user"}) {
        const Json* const value = member(record, name);
        if (const std::optional<QString> text = textOf(value))
            flow[name] = cutCodePoints(*text, longestText);
        else if (value && (value->is_number() || value->is_boolean()))
            flow[name] = *value;
    }
    addList(flow, record, "timeline", 32, checkedEvent);
    addList(flow, record, "peer_flow_correlation_attempts", 16, checkedAttempt);
    return flow;
}

QString recordKeyOf(const Json& flow) {
    return QStringLiteral("%1:%2")
        .arg(textOf(member(flow, "flow_id")).value_or(QString()))
        .arg(intOf(member(flow, "record_revision")).value_or(1));
}

std::optional<QString> upgradeLegacyRecordKey(const QString& text) {
    const QString key = text.contains(u':') ? text : text + QStringLiteral(":1");
    return readFlowKey(key) ? std::optional(key) : std::nullopt;
}

std::int64_t clampCount(const Json* value) {
    if (const std::optional<std::int64_t> count = intOf(value))
        return std::clamp<std::int64_t>(*count, 0, greatest53);
    const double count = value && value->is_number() ? std::round(value->get<double>()) : 0;
    return count > 0 && std::isfinite(count) ? std::int64_t(std::min(count, double(greatest53))) : 0;
}

} // namespace vossik

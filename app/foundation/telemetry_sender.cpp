#include "foundation/telemetry_sender.h"

#include "base/text.h"
#include "foundation/failures.h"

#include <algorithm>

namespace vossik {

namespace {

const QString crashReportKind = QStringLiteral("client.crash.report");
const QString ingestKind = QStringLiteral("client.telemetry.ingest");

StateError failure(const char* text) {
    return StateError(QString::fromLatin1(text));
}

std::int64_t countOr(const Json& input, const char* name, std::int64_t fallback) {
    const std::optional<std::int64_t> count = intOf(member(input, name));
    return count && *count >= 0 && *count <= 0xFFFFFFFF ? *count : fallback;
}

bool isFilled(const std::optional<QString>& text) {
    return text && !trimmedView(*text).isEmpty();
}

QString payloadId(const Json& input, const Json& events) {
    if (const auto given = textOf(member(input, "payload_id")); isFilled(given))
        return trimmed(*given);
    for (const Json& event : events)
        if (const auto id = textOf(member(event, "event_id")); isFilled(id))
            return *id;
    throw failure("client observation event has no outbox identity");
}

Json reduced(const Json& event) {
    Json result = Json::object();
    for (const auto& [name, value] : event.items())
        for (const char* kept : {"event_id", "event_type", "event_level", "event_data", "trace_id",
                                 "event_sequence", "timestamp"})
            if (name == kept)
                result[name] = value;
    return result;
}

// Older services write 3.0 for 3.
std::optional<std::int64_t> countIn(const Json& answer, const char* name) {
    const Json* const value = member(answer, name);
    const std::optional<std::int64_t> count = value && value->is_number() ? asInt(value) : std::nullopt;
    return count && *value == *count ? count : std::nullopt;
}

std::int64_t acceptedIn(const Json& answer) {
    const std::int64_t accepted = countIn(answer, "accepted").value_or(-1);
    if (boolOf(member(answer, "acknowledged")) != true || boolOf(member(answer, "retryable")) == true ||
        accepted < 0)
        throw failure("client observation response is not terminal");
    return accepted;
}

// Gives how many the service has refused for good.
std::int64_t checkAcknowledgement(const Json& answer, std::int64_t sent) {
    const std::int64_t accepted = acceptedIn(answer);
    const std::int64_t rejected = countIn(answer, "rejected").value_or(-1);
    if (rejected < 0 || rejected != sent - accepted ||
        (rejected > 0 && boolOf(member(answer, "permanently_rejected")) != true))
        throw failure("client observation partial acknowledgement invalid");
    return rejected;
}

// Older services tell what they have written, or that they had it already.
bool isTaken(const Json& answer, std::int64_t sent) {
    return countIn(answer, "accepted") == sent && countIn(answer, "rejected").value_or(0) == 0 &&
           (boolOf(member(answer, "deduped")) == true || countIn(answer, "ch_inserted") == sent);
}

} // namespace

Task<Json> TelemetrySender::sendEvent(Json event) {
    return m_isLegacy ? ask(QStringLiteral("device.event"), std::move(event)) : submitTelemetry(event);
}

Task<Json> TelemetrySender::sendPreAuthEvent(Json event) {
    return m_isLegacy ? ask(QStringLiteral("device.pre_auth_event"), std::move(event))
                      : submitTelemetry(event, true);
}

Task<Json> TelemetrySender::sendEventBatch(Json batch) {
    return m_isLegacy ? ask(QStringLiteral("device.events"), std::move(batch)) : submitTelemetry(batch);
}

Task<Json> TelemetrySender::sendCrashReport(Json report) {
    if (!isFilled(textOf(member(report, "crash_id"))))
        throw failure("client crash report has no durable crash_id");
    if (m_isLegacy)
        return ask(QStringLiteral("device.crash_report"), std::move(report));
    report.erase("device_id");
    report.erase("timestamp");
    return submitClientObservation(crashReportKind, std::move(report));
}

Task<Json> TelemetrySender::sendFlows(Json batch) {
    if (!m_isLegacy)
        co_return co_await submitClientObservation(ingestKind,
                                                   {{"kind", "flow"},
                                                    {"payload_id", batch.at("payload_id")},
                                                    {"batch_seq", 0},
                                                    {"batch_total", 1},
                                                    {"events", batch.at("events")},
                                                    {"delivery_health", batch.at("delivery_health")}});
    const auto sent = static_cast<std::int64_t>(batch.at("events").size());
    const Json answer = co_await ask(QStringLiteral("device.flow_events"), std::move(batch));
    if (boolOf(member(answer, "acknowledged")))
        checkAcknowledgement(answer, sent);
    else if (!isTaken(answer, sent))
        throw failure("middleware did not give the flow batch a durable terminal disposition");
    co_return answer;
}

Json TelemetrySender::telemetryBatch(const Json& input) {
    const Json* const listed = firstMember(input, {"events"});
    if (listed && !listed->is_array())
        throw failure("client observation events must be a list");
    const Json events = listed ? *listed : Json::array({input});
    if (std::ranges::any_of(events, [](const Json& event) { return !event.is_object(); }))
        throw failure("client observation event must be an object");
    if (events.empty())
        throw failure("client observation events empty");
    if (events.size() > 200)
        throw failure("client observation batch too large");

    Json batch = {{"kind", "events"}, {"payload_id", payloadId(input, events)}};
    batch["batch_seq"] = countOr(input, "batch_seq", 0);
    batch["batch_total"] = countOr(input, "batch_total", 1);
    Json& sent = batch["events"] = Json::array();
    for (const Json& event : events)
        sent.push_back(reduced(event));
    return batch;
}

Task<Json> TelemetrySender::submitTelemetry(const Json& input, bool isPreAuth) {
    return submitClientObservation(isPreAuth ? QStringLiteral("client.telemetry.preauth") : ingestKind,
                                   telemetryBatch(input));
}

Task<Json> TelemetrySender::submitClientObservation(QString kind, Json payload) {
    const Json* const events = member(payload, "events");
    const bool isFlows = textOf(member(payload, "kind")) == u"flow";
    const auto sent = static_cast<std::int64_t>(events ? events->size() : 0);
    const Json answer = co_await ask(kind, std::move(payload));
    if (kind == crashReportKind) {
        if (acceptedIn(answer) != 1)
            throw failure("client crash acknowledgement count invalid");
        co_return answer;
    }
    if (checkAcknowledgement(answer, sent) > 0 && !isFlows)
        throw ObservationRejected(QStringLiteral("client observation event batch was partially rejected"));
    co_return answer;
}

Task<Json> TelemetrySender::ask(QString action, Json payload) {
    try {
        co_return co_await m_service.request(std::move(action), std::move(payload));
    } catch (const EncryptedHttpException& refusal) {
        constexpr int invalidParameters = 4001;
        if (refusal.isBusinessError && refusal.code() == invalidParameters)
            throw ObservationRejected(refusal.message());
        throw;
    }
}

} // namespace vossik

#include "foundation/telemetry_sender.h"

#include "base/text.h"
#include "foundation/enumerations.h"
#include "foundation/failures.h"
#include "foundation/product_settings.h"

#include <algorithm>

namespace vossik {

namespace {

const QString crashReportKind = QStringLiteral("client.crash.report");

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

} // namespace

Task<Json> TelemetrySender::sendEvent(Json event) {
    return submit(QStringLiteral("client.telemetry.ingest"), telemetryBatch(event));
}

Task<Json> TelemetrySender::sendPreAuthEvent(Json event) {
    return submit(QStringLiteral("client.telemetry.preauth"), telemetryBatch(event));
}

Task<Json> TelemetrySender::sendEventBatch(Json batch) {
    return submit(QStringLiteral("client.telemetry.ingest"), telemetryBatch(batch));
}

Task<Json> TelemetrySender::sendCrashReport(Json report) {
    if (!isFilled(textOf(member(report, "crash_id"))))
        throw failure("client crash report has no durable crash_id");
    return submit(crashReportKind, std::move(report));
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

Task<Json> TelemetrySender::submit(QString kind, Json payload) {
    if (transportModeOf(product::transportMode) != ClientBootstrapTransportMode::v3Required)
        throw failure("client observation V3 not selected");
    const Json* const events = member(payload, "events");
    const auto sent = static_cast<std::int64_t>(events ? events->size() : 0);
    Json answer;
    try {
        answer = co_await m_service.request(kind, std::move(payload));
    } catch (const EncryptedHttpException& refusal) {
        constexpr int invalidParameters = 4001;
        if (refusal.isBusinessError && refusal.code() == invalidParameters)
            throw ObservationRejected(refusal.message());
        throw;
    }

    const auto isTrue = [&answer](const char* name) { return boolOf(member(answer, name)) == true; };
    const std::int64_t accepted = intOf(member(answer, "accepted")).value_or(-1);
    if (!isTrue("acknowledged") || isTrue("retryable") || accepted < 0)
        throw failure("client observation response is not terminal");
    if (kind == crashReportKind) {
        if (accepted != 1)
            throw failure("client crash acknowledgement count invalid");
        co_return answer;
    }
    const std::int64_t rejected = intOf(member(answer, "rejected")).value_or(-1);
    if (rejected < 0 || rejected != sent - accepted || (rejected > 0 && !isTrue("permanently_rejected")))
        throw failure("client observation partial acknowledgement invalid");
    if (rejected > 0)
        throw ObservationRejected(QStringLiteral("client observation event batch was partially rejected"));
    co_return answer;
}

} // namespace vossik

#include "connection/flow_observability_outbox.h"

#include "base/async/worker.h"
#include "base/error.h"
#include "base/files.h"
#include "connection/flow_records.h"
#include "foundation/crypto.h"
#include "foundation/encrypted_log.h"

#include <QFile>
#include <QFileInfo>

namespace vossik {

namespace {

constexpr qint64 largestText = 1 << 20, largestFile = 2 << 20;

StateError failure(const char* text) {
    return StateError(QString::fromLatin1(text));
}

Json flowIdsOf(const QStringList& recordKeys) {
    Json ids = Json::array();
    for (const QString& key : recordKeys)
        ids.push_back(key.section(u':', 0, 0));
    return ids;
}

Json toJson(const FlowOutboxState& state) {
    Json pending = nullptr;
    if (const auto& batch = state.pending)
        pending = {{"payload_id", batch->payloadId},
                   {"events", batch->events},
                   {"flow_ids", flowIdsOf(batch->recordKeys())},
                   {"record_keys", batch->recordKeys()},
                   {"pending_total", batch->pendingTotal},
                   {"ring_dropped_total", batch->ringDroppedTotal},
                   {"exact_ack_supported", batch->exactAckSupported},
                   {"account_scope", state.accountScope}};
    return {{"v", 2},
            {"pending", pending},
            {"acknowledged_flow_ids", flowIdsOf(state.acknowledgedKeys)},
            {"acknowledged_record_keys", state.acknowledgedKeys},
            {"account_scope", state.accountScope.isEmpty() ? Json() : Json(state.accountScope)}};
}

FlowOutboxState fromJson(const Json& json) {
    if (intOf(member(json, "v")) != 2)
        throw failure("unsupported flow observability outbox state");
    FlowOutboxState state{.accountScope = textOf(member(json, "account_scope")).value_or(QString())};
    const Json* const keys = firstMember(json, {"acknowledged_record_keys", "acknowledged_flow_ids"});
    if (keys && keys->is_array())
        for (const Json& key : *keys)
            if (const auto known = upgradeLegacyRecordKey(textOf(&key).value_or(QString())))
                state.acknowledgedKeys += *known;
    state.acknowledgedKeys = state.acknowledgedKeys.last(
        std::min(state.acknowledgedKeys.size(), FlowObservabilityOutbox::mostKeys));

    const Json* const pending = firstMember(json, {"pending"});
    // Nobody else's flows are ever sent for an account.
    const bool isUnscoped = state.accountScope.isEmpty() ||
                            (pending && textOf(member(*pending, "account_scope")) != state.accountScope);
    if (isUnscoped && (pending || !state.acknowledgedKeys.isEmpty()))
        state.accountScope = QStringLiteral("legacy-unscoped");
    if (isUnscoped || !pending)
        return state;
    FlowBatch batch{.payloadId = textOf(member(*pending, "payload_id")).value_or(QString()),
                    .pendingTotal = clampCount(member(*pending, "pending_total")),
                    .ringDroppedTotal = clampCount(member(*pending, "ring_dropped_total")),
                    .exactAckSupported = boolOf(member(*pending, "exact_ack_supported")) == true};
    if (const Json* const events = member(*pending, "events"); events && events->is_array())
        batch.events = *events;
    if (batch.payloadId.isEmpty() || batch.events.empty())
        throw failure("invalid flow observability batch");
    state.pending = std::move(batch);
    return state;
}

} // namespace

QStringList FlowBatch::recordKeys() const {
    QStringList keys;
    for (const Json& event : events)
        keys += recordKeyOf(event);
    return keys;
}

FlowObservabilityOutbox::FlowObservabilityOutbox(RandomSource& random, StoredKey& key, const QString& folder)
    : m_random(random)
    , m_key(key)
    , m_file(folder + QStringLiteral("/flow-observability-outbox.enc")) {}

Task<FlowOutboxState> FlowObservabilityOutbox::read() {
    return m_steps.add([this] { return readNow(); });
}

Task<> FlowObservabilityOutbox::write(FlowOutboxState state) {
    return m_steps.add([this, state = std::move(state)] { return writeNow(state); });
}

Task<> FlowObservabilityOutbox::clear() {
    return m_steps.add([this] { return onWorker([path = m_file] { removeRecords(path); }); });
}

Task<FlowOutboxState> FlowObservabilityOutbox::readNow() {
    const QByteArray key = co_await m_key.get();
    co_return co_await onWorker([path = m_file, key] {
        finishReplacement(path, key);
        if (!QFile::exists(path))
            return FlowOutboxState();
        if (QFileInfo(path).size() > largestFile)
            throw failure("flow observability outbox exceeds hard size limit");
        const std::optional<QByteArray> text = openRecord(key, readFile(path).trimmed());
        const std::optional<Json> json = text ? parseJson(*text) : std::nullopt;
        if (!json)
            throw failure("flow observability outbox authentication failed");
        return fromJson(*json);
    });
}

Task<> FlowObservabilityOutbox::writeNow(FlowOutboxState state) {
    const QByteArray key = co_await m_key.get();
    co_await onWorker([path = m_file, key, nonce = m_random.bytes(gcmNonceSize), state = std::move(state)] {
        const QByteArray text = jsonBytes(toJson(state));
        if (text.size() > largestText)
            throw failure("flow observability outbox exceeds size limit");
        writeFileDurably(path, sealRecord(key, nonce, text) + '\n');
    });
}

} // namespace vossik

#include "connection/flow_observability.h"

#include "base/regex.h"
#include "base/text.h"
#include "connection/flow_records.h"
#include "foundation/crypto.h"
#include "foundation/identifiers.h"
#include "foundation/product_settings.h"

#include <algorithm>

namespace vossik {

using namespace std::chrono_literals;

namespace {

constexpr int mostFlows = 200;
constexpr qsizetype largestPayload = 512 << 10;

const Json* flowsIn(const std::optional<Json>& answer) {
    const Json* const flows = answer ? member(*answer, "flows") : nullptr;
    return flows && flows->is_array() && !flows->empty() ? flows : nullptr;
}

bool isVersionLabel(const QString& text) {
    static const QRegularExpression form = regex(u"^[A-Za-z0-9._+-]{1,32}$");
    return form.match(text).hasMatch();
}

void keepNewest(QStringList& keys) {
    keys.removeDuplicates();
    if (keys.size() > FlowObservabilityOutbox::mostKeys)
        keys.remove(0, keys.size() - FlowObservabilityOutbox::mostKeys);
}

} // namespace

FlowObservability::FlowObservability(Services services)
    : AccountBound(services.accountBound)
    , m_services(std::move(services))
    , m_outbox(m_services.random, m_services.journalKey, m_services.logFolder) {}

Json FlowObservability::payloadOf(const FlowBatch& batch) const {
    Json source = {{"app_version", product::version.toString()}};
    if (const QString version = m_services.core.coreVersion(); isVersionLabel(version))
        source["core_version"] = version;
    source["platform"] = "windows";
    return {{"payload_id", batch.payloadId},
            {"events", batch.events},
            {"source", source},
            {"delivery_health",
             {{"version", 2},
              {"source_kind", "desktop"},
              {"flow_outbox_pending", batch.pendingTotal},
              {"flow_ring_dropped_total", batch.ringDroppedTotal},
              {"flow_outbox_healthy", batch.exactAckSupported}}}};
}

QString FlowObservability::currentAccountScope() const {
    const QByteArray user = trimmed(m_services.userId().value_or(QString())).toUtf8();
    const QByteArray airport = trimmed(m_services.airport.effectiveAirportId()).toUtf8();
    if (user.isEmpty() || airport.isEmpty())
        return {};
    const QByteArray label = QByteArrayLiteral("tolvenar/flow-observability/account/v2");
    return QString::fromLatin1(CryptoService::sha256(label + '\0' + airport + '\0' + user).toHex().first(32));
}

Task<bool> FlowObservability::runUploadCycle() {
    return m_run.run([this] { return run(); });
}

Task<> FlowObservability::leaveAccount() {
    ++m_generation;
    m_run.forget();
    m_next.cancel();
    m_state.reset();
    m_uploaded.clear();
    // What the core does not let go of now has to go before the next account's flows are sent.
    return drainCorePendingFlows()
               ? m_outbox.clear()
               : m_outbox.write({.accountScope = FlowObservabilityOutbox::unscoped.toString()});
}

Task<bool> FlowObservability::run() {
    const std::uint64_t generation = m_generation;
    Progress progress = Progress::abandoned;
    try {
        progress = co_await sendAll(generation);
    } catch (const std::exception&) {
        log(QStringLiteral("upload deferred: ") + errorText(std::current_exception()));
    }
    if (generation != m_generation || currentAccountScope().isEmpty())
        co_return progress == Progress::allSent;
    // Not at the same time as all other clients.
    const std::chrono::milliseconds pause =
        progress == Progress::hasMore ? 500ms + std::chrono::milliseconds(m_services.random.below(2501))
                                      : 90s + std::chrono::seconds(m_services.random.below(121));
    m_next = m_services.clock.after(pause, [this] { runUploadCycle().detach(); });
    co_return progress == Progress::allSent;
}

Task<FlowObservability::Progress> FlowObservability::sendAll(std::uint64_t generation) {
    constexpr int mostBatches = 8;
    if (currentAccountScope().isEmpty() || (!m_state && !co_await loadOutbox(generation)))
        co_return Progress::abandoned;
    for (int i = 0; i < mostBatches; ++i) {
        if (!acknowledge(m_uploaded))
            co_return Progress::hasMore;
        if (!m_state->pending) {
            FlowOutboxState next = *m_state;
            next.pending = buildBatch();
            next.accountScope = currentAccountScope();
            if (!next.pending)
                co_return Progress::allSent;
            co_await m_outbox.write(next);
            if (generation != m_generation)
                co_return Progress::abandoned;
            m_state = std::move(next);
        }
        const FlowBatch batch = *m_state->pending;
        co_await sendBatch(batch);
        if (generation != m_generation)
            co_return Progress::abandoned;
        FlowOutboxState next = *m_state;
        next.pending.reset();
        next.acknowledgedKeys += batch.recordKeys();
        keepNewest(next.acknowledgedKeys);
        co_await m_outbox.write(next);
        if (generation != m_generation)
            co_return Progress::abandoned;
        m_state = std::move(next);
        m_uploaded += batch.recordKeys();
        keepNewest(m_uploaded);
        if (!acknowledge(batch.recordKeys()))
            co_return batch.exactAckSupported ? Progress::hasMore : Progress::allSent;
        if (batch.pendingTotal <= std::int64_t(batch.events.size()))
            co_return Progress::allSent;
        co_await afterOthers();
    }
    co_return Progress::hasMore;
}

Task<bool> FlowObservability::loadOutbox(std::uint64_t generation) {
    FlowOutboxState state;
    QString damage;
    try {
        state = co_await m_outbox.read();
    } catch (const FormatError& error) {
        damage = error.message();
        state.accountScope = FlowObservabilityOutbox::unscoped.toString();
    }
    if (generation != m_generation)
        co_return false;
    if (!state.accountScope.isEmpty() && state.accountScope != currentAccountScope()) {
        if (!drainCorePendingFlows())
            co_return false;
        if (damage.isEmpty()) {
            co_await m_outbox.clear();
        } else {
            co_await m_outbox.putAside();
            log(QStringLiteral("outbox set aside: ") + damage);
        }
        if (generation != m_generation)
            co_return false;
        state = {};
    }
    if (state.pending) {
        // An earlier version may have kept more than may be sent; then it is another batch.
        Json events = Json::array();
        for (const Json& event : state.pending->events)
            if (std::optional<Json> flow = sanitizeClosedFlow(event))
                events.push_back(std::move(*flow));
        if (events.empty()) {
            state.pending.reset();
        } else if (canonicalJsonBytes(events) != canonicalJsonBytes(state.pending->events)) {
            state.pending->events = std::move(events);
            state.pending->payloadId = randomUuid(m_services.random);
            co_await m_outbox.write(state);
            if (generation != m_generation)
                co_return false;
        }
    }
    m_uploaded = state.acknowledgedKeys;
    m_state = std::move(state);
    co_return true;
}

std::optional<FlowBatch> FlowObservability::buildBatch() {
    const std::optional<Json> answer = m_services.core.pendingFlowsJson(mostFlows);
    const Json* const flows = flowsIn(answer);
    if (!flows)
        return std::nullopt;
    const std::int64_t told = clampCount(member(*answer, "pending"));
    FlowBatch batch{.payloadId = randomUuid(m_services.random),
                    .pendingTotal = std::clamp<std::int64_t>(told, std::int64_t(flows->size()), 0xFFFFFFFF),
                    .ringDroppedTotal = clampCount(member(*answer, "dropped")),
                    .exactAckSupported = m_services.core.canAcknowledge()};
    qsizetype size = jsonBytes(payloadOf(batch)).size();
    QStringList keys = m_uploaded;
    for (const Json& record : *flows) {
        const std::optional<Json> flow = sanitizeClosedFlow(record);
        if (!flow || keys.contains(recordKeyOf(*flow)))
            continue;
        size += jsonBytes(*flow).size() + 1;
        if (size > largestPayload || batch.events.size() == std::size_t(mostFlows))
            break;
        keys += recordKeyOf(*flow);
        batch.events.push_back(*flow);
    }
    return batch.events.empty() ? std::nullopt : std::optional(batch);
}

// Ends when the service is done with all of it, also with what it has refused for good.
Task<> FlowObservability::sendBatch(FlowBatch batch) {
    Json answer;
    try {
        answer = co_await m_services.sender.sendFlows(payloadOf(batch));
    } catch (const ObservationRejected& refusal) {
        log(QStringLiteral("batch refused for good: ") + refusal.text());
        co_return;
    }
    log(QStringLiteral("uploaded %1 close summaries; permanently rejected %2")
            .arg(intOf(member(answer, "accepted")).value_or(0))
            .arg(intOf(member(answer, "rejected")).value_or(0)));
}

// True when the core has forgotten them, or never forgets any.
bool FlowObservability::acknowledge(QStringList keys) {
    constexpr qsizetype mostAtOnce = 500;
    if (!m_services.core.canAcknowledge())
        return true;
    for (; !keys.isEmpty(); keys.remove(0, std::min(mostAtOnce, keys.size()))) {
        const QStringList some = keys.first(std::min(mostAtOnce, keys.size()));
        if (!m_services.core.acknowledgeUploadedFlows(some))
            return false;
        m_uploaded.removeIf([&some](const QString& key) { return some.contains(key); });
    }
    return true;
}

// True when the core holds no flow any more.
bool FlowObservability::drainCorePendingFlows() {
    constexpr int mostRounds = 64;
    if (!m_services.core.isLoaded())
        return false; // it may have kept some
    for (int i = 0; i < mostRounds; ++i) {
        const std::optional<Json> answer = m_services.core.pendingFlowsJson(mostFlows);
        if (!answer)
            return true;
        const Json* const flows = member(*answer, "flows");
        if (!flows || !flows->is_array())
            break; // it tells nothing of them
        if (flows->empty())
            return true;
        QStringList keys;
        for (const Json& flow : *flows)
            keys += recordKeyOf(flow);
        if (!m_services.core.acknowledgeUploadedFlows(keys))
            break;
    }
    log(QStringLiteral("uploader remains disabled after legacy account boundary"));
    return false;
}

} // namespace vossik

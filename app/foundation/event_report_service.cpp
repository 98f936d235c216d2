/*
 * Sends client events in two ways. recordEvent sends an event at once or puts it into m_queue,
 * from which flushEvents sends batches; these live in memory alone. enqueueOperationalEvent puts a
 * record into both m_pending and the outbox, where it stays until drain has sent it or given it
 * up, unless m_pending overflows or the account is left. A timer of five minutes drives the
 * flushes, and one with random, growing delays drives the drains. leaveAccount raises the
 * generation counters, by which a coroutine that resumes later sees that its data is gone and
 * stops.
 */
#include "foundation/event_report_service.h"

#include "base/text.h"
#include "foundation/identifiers.h"
#include "foundation/redaction.h"

#include <QScopeGuard>
#include <algorithm>

namespace vossik {

using namespace std::chrono_literals;

namespace {

constexpr std::size_t longestQueue = 500;
constexpr std::size_t batchSize = 50;
constexpr std::size_t mostPending = 256;
// Limits both what is asked of the outbox and what one drain handles.
constexpr int mostDrained = 50;
// The longest waits for drain steps 0 to 3; the last one then repeats.
constexpr std::chrono::microseconds drainDelays[] = {60s, 120s, 240s, 600s};

template <class Records>
auto find(Records& records, const QString& eventId) {
    return std::ranges::find(records, eventId, [](const auto& record) { return record.first; });
}

} // namespace

EventReportService::EventReportService(Services services)
    : m_services(std::move(services))
    , m_flushTimer(m_services.clock.every(5min, [this] { flushEvents().detach(); })) {}

ClientEvent EventReportService::makeEvent(ClientEventType type, Json data) const {
    // The user is noted now, so an event keeps its owner when the account changes before it is
    // sent.
    return {.id = makeIdentifier(u"event", m_services.random),
            .deviceId = m_services.context.deviceId().value_or(QString()),
            .type = type,
            .time = m_services.clock.now(),
            .data = std::move(data),
            .userId = m_services.context.userId()};
}

// --- What may be lost with the process ---

Task<QString> EventReportService::recordEvent(Json data, ClientEventType type, bool isRealtime,
                                              std::optional<EventLevel> level) {
    try {
        ClientEvent event = makeEvent(type, std::move(data));
        event.level = level;
        event.isRealtime = isRealtime;
        // Copied because the event is moved away below. A returned id does not prove delivery, as
        // sendSingle logs its failures and goes on.
        const QString id = event.id;
        if (isRealtime)
            co_await sendSingle(std::move(event));
        else
            co_await buffer(std::move(event));
        co_return id;
    } catch (const std::exception&) {
        log(QStringLiteral("记录事件异常: ") + errorText(std::current_exception()));
    }
    co_return QString();
}

Task<> EventReportService::sendSingle(ClientEvent event) {
    try {
        co_await m_services.sender.sendEvent(event.singleEvent());
        log(QStringLiteral("事件上报成功 (%1)").arg(wireText(event.type)));
    } catch (const std::exception&) {
        log(QStringLiteral("上报单事件异常: ") + errorText(std::current_exception()));
    }
}

Task<> EventReportService::buffer(ClientEvent event) {
    int evicted = 0;
    // Makes room for one more: at 500 events the oldest goes and the new one brings the queue back
    // to 500. An evicted event that is also in m_batch is still sent.
    for (; m_queue.size() >= longestQueue; ++evicted)
        m_queue.pop_front();
    if (evicted > 0)
        log(QStringLiteral("Buffer overflow, evicted %1 oldest events").arg(evicted));
    const QString type = wireText(event.type);
    m_queue.push_back(std::move(event));
    log(QStringLiteral("事件已缓冲 (%1) - 缓冲队列: %2/50").arg(type).arg(m_queue.size()));
    if (m_queue.size() >= batchSize)
        co_await flushEvents();
}

Task<> EventReportService::flushEvents() {
    // A flush suspends while it sends, so the timer or buffer may call again in the meantime; that
    // call returns at once.
    if (m_isFlushing || (m_queue.empty() && m_batch.empty()))
        co_return;
    m_isFlushing = true;
    const auto end = qScopeGuard([this] { m_isFlushing = false; });
    try {
        co_await flush();
    } catch (const std::exception&) {
        log(QStringLiteral("刷新缓冲区异常: ") + errorText(std::current_exception()));
    }
}

Task<> EventReportService::flush() {
    const int generation = m_batchGeneration;
    // Copies the events and leaves them in the queue. After a failure m_batch stays as it is, so
    // the next try sends the same events even if the queue has changed.
    if (m_batch.empty())
        m_batch.assign(m_queue.begin(),
                       m_queue.begin() + static_cast<std::ptrdiff_t>(std::min(batchSize, m_queue.size())));
    log(QStringLiteral("开始上报 %1 个事件...").arg(m_batch.size()));
    // Counts calls, not time: a flush that buffer asks for uses up a pass just as one of the timer
    // does.
    if (m_passedOver > 0) {
        --m_passedOver;
        log(QStringLiteral("Backoff active (cycle=%1, %2 ticks remaining), skipping flush")
                .arg(m_failedBatches)
                .arg(m_passedOver));
        co_return;
    }
    const Outcome outcome = co_await sendBatch(m_batch);
    // The account was left during the sending, and the result must not touch the batch or queue of
    // the next one.
    if (generation != m_batchGeneration)
        co_return;
    if (outcome == Outcome::failed) {
        m_failedBatches = std::min(m_failedBatches + 1, 32);
        // The first failure skips 2 flushes, so the third call sends again; the fourth skips 16,
        // and from the fifth on it is 24.
        m_passedOver = m_failedBatches < 5 ? 1 << m_failedBatches : 24;
        log(QStringLiteral("批量上报失败 (cycle=%1), 下 %2 个周期后重试")
                .arg(m_failedBatches)
                .arg(m_passedOver));
        co_return;
    }
    // A refused batch gets here as well and is removed like a sent one, or it would block those
    // behind it.
    m_failedBatches = m_passedOver = 0;
    const Batch done = std::exchange(m_batch, {});
    // Matched by id rather than cut off the front, because buffer may have evicted or added events
    // during the sending.
    std::erase_if(m_queue, [&done](const ClientEvent& event) {
        return std::ranges::find(done, event.id, &ClientEvent::id) != done.end();
    });
    if (outcome == Outcome::sent)
        log(QStringLiteral("批量上报成功, 剩余 %1 个事件").arg(m_queue.size()));
}

// Takes the batch by value, since leaveAccount can clear m_batch while this waits for the answer.
Task<EventReportService::Outcome> EventReportService::sendBatch(Batch batch) {
    Json events = Json::array();
    for (const ClientEvent& event : batch)
        events.push_back(event.batchElement());
    Json payload = {{"device_id", m_services.context.deviceId().value_or(QString())}};
    payload["events"] = std::move(events);
    try {
        const Json answer = co_await m_services.sender.sendEventBatch(std::move(payload));
        const Json* const inserted = firstMember(answer, {"inserted"});
        log(QStringLiteral("批量上报成功 (%1 个事件, 插入 %2 条)")
                .arg(QString::number(batch.size()),
                     inserted ? textForm(*inserted) : QString::number(batch.size())));
        co_return Outcome::sent;
    } catch (const ObservationRejected& error) {
        log(QStringLiteral("the service refuses events of a batch for good, dropped: ") + error.text());
        co_return Outcome::refused;
    } catch (const std::exception&) {
        log(QStringLiteral("批量上报异常: ") + errorText(std::current_exception()));
    }
    co_return Outcome::failed;
}

// --- What must arrive ---

Task<> EventReportService::reportOperationalError(OperationalError error) {
    constexpr qsizetype longestName = 96;
    constexpr qsizetype longestMessage = 512;
    Json data = {{"source", error.source}};
    data["context"] = cutCodePoints(error.context, longestName);
    data["error_type"] = cutCodePoints(error.type, longestName);
    // Redacted before it is cut: a cut through a secret could leave a piece that the redaction no
    // longer recognizes.
    data["message"] = cutCodePoints(redactSensitiveText(error.message), longestMessage);
    data["occurred_at"] = utcDateTime(m_services.clock.now()).toString(Qt::ISODateWithMs);
    if (error.details.is_object() && !error.details.empty())
        data["details"] = error.details;
    if (Json flows = m_services.context.recentFlows(); flows.is_array() && !flows.empty())
        data["recent_flows"] = std::move(flows);
    if (const auto session = m_services.context.connectionSessionId())
        data["connection_session_id"] = *session;

    ClientEvent event = makeEvent(ClientEventType::operationalError, std::move(data));
    event.level = EventLevel::warning;
    // The outbox takes none without a trace, and what the client finds out by itself has none.
    event.traceId = error.traceId.isEmpty() ? event.id : error.traceId;
    event.sequence = m_services.context.nextEventSequence();
    return enqueueOperationalEvent(event.outboxRecord());
}

Task<> EventReportService::enqueueOperationalEvent(Json record, bool isSentNow) {
    const int generation = m_outboxGeneration;
    const std::optional<QString> eventId = textOf(member(record, "event_id"));
    if (!eventId)
        throw ArgumentError(QStringLiteral("event.event_id"));
    // A known id replaces its record in place, and nothing is evicted for it. A new one at 256
    // pending pushes out the oldest, from memory alone; the outbox keeps its copy.
    const bool isNew = find(m_pending, *eventId) == m_pending.end();
    for (; isNew && m_pending.size() >= mostPending; ++m_droppedCount)
        m_pending.erase(m_pending.begin());
    // Written before the record is copied, so memory and outbox carry the same total. leaveAccount
    // does not reset it.
    if (const auto data = record.find("event_data");
        m_droppedCount > 0 && data != record.end() && data->is_object())
        (*data)["client_outbox_memory_dropped_total"] = m_droppedCount;
    // Memory comes first, so the event can still be sent when the outbox fails to store it.
    if (isNew)
        m_pending.emplace_back(*eventId, record);
    else
        find(m_pending, *eventId)->second = record;

    try {
        co_await m_services.outbox.putEvent(std::move(record));
    } catch (const std::exception&) {
        log(QStringLiteral("operational outbox persist failed: ") + errorText(std::current_exception()));
    }
    if (generation != m_outboxGeneration)
        co_return;
    // A new event starts the delays over from the shortest.
    resetDrainTimer();
    if (isSentNow)
        co_await drainOperationalEvents();
}

Task<bool> EventReportService::drainOperationalEvents() {
    // One drain at a time, or two could send the same record. False also tells drainAll to stop
    // asking.
    if (m_draining && !m_draining->isFinished())
        co_return false;
    const Task<bool> draining = drain();
    m_draining = draining;
    co_return co_await draining;
}

Task<> EventReportService::drainAll() {
    // One that is under way may have begun before the last events came.
    if (m_draining)
        co_await m_draining->end();
    while (co_await drainOperationalEvents()) {
    }
}

Task<QStringList> EventReportService::sendLast(std::chrono::milliseconds limit) {
    constexpr qsizetype mostSessions = 32;
    const Task<> sending = drainAll();
    sending.ignoreFailure();
    // What is still in m_pending after this wait has not been settled; its connection sessions are
    // gathered below, without repeats and up to 32.
    co_await LimitedAwaiter(m_services.clock, sending, limit);

    QStringList sessions;
    for (const auto& [eventId, record] : m_pending) {
        const Json* const data = member(record, "event_data");
        const std::optional<QString> session =
            data ? textOf(member(*data, "connection_session_id")) : std::nullopt;
        if (session && !sessions.contains(*session) && sessions.size() < mostSessions)
            sessions += *session;
    }
    co_return sessions;
}

// Those of the outbox, then those that only the memory has. What is in both is taken from the memory.
Task<EventReportService::Records> EventReportService::waitingRecords(int generation) {
    Records records;
    try {
        for (Json& event : co_await m_services.outbox.pendingEvents(mostDrained))
            if (const auto eventId = unlessEmpty(textOf(member(event, "event_id"))))
                records.emplace_back(*eventId, std::move(event));
    } catch (const std::exception&) {
        log(QStringLiteral("operational outbox read failed: ") + errorText(std::current_exception()));
    }
    if (generation != m_outboxGeneration)
        co_return Records();
    // With A and B in the outbox and B and C in memory, the result is A, B from memory, C. When
    // the outbox cannot be read, memory alone supplies the records.
    for (const auto& [eventId, record] : m_pending) {
        if (const auto known = find(records, eventId); known != records.end())
            known->second = record;
        else
            records.emplace_back(eventId, record);
    }
    co_return records;
}

Task<bool> EventReportService::drain() {
    const int generation = m_outboxGeneration;
    Records records = co_await waitingRecords(generation);
    records.resize(std::min<std::size_t>(records.size(), mostDrained));
    int settled = 0;
    for (auto& [eventId, record] : records) {
        // Stays where it is and does not count as settled, but those after it still get their
        // turn.
        if (dispositionOf(record) == OperationalEventUploadDisposition::waitForAccount)
            continue;
        // The first failure ends the pass; the rest wait for a later drain.
        if (generation != m_outboxGeneration ||
            !co_await settleRecord(eventId, std::move(record), generation))
            co_return false;
        ++settled;
    }
    // A full pass of 50 suggests that more are waiting. Without the test of settled, drainAll
    // would loop forever over 50 records that wait for an account.
    co_return settled > 0 && records.size() == mostDrained;
}

// Whether the drain goes on with the next one.
Task<bool> EventReportService::settleRecord(QString eventId, Json record, int generation) {
    const OperationalEventUploadDisposition disposition = dispositionOf(record);
    // A record of another account is not sent, but is acknowledged and forgotten below like a sent
    // one.
    if (disposition != OperationalEventUploadDisposition::discardWrongAccount) {
        try {
            if (disposition == OperationalEventUploadDisposition::preAuth)
                co_await m_services.sender.sendPreAuthEvent(std::move(record));
            else
                co_await m_services.sender.sendEvent(std::move(record));
        } catch (const ObservationRejected& error) {
            // It would stand in the way of all that come after it.
            log(QStringLiteral("the service refuses an operational event for good, dropped: ") +
                error.text());
        } catch (const std::exception&) {
            log(QStringLiteral("operational error upload failed: ") + errorText(std::current_exception()));
            co_return false;
        }
        // leaveAccount has cleared the outbox and m_pending, so there is nothing left to
        // acknowledge.
        if (generation != m_outboxGeneration)
            co_return false;
    }
    try {
        // Comes after the sending and before forget. If it fails, the record stays and is sent
        // again, so the service can receive the same event_id twice.
        co_await m_services.outbox.acknowledgeEvent(eventId);
    } catch (const std::exception&) {
        log(QStringLiteral("operational outbox ack failed: ") + errorText(std::current_exception()));
        co_return false;
    }
    forget(eventId);
    co_return true;
}

EventReportService::OperationalEventUploadDisposition
EventReportService::dispositionOf(const Json& record) const {
    // A record of "u1" is sent while "u1" is signed in, waits while nobody is, and is discarded
    // under "u2". One without an owner goes the way for events before sign-in, and one with a
    // blank owner is discarded.
    const Json* const owner = firstMember(record, {"user_id"});
    if (!owner)
        return OperationalEventUploadDisposition::preAuth;
    const QString ownerId = trimmed(textOf(owner).value_or(QString()));
    if (ownerId.isEmpty())
        return OperationalEventUploadDisposition::discardWrongAccount;
    const QString userId = trimmed(m_services.context.userId().value_or(QString()));
    if (userId.isEmpty())
        return OperationalEventUploadDisposition::waitForAccount;
    return ownerId == userId ? OperationalEventUploadDisposition::authenticated
                             : OperationalEventUploadDisposition::discardWrongAccount;
}

void EventReportService::forget(const QString& eventId) {
    std::erase_if(m_pending, [&eventId](const auto& record) { return record.first == eventId; });
}

void EventReportService::resetDrainTimer() {
    m_drainStep = 0;
    // The raised number keeps a drainOnTime that is still under way from setting a timer of its
    // own.
    scheduleDrain(++m_drainTimerGeneration);
}

void EventReportService::scheduleDrain(int timerGeneration) {
    if (timerGeneration != m_drainTimerGeneration)
        return;
    // Spread evenly, so that clients which lost the service together do not come back together.
    const auto delay = drainDelays[m_drainStep] * m_services.random.fraction();
    m_drainTimer = m_services.clock.after(std::chrono::floor<std::chrono::milliseconds>(delay),
                                          [this, timerGeneration] { drainOnTime(timerGeneration).detach(); });
}

Task<> EventReportService::drainOnTime(int timerGeneration) {
    const Task<bool> draining = drainOperationalEvents();
    // Waits for the end first, so that the next timer is set before the last line passes on how
    // the drain went.
    co_await draining.end();
    // An event that came during the drain has already set a newer timer, which then stands.
    // Otherwise the step grows up to 3, and the timer goes on even with nothing pending.
    if (timerGeneration == m_drainTimerGeneration) {
        m_drainStep = std::min(m_drainStep + 1, std::size(drainDelays) - 1);
        scheduleDrain(timerGeneration);
    }
    co_await draining;
}

Task<> EventReportService::leaveAccount() {
    // Raised before the clearing. As this is no coroutine, memory is already empty when it
    // returns, and the task stands for the outbox alone. The counts of failed and skipped flushes
    // carry over.
    ++m_outboxGeneration;
    ++m_batchGeneration;
    m_pending.clear();
    m_queue.clear();
    m_batch.clear();
    return m_services.outbox.clear();
}

} // namespace vossik

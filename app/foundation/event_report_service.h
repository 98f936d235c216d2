// Tells the service of events: what may be lost in batches, errors and connections from an outbox on the
// disk.
#pragma once

#include "base/async/clock.h"
#include "base/log_line.h"
#include "base/random.h"
#include "foundation/client_event.h"
#include "foundation/operational_error_outbox.h"
#include "foundation/report_context.h"
#include "foundation/telemetry_sender.h"

#include <deque>

namespace vossik {

struct OperationalError {
    QString context;
    QString type;
    QString message;
    QString traceId;
    Json details; // an object, or null
    QString source = QStringLiteral("error_display");
};

// Sends every five minutes what waits in memory, and after growing pauses what waits in the outbox.
class EventReportService {
public:
    struct Services {
        Clock& clock;
        RandomSource& random;
        TelemetrySender& sender;
        OperationalErrorOutbox& outbox;
        ReportContext& context;
        LogLine log;
    };
    explicit EventReportService(Services services);

    // --- What may be lost with the process ---

    // Gives the event's identifier, or an empty text. Never fails. A realtime event is sent at once, others
    // fifty at a time.
    Task<QString> recordEvent(Json data, ClientEventType type, bool isRealtime,
                              std::optional<EventLevel> level = {});
    // One chance to send a batch; after failures more and more of them are passed over.
    Task<> flushEvents();

    // --- What must arrive ---

    Task<> reportOperationalError(OperationalError error);
    // Takes an outbox record. Ends when the outbox has it and, unless told otherwise, after a drain.
    Task<> enqueueOperationalEvent(Json record, bool isSentNow = true);
    // Sends up to fifty events, unless that is under way. Gives whether more may go at once.
    Task<bool> drainOperationalEvents();
    // Drains again soon, and from then on from time to time.
    void resetDrainTimer();

    // For an account that is about to end: sends what waits, for so long at most. Gives the connection
    // sessions of which the service has not learnt all.
    Task<QStringList> sendLast(std::chrono::milliseconds limit);
    Task<> leaveAccount();

private:
    // Whose an event is, beside who is signed in.
    enum class OperationalEventUploadDisposition {
        authenticated,
        preAuth,
        waitForAccount,
        discardWrongAccount
    };
    enum class Outcome { sent, failed, refused };
    using Batch = std::vector<ClientEvent>;
    using Records = std::vector<std::pair<QString, Json>>; // by event identifier, in their order

    ClientEvent makeEvent(ClientEventType type, Json data) const;
    Task<> buffer(ClientEvent event);
    Task<> sendSingle(ClientEvent event);
    Task<> flush();
    Task<Outcome> sendBatch(Batch batch);

    Task<Records> waitingRecords(int generation);
    Task<bool> drain();
    Task<> drainAll();
    Task<bool> settleRecord(QString eventId, Json record, int generation);
    OperationalEventUploadDisposition dispositionOf(const Json& record) const;
    void forget(const QString& eventId);
    void scheduleDrain(int timerGeneration);
    Task<> drainOnTime(int timerGeneration);
    void log(const QString& line) const { m_services.log(QStringLiteral("EventReportService: ") + line); }

    const Services m_services;

    std::deque<ClientEvent> m_queue;
    Batch m_batch; // being sent, until that succeeds
    bool m_isFlushing = false;
    int m_batchGeneration = 0;
    int m_failedBatches = 0;
    int m_passedOver = 0; // chances still to be passed over
    Timer m_flushTimer;

    Records m_pending;
    std::int64_t m_droppedCount = 0;
    std::optional<Task<bool>> m_draining;
    int m_outboxGeneration = 0;
    Timer m_drainTimer;
    int m_drainTimerGeneration = 0;
    std::size_t m_drainStep = 0;
};

} // namespace vossik

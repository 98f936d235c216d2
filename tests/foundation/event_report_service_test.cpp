/*
 * Checks the way of client events to the service, from the shape of one batch up to buffering,
 * retries and changes of account. TelemetrySender turns events into calls, in one form for a
 * legacy service and another for the current one. EventReportService keeps ordinary events in a
 * buffer and operational errors in the encrypted outbox, and hands both to the sender. Time moves
 * when a test advances the client's clock, after which settle() lets the work that fell due run
 * before the results are compared.
 */
#include "foundation/event_report_service.h"

#include "base/files.h"
#include "foundation/encrypted_log.h"
#include "tests/foundation/report_fakes.h"
#include "tests/foundation/test_client.h"

#include <gtest/gtest.h>

using namespace vossik;
using namespace std::chrono_literals;

namespace {

Json eventsOf(int count) {
    Json events = Json::array();
    for (int i = 0; i < count; ++i)
        events.push_back({{"event_id", "e" + std::to_string(i)}, {"device_id", "d"}});
    return {{"events", events}};
}

} // namespace

// A single event becomes a batch of one that takes its payload_id from event_id, loses device_id
// and user_id, and has its batch_seq of -1 raised to 0. 200 events still fit; 201, none, or an
// events field that is not a list of objects is refused.
TEST(TelemetryBatch, HoldsOnlyWhatTheServiceTakes) {
    EXPECT_EQ(
        jsonText(TelemetrySender::telemetryBatch(
            {{"event_id", "e"}, {"device_id", "d"}, {"user_id", "u"}, {"timestamp", 1}, {"batch_seq", -1}})),
        QStringLiteral(R"({"kind":"events","payload_id":"e","batch_seq":0,"batch_total":1,)"
                       R"("events":[{"event_id":"e","timestamp":1}]})"));
    EXPECT_EQ(
        TelemetrySender::telemetryBatch({{"payload_id", " p "}, {"events", {Json::object()}}})["payload_id"],
        "p");
    EXPECT_EQ(TelemetrySender::telemetryBatch(eventsOf(200))["events"].size(), 200U);
    for (const Json& refused :
         {eventsOf(201), eventsOf(0), Json{{"events", 1}}, Json{{"events", {1}}}, Json::object()})
        EXPECT_THROW(TelemetrySender::telemetryBatch(refused), StateError) << refused.dump();
}

// true picks the legacy form: payloads go out unchanged, device_id and user_id included, each kind
// under its own action.
TEST(TelemetrySender, GivesALegacyServiceWhatThereIs) {
    FakeServiceCalls calls;
    TelemetrySender sender(calls, true);
    const Json event = {{"event_id", "e"}, {"device_id", "d"}, {"user_id", "u"}};
    const Json report = {{"crash_id", "c"}, {"device_id", "d"}, {"timestamp", 1}};
    await(sender.sendEvent(event));
    await(sender.sendPreAuthEvent(event));
    await(sender.sendEventBatch(eventsOf(2)));
    await(sender.sendCrashReport(report));
    const std::vector<std::pair<QString, Json>> expected = {{QStringLiteral("device.event"), event},
                                                            {QStringLiteral("device.pre_auth_event"), event},
                                                            {QStringLiteral("device.events"), eventsOf(2)},
                                                            {QStringLiteral("device.crash_report"), report}};
    EXPECT_EQ(calls.sent, expected);
}

TEST(TelemetrySender, KeepsFlowsUntilALegacyServiceHasWrittenThem) {
    FakeServiceCalls calls;
    TelemetrySender sender(calls, true);
    const Json flows = {{"payload_id", "p"}, {"events", {1, 2, 3}}, {"source", {{"platform", "windows"}}}};
    // The flows may be let go once each of the 3 events is accounted for. accepted alone is no
    // proof; it needs deduped or a ch_inserted of 3 as well. A permanent rejection also ends the
    // matter, since 2 accepted and 1 rejected make 3. retryable, or an acknowledged of false,
    // outweighs matching numbers, and 3.5 is no count.
    const struct {
        const char* answer;
        bool isDone;
    } cases[] = {
        {R"({"accepted":3,"deduped":true})", true},
        {R"({"accepted":3,"ch_inserted":3,"rejected":0})", true},
        {R"({"accepted":3.0,"ch_inserted":3.0,"rejected":0.0})", true},
        {R"({"accepted":3.5,"ch_inserted":3})", false},
        {R"({"accepted":3,"ch_inserted":2})", false},
        {R"({"accepted":3})", false},
        {R"({"accepted":2,"rejected":1,"deduped":true})", false},
        {R"({"acknowledged":true,"accepted":2,"rejected":1,"permanently_rejected":true})", true},
        {R"({"acknowledged":true,"retryable":true,"accepted":3,"rejected":0})", false},
        {R"({"acknowledged":false,"accepted":3,"deduped":true})", false},
    };
    for (const auto& c : cases) {
        calls.answers[QStringLiteral("device.flow_events")] = parseJsonOrThrow(c.answer);
        bool isDone = true;
        try {
            await(sender.sendFlows(flows));
        } catch (const StateError&) {
            isDone = false;
        }
        EXPECT_EQ(isDone, c.isDone) << c.answer;
        EXPECT_EQ(calls.sent.back().second, flows);
    }
}

class EventReportServiceTest : public testing::Test {
protected:
    ~EventReportServiceTest() override { settle(); }

    qsizetype lines(const char* part) const { return client.lines.filter(QString::fromUtf8(part)).size(); }
    void record(int count) {
        for (int i = 0; i < count; ++i)
            EXPECT_FALSE(
                await(events.recordEvent({{"n", i}}, ClientEventType::certificatePinningFailed, false))
                    .isEmpty());
    }
    void report(const char* message, const char* traceId = "trace") {
        await(events.reportOperationalError({.context = QStringLiteral("connect"),
                                             .type = QStringLiteral("TimeoutError"),
                                             .message = QString::fromUtf8(message),
                                             .traceId = QString::fromUtf8(traceId)}));
    }
    // The messages that the service got, in their order.
    QString told() const {
        // Reading the first event of each payload is enough here, as operational errors go out one
        // to a payload.
        QStringList messages;
        for (const auto& [action, payload] : service.calls.sent)
            messages += textForm(payload["events"][0]["event_data"]["message"]);
        return messages.join(u' ');
    }
    std::size_t waiting() { return await(outbox.pendingEvents(100)).size(); }

    const QTemporaryDir folder;
    TestClient client{folder};
    OperationalErrorOutbox outbox{client.clock, client.random, client.journalKey, client.folder, client.log};
    ReportingService service;
    TelemetrySender sender{service.calls, false};
    FakeReportContext context;
    EventReportService events{{.clock = client.clock,
                               .random = client.random,
                               .sender = sender,
                               .outbox = outbox,
                               .context = context,
                               .log = client.log}};
};

TEST_F(EventReportServiceTest, SendsFiftyAtATimeAndPassesOverChancesAfterFailures) {
    service.isDown = true;
    record(50);
    EXPECT_EQ(service.calls.sent.size(), 1U);
    const Json batch = service.calls.sent[0].second["events"];
    service.isDown = false;
    record(2); // two chances passed over
    EXPECT_EQ(service.calls.sent.size(), 1U);
    // Five minutes bring the next try by timer. It must carry the same 50 events in the same order
    // as the failed one. Of the 52 recorded 2 remain, which is what the Chinese log line reports
    // along with the success.
    client.clock.advance(5min);
    settle();
    ASSERT_EQ(service.calls.sent.size(), 2U);
    EXPECT_EQ(service.calls.sent[1].second["events"], batch);
    EXPECT_EQ(lines("批量上报成功, 剩余 2 个事件"), 1);

    // The two left over are refused for good in the first flush and dropped, so the second has
    // nothing to send.
    service.refused = 1;
    await(events.flushEvents());
    await(events.flushEvents());
    EXPECT_EQ(service.calls.sent.size(), 3U) << "what is refused for good came again";

    service.isDown = true;
    // With the buffer empty again, 501 events are one more than its 500 places. Failed sends free
    // none, so the oldest is evicted.
    record(501);
    EXPECT_EQ(lines("Buffer overflow, evicted 1 oldest events"), 1);
}

TEST_F(EventReportServiceTest, KeepsErrorsUntilTheServiceHasThem) {
    service.isDown = true;
    report("first password=hunter2");
    report("second", ""); // nobody was shown one
    EXPECT_EQ(waiting(), 2U);
    service.isDown = false;
    service.calls.sent.clear();
    service.refused = 1; // which holds up nothing
    // A minute is enough for the next try. The first error is refused and the second taken, and
    // both leave the outbox.
    client.clock.advance(60s);
    settle();
    EXPECT_EQ(told(), QStringLiteral("first password=<redacted> second"));
    EXPECT_EQ(waiting(), 0U);
    const Json& sent = service.calls.sent[0].second["events"][0];
    // No user is set in the context, so the errors go by the pre-auth action.
    EXPECT_EQ(service.calls.sent[0].first, QStringLiteral("client.telemetry.preauth"));
    EXPECT_EQ(sent["event_type"], "operational_error");
    EXPECT_EQ(sent["event_level"], "warning");
    EXPECT_EQ(sent["event_sequence"], 0);
    EXPECT_EQ(sent["event_data"]["connection_session_id"], "session");
}

TEST_F(EventReportServiceTest, SendsNoEventOfAnotherAccount) {
    service.isDown = true;
    context.user = QStringLiteral("a");
    report("a");
    context.user = QStringLiteral("b");
    report("b");
    service.calls.sent.clear();
    service.isDown = false;
    // With nobody signed in, b's error is neither sent nor dropped; it waits until b is back.
    context.user.reset();
    await(events.drainOperationalEvents());
    EXPECT_EQ(told(), QString());
    EXPECT_EQ(waiting(), 1U) << "that of a was not let go when b was there";
    context.user = QStringLiteral("b");
    await(events.drainOperationalEvents());
    EXPECT_EQ(told(), QStringLiteral("b"));
    EXPECT_EQ(service.calls.sent[0].first, QStringLiteral("client.telemetry.ingest"));

    service.isDown = true;
    report("b2");
    EXPECT_EQ(await(events.sendLast(2s)), QStringList(QStringLiteral("session")));
    // The service is still down, so b2 cannot have been delivered: leaving the account clears what
    // waits.
    await(events.leaveAccount());
    EXPECT_EQ(waiting(), 0U);
}

TEST_F(EventReportServiceTest, SendsAllThatWaitsBeforeAnAccountEnds) {
    // Has to match user_id in the events below, as those of another account are let go unsent.
    context.user = QStringLiteral("a");
    QByteArray journal;
    for (int i = 0; i < 51; ++i) { // one more than go at once
        const std::string id = "e" + std::to_string(i);
        const Json event = {
            {"event_id", id}, {"trace_id", "t"}, {"event_type", "operational_error"}, {"user_id", "a"}};
        // Built by hand in the form that the outbox reads: one sealed put record on each line.
        // This works because the outbox has not been used before the file is written.
        journal += sealRecord(await(client.journalKey.get()), client.random.bytes(12),
                              jsonBytes({{"v", 2}, {"op", "put"}, {"event_id", id}, {"event", event}})) +
                   '\n';
    }
    writeFileDurably(folder.filePath(QStringLiteral("operational-error-outbox.log.enc")), journal);
    await(events.sendLast(2s));
    EXPECT_EQ(waiting(), 0U);
}

/*
 * Runs the outbox on an encrypted journal in a temporary folder and checks which events stay
 * pending after duplicates, confirmations, cut lines, rewriting and leftover files. The fixture
 * can seal journal lines itself with the key that the outbox is given, so a test can lay down
 * files the outbox did not write. Most checks go through pending(), which turns the events into
 * one string of ids.
 */
#include "foundation/operational_error_outbox.h"

#include "base/error.h"
#include "base/files.h"
#include "foundation/encrypted_log.h"
#include "tests/foundation/test_client.h"

#include <QFile>
#include <QFileInfo>
#include <gtest/gtest.h>

using namespace vossik;

class OperationalErrorOutboxTest : public testing::Test {
protected:
    static Json event(const std::string& id, const std::string& trace = "t") {
        return {{"event_id", id}, {"trace_id", trace}, {"event_type", "operational_error"}};
    }
    // Seals with 12 fresh random bytes, so the same record gives different bytes each time, and
    // ends the line as the journal needs it.
    QByteArray line(const Json& record) {
        return sealRecord(await(client.journalKey.get()), client.random.bytes(12), jsonBytes(record)) + '\n';
    }
    // Keeps the order in which the outbox returns the events, so "a b " checks order and number at
    // once.
    std::string pending(int limit = 100) {
        std::string ids;
        for (const Json& event : await(outbox.pendingEvents(limit)))
            ids += event["event_id"].get<std::string>() + ' ';
        return ids;
    }

    // Members are built in this order and destroyed in reverse: the client needs the folder, and
    // the outbox holds on to parts of the client.
    const QTemporaryDir folder;
    TestClient client{folder};
    OperationalErrorOutbox outbox{client.clock, client.random, client.journalKey, client.folder, client.log};
    const QString file = folder.filePath(QStringLiteral("operational-error-outbox.log.enc"));
};

TEST_F(OperationalErrorOutboxTest, KeepsEventsUntilTheyAreConfirmed) {
    // This put is not awaited before the next one is made, yet a must still come before b.
    const Task<> first = outbox.putEvent(event("a"));
    await(outbox.putEvent(event("b")));
    const qint64 size = QFileInfo(file).size();
    // An id that is already pending adds no byte to the file.
    await(outbox.putEvent(event("a")));
    EXPECT_EQ(QFileInfo(file).size(), size);
    EXPECT_EQ(pending(), "a b ");
    // A limit of 0 still yields one event.
    EXPECT_EQ(pending(0), "a ");
    await(outbox.acknowledgeEvent(QStringLiteral("a")));
    EXPECT_EQ(pending(), "b ");

    // A crash cut the last line short.
    QFile journal(file);
    // The last line is the confirmation of a. Without its final 9 bytes it cannot be read, so a is
    // pending again, and c must not be lost by being joined to the broken line.
    ASSERT_TRUE(journal.resize(journal.size() - 9));
    await(outbox.putEvent(event("c")));
    EXPECT_EQ(pending(), "a b c ");
    await(outbox.clear());
    EXPECT_EQ(pending(), "");
}

TEST_F(OperationalErrorOutboxTest, RefusesWhatTheServiceWouldNotTake) {
    Json large = event("a");
    // The data alone has 16,384 characters, so the whole event is larger still. Size is reported
    // as StateError, unlike the malformed events below.
    large["event_data"] = std::string(16'384, 'x');
    Json ofOtherType = event("a");
    ofOtherType["event_type"] = "other";
    EXPECT_THROW(await(outbox.putEvent(large)), StateError);
    for (const Json& refused :
         {ofOtherType, event("-a"), event("a", ""), event(std::string(97, 'a')), Json()})
        EXPECT_THROW(await(outbox.putEvent(refused)), ArgumentError) << refused.dump();
    // An empty id is accepted and replaced by one derived from the trace id and the type, so the
    // same input gets the same id again.
    await(outbox.putEvent(event("")));
    // echo -ne 'tolvenar/client-event/outbox-legacy/v1\0t\0operational_error' | sha256sum | head -c 48
    EXPECT_EQ(pending(), "legacy-b86ad8f8a7478a94c93a721d17b9192e1cd9d2e0521451bb ");
}

TEST_F(OperationalErrorOutboxTest, HoldsAFullSetOverItsOwnRewriting) {
    Json large = event("");
    large["event_data"] = std::string(6'000, 'x');
    QByteArray journal;
    for (int i = 0; i < 255; ++i) {
        large["event_id"] = "e" + std::to_string(i);
        journal += line({{"v", 2}, {"op", "put"}, {"event_id", large["event_id"]}, {"event", large}});
    }
    // Each of the 255 events stands in the file twice. The put that follows must drop the second
    // copies, which the size check shows.
    writeFileDurably(file, journal + journal);
    await(outbox.putEvent(event("last")));
    EXPECT_LT(QFileInfo(file).size(), journal.size() + 1'000);
    // Asking for 500 yields 100, the most that one call hands out here.
    EXPECT_EQ(await(outbox.pendingEvents(500)).size(), 100U);
    // The 255 events and "last" make 256, and a further one is refused until one of them is
    // confirmed.
    EXPECT_THROW(await(outbox.putEvent(event("surplus"))), StateError);
    // A rewritten journal would leave out the confirmed e0, the first event put, and so begin with
    // other bytes.
    const QByteArray start = readFile(file).first(100);
    await(outbox.acknowledgeEvent(QStringLiteral("e0")));
    await(outbox.putEvent(event("surplus")));
    EXPECT_EQ(readFile(file).first(100), start) << "written anew although little was confirmed";

    // One byte more than 8 MiB. The file is set aside unread, and the outbox goes on empty.
    writeFileDurably(file, QByteArray((8 << 20) + 1, 'x'));
    EXPECT_EQ(pending(), "");
    EXPECT_EQ(client.lines.last(),
              QStringLiteral("OperationalErrorOutbox: quarantined oversized encrypted outbox"));
}

TEST_F(OperationalErrorOutboxTest, ReadsWhatEarlierReleasesLeft) {
    const auto put = [this](const char* id) {
        return line({{"v", 2}, {"op", "put"}, {"event_id", id}, {"event", event(id)}});
    };
    // All three carry the trace id "t". In the last case below, the version 1 confirmation names
    // just that trace and so settles a, b and x before it, while c, put after it, stays pending.
    const QByteArray a = put("a"), b = put("b"), c = put("c");
    // The first three fields are the contents of the journal, its .tmp and its .bak, where an
    // empty one means that there is no such file. The journal wins over a complete .tmp, and that
    // over the .bak.
    const struct {
        QByteArray journal, written, former;
        const char* pending;
    } cases[] = {
        {a, b, c, "a "},             // before the first renaming
        {{}, b, c, "b "},            // between the two
        {{}, {}, c, "c "},           //
        {{}, b.chopped(5), c, "c "}, // a file that was never finished
        {{}, b.chopped(5), {}, ""},
        {line({{"v", 1}, {"op", "put"}, {"trace_id", "t"}, {"event", event("a")}}) + b + put("x") +
             line({{"v", 1}, {"op", "ack"}, {"trace_id", "t"}}) + c,
         {},
         {},
         "c "},
    };
    for (const auto& left : cases) {
        // The same outbox serves all cases, so clear() must take the side files along. If c from
        // the fourth case outlived it, the fifth would show c instead of nothing.
        await(outbox.clear());
        for (const auto& [suffix, content] :
             {std::pair("", left.journal), std::pair(".tmp", left.written), std::pair(".bak", left.former)})
            if (!content.isEmpty())
                writeFileDurably(file + QLatin1StringView(suffix), content);
        EXPECT_EQ(pending(), left.pending);
    }
}

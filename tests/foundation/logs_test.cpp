/*
 * Checks what the client writes down about itself: the encrypted debug log and its view, the error
 * journal and the startup trace. A DebugLog writes while a session is open, under that session's
 * key, and gives the same lines to printed, so tests open the file's records and compare the two.
 * Writing ends later than logLine, hence written() or settle() comes before the file is read.
 * Sessions end by call or by the clock, which stands still until a test moves it.
 */
#include "base/async/worker.h"
#include "base/error.h"
#include "base/files.h"
#include "foundation/debug_log_view.h"
#include "foundation/encrypted_log.h"
#include "foundation/startup_trace.h"
#include "tests/foundation/test_client.h"

#include <QFileInfo>
#include <gtest/gtest.h>

using namespace vossik;
using namespace std::chrono_literals;

namespace {

// Skips whatever does not open with the key, the empty piece after the last line break included,
// so a damaged record shows up as a shorter list.
QStringList linesIn(const QString& path, const QByteArray& key) {
    QStringList lines;
    for (const QByteArray& record : readFile(path).split('\n'))
        if (const auto text = openRecord(key, record))
            lines += QString::fromUtf8(*text);
    return lines;
}

class DebugLogTest : public testing::Test {
protected:
    ~DebugLogTest() override { settle(); }

    const QTemporaryDir folder;
    const QString file = folder.filePath(QStringLiteral("logs/debug.log.enc"));
    const QString hello = QStringLiteral("[Test] hello");
    const QString token = QStringLiteral("token");
    const std::function<bool()> yes = [] { return true; };
    QStringList printed;
    FakeClock clock;
    SeededRandom random{1};
    DebugLog log{clock, random, folder.filePath(QStringLiteral("logs")),
                 [this](const QString& line) { printed += line; }};
};

} // namespace

TEST_F(DebugLogTest, WritesOnlyWhileASessionIsOpen) {
    log.logLine(hello);
    EXPECT_TRUE(printed.isEmpty());
    EXPECT_FALSE(QFileInfo::exists(file));

    log.openTwoFactorSession(clock.now() + 1min, token, 1h, yes);
    log.logLine(hello);
    log.logLine(hello);
    await(log.written());
    ASSERT_TRUE(log.session());
    const QByteArray key(log.session()->key.constData(), 32);
    const QStringList lines = linesIn(file, key);
    // Three records for two calls: opening the session writes one itself.
    ASSERT_EQ(lines.size(), 3);
    EXPECT_EQ(lines, printed);
    EXPECT_EQ(lines[1], QStringLiteral("[2026-01-01T12:00:00.000Z] [Test] hello"));
    const QList<QByteArray> records = readFile(file).split('\n');
    // The same text at the same time must not give the same record, or repeated lines would show
    // in the file.
    EXPECT_NE(records[1], records[2]);
    EXPECT_FALSE(openRecord(key, records[1].chopped(8)));

    clock.advance(1min); // the grant ends before the hour does
    EXPECT_FALSE(log.session() || log.isEnabled().value());
    log.logLine(hello);
    EXPECT_EQ(printed.size(), 3);
}

TEST_F(DebugLogTest, OpensOnlyWhatIsStillGranted) {
    log.openLocalSession(1h);
    // A refusal, an exception in the check and a grant that has already ended each fail to open a
    // session, and the local one goes on. Of the three, the ended grant alone throws at the
    // caller. Closing a two-factor session that is not there must leave the local one open too.
    log.openTwoFactorSession({}, token, 1h, [] { return false; });
    log.openTwoFactorSession({}, token, 1h, []() -> bool { throw StateError(QString()); });
    EXPECT_THROW(log.openTwoFactorSession(clock.now(), token, 1h, yes), StateError);
    log.closeTwoFactorSession();
    ASSERT_TRUE(log.session());
    EXPECT_TRUE(log.session()->file.endsWith(u"debug.local.log.enc"));
    log.openTwoFactorSession({}, token, 1h, yes);
    EXPECT_EQ(log.session()->file, file);
    // Two sessions were opened, so the counter is not a plain count of openings.
    EXPECT_EQ(log.sessionCounter(), 3);
    log.closeTwoFactorSession();
    EXPECT_FALSE(log.session());
}

TEST_F(DebugLogTest, EmptiesAFileThatIsTooLong) {
    log.openLocalSession(1h);
    const QString path = log.session()->file;
    // 2,097,152 bytes, which is 2 MiB, is the last length that is still appended to; with one byte
    // more the file is emptied first.
    for (const int length : {2'097'152, 2'097'153}) {
        // Waits for earlier lines, which could otherwise land in the file after it is replaced.
        await(log.written());
        writeFileDurably(path, QByteArray(length, 'x'));
        log.logLine(hello);
        await(log.written());
        EXPECT_EQ(QFileInfo(path).size() > length, length == 2'097'152);
    }
}

TEST_F(DebugLogTest, ShowsTheEndOfALongFile) {
    EXPECT_EQ(await(log.readTail()), QString());
    log.openTwoFactorSession({}, token, 1h, yes);
    // At some 170 bytes each, 2000 records come to about 340,000 bytes, more than the 196,608 of
    // the tail. That holds around 1,156 of them, between the bounds of 983 and 1,310 checked
    // below.
    const int count = 2000;
    for (int i = 0; i < count; ++i)
        log.logLine(QStringLiteral("line %1 ").arg(i) + QString(60, u'x'));
    await(log.written());
    appendToLog(file, 2 << 20, "no record");
    const QStringList shown = await(log.readTail()).split(u'\n');
    EXPECT_EQ(shown, printed.last(shown.size()));
    // A record of this length takes some 170 bytes.
    EXPECT_GT(shown.size(), (192 << 10) / 200);
    EXPECT_LT(shown.size(), (192 << 10) / 150);
}

TEST_F(DebugLogTest, TakesLinesFromWorkersAlsoWhileSessionsEnd) {
    // 800 lines arrive from four tasks while 20 sessions open and close. Afterwards a new session
    // must still take lines, and its file must agree with printed: the opening line and one from a
    // worker.
    std::vector<Task<>> workers;
    for (int worker = 0; worker < 4; ++worker)
        workers.push_back(onWorker([this] {
            for (int line = 0; line < 200; ++line)
                log.logLine(hello);
        }));
    for (int session = 0; session < 20; ++session) {
        log.openLocalSession(1h);
        settle();
        log.closeSession();
    }
    printed.clear();
    log.openLocalSession(1h);
    await(onWorker([this] { log.logLine(hello); }));
    settle();
    EXPECT_EQ(linesIn(log.session()->file, log.session()->key), printed);
    EXPECT_EQ(printed.size(), 2);
}

TEST_F(DebugLogTest, IsShownWhileThereIsOne) {
    int refreshing = 0;
    DebugLogView view(log, {.statusText = [] { return QStringLiteral("status"); },
                            .startRefresh = [&] { ++refreshing; },
                            .stopRefresh = [&] { --refreshing; }});
    EXPECT_EQ(view.text().value(), QStringLiteral("status"));
    log.openLocalSession(1h);
    EXPECT_EQ(refreshing, 1);
    log.shownText().set(hello);
    EXPECT_EQ(view.text().value(), hello);
    log.closeSession();
    EXPECT_EQ(view.text().value(), QStringLiteral("status"));
    EXPECT_EQ(refreshing, 0);
}

TEST(ErrorJournal, TellsOfValuesThatCannotBeOpened) {
    const QTemporaryDir folder;
    writeFileDurably(folder.filePath(QStringLiteral("p.json")),
                     R"({"secure_encrypted_migration_v8":true,"secure_auth_api_token":"ENCv3:AAAA"})");
    TestClient client(folder);
    // The first use of the journal's key comes while the storage still starts, and twice.
    client.journal.journalError(QStringLiteral("start"), QStringLiteral("slow"));
    // Must yield the same key as the one that the journal entry above set off; two keys would
    // leave records that the stored one cannot open.
    const Task<QByteArray> key = client.journalKey.get();
    // This value cannot be opened: the read gives nullopt, and the journal gets its second line.
    EXPECT_EQ(client.read(storedNames::authApiToken), std::nullopt);
    settle();
    EXPECT_EQ(await(client.storage.readBytes(storedNames::errorJournalKey)), await(key));
    EXPECT_EQ(linesIn(client.journal.journalFile(), await(key)),
              QStringList({QStringLiteral("[2026-01-01T12:00:00.000Z] [start] slow"),
                           QStringLiteral("[2026-01-01T12:00:00.000Z] [secure_storage.decrypt] "
                                          "key=secure_auth_api_token stage=v3-fallback-exhausted")}));
}

TEST(StartupTrace, KeepsTheLastStages) {
    FakeClock clock;
    Breadcrumbs breadcrumbs(clock);
    QStringList lines;
    const LogLine log = [&lines](const QString& line) { lines += line; };
    StartupTrace trace(clock, breadcrumbs, log, log);
    trace.markStartupStage(QStringLiteral("first"));
    clock.advance(42ms);
    trace.markStartupStage(QStringLiteral("second"), QStringLiteral("x"));
    EXPECT_EQ(trace.lines()[0], QStringLiteral("00000 ms | first"));
    EXPECT_EQ(trace.lines()[1], QStringLiteral("00042 ms | second | x"));
    EXPECT_EQ(lines.last(), QStringLiteral("[Startup] 00042 ms | second | x"));
    clock.advance(100s);
    // 119 stages after the first two make 121; 120 are kept, so the first is gone. The time is
    // padded to five digits but may outgrow them: 42 ms and 100 s give 100042.
    for (int i = 0; i < 119; ++i)
        trace.markStartupStage(QStringLiteral("later"));
    EXPECT_EQ(trace.lines().size(), 120U);
    EXPECT_EQ(trace.lines().front(), QStringLiteral("00042 ms | second | x"));
    EXPECT_EQ(trace.lines().back(), QStringLiteral("100042 ms | later"));
    EXPECT_EQ(breadcrumbs.entries().size(), 50U);
    EXPECT_EQ(breadcrumbs.entries().back().time, clock.now());
    EXPECT_EQ(breadcrumbs.entries().back().message, QStringLiteral("startup:later"));
}

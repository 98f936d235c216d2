/*
 * Takes crashes along their whole way: recorded as files in crash_logs, or found as files of the
 * core in vlk_crash, then sent, and deleted once the service has them. The fixture joins a
 * CrashReporter to a fake service, clock and context. Tests switch isDown and isAllowed between
 * calls and look at the folders and at sent, which also holds failed attempts and is therefore
 * cleared before a try that counts. The last test checks the bounding and redaction of report data
 * by itself.
 */
#include "foundation/crash_reporter.h"

#include "base/files.h"
#include "foundation/crash_extra_data.h"
#include "foundation/redaction.h"
#include "tests/foundation/report_fakes.h"
#include "tests/foundation/test_client.h"

#include <QDir>
#include <gtest/gtest.h>

using namespace vossik;
using namespace std::chrono_literals;

class CrashReporterTest : public testing::Test {
protected:
    CrashReporterTest() {
        context.tunnel.complete(true);
        QDir().mkpath(reports);
    }
    // Lets work that is still under way finish while the members it uses exist.
    ~CrashReporterTest() override { settle(); }

    bool record(const char* message, const QString& type = QStringLiteral("zone_error")) {
        return await(crashes.recordCrash(type, QString::fromUtf8(message), QStringLiteral("trace")));
    }
    QStringList files(const QString& path) const { return QDir(path).entryList(QDir::Files, QDir::Name); }

    const QTemporaryDir folder;
    const QString reports = folder.filePath(QStringLiteral("crash_logs"));
    const QString dumps = folder.filePath(QStringLiteral("vlk_crash"));
    TestClient client{folder};
    ReportingService service;
    TelemetrySender sender{service.calls, false};
    bool isAllowed = true;
    FakeReportContext context;
    Breadcrumbs breadcrumbs{client.clock};
    CrashDumpEncryptor encryptor{client.storage, client.random, client.log};
    // Stays the last member: it refers to those above, and members are built in order and
    // destroyed in reverse.
    CrashReporter crashes{{.clock = client.clock,
                           .sender = sender,
                           .context = context,
                           .encryptor = encryptor,
                           .breadcrumbs = breadcrumbs,
                           .log = client.log,
                           .isAllowed = [this] { return isAllowed; },
                           .operatingSystemVersion = QStringLiteral("10"),
                           .reportFolder = reports,
                           .coreFolder = dumps}};
};

TEST_F(CrashReporterTest, KeepsEachCrashOnceAMinuteAndSendsIt) {
    breadcrumbs.userAction(QStringLiteral("connect"));
    EXPECT_TRUE(record("Authorization: Bearer abc"));
    // The repeat counts as kept, so it answers true, but adds no file. After 60 s the same crash
    // is new again.
    EXPECT_TRUE(record("Authorization: Bearer abc"));
    EXPECT_EQ(files(reports).size(), 1);
    client.clock.advance(60s);
    EXPECT_TRUE(record("Authorization: Bearer abc"));
    EXPECT_EQ(files(reports).size(), 2);

    service.isDown = true;
    await(crashes.uploadPendingReports());
    EXPECT_EQ(files(reports).size(), 2);
    service.isDown = false;
    service.calls.sent.clear();
    await(crashes.uploadPendingReports());
    EXPECT_EQ(files(reports).size(), 0);
    ASSERT_EQ(service.calls.sent.size(), 2U);
    const auto& [action, report] = service.calls.sent[0];
    EXPECT_EQ(action, QStringLiteral("client.crash.report"));
    // Holds the time of the first crash in milliseconds, 12:00 UTC on 1 January 2026, so the older
    // report went first.
    EXPECT_EQ(report["crash_id"], "crash_1767268800000_0");
    EXPECT_EQ(report["error_message"], "Authorization: Bearer <redacted>");
    EXPECT_EQ(report["breadcrumbs"], "12:00:00 [user_action] connect\n");
    EXPECT_EQ(report["tunnel_connected"], true);
    EXPECT_EQ(report["extra_data"]["tunnel_mode"], "tun");
    EXPECT_FALSE(report.contains("device_id"));
}

TEST_F(CrashReporterTest, NeverSaysThatAFailedReportIsThere) {
    // A file in the folder's place.
    ASSERT_TRUE(QDir(reports).removeRecursively());
    writeFileDurably(reports, "x");
    EXPECT_FALSE(record("a"));
    // A failed write must not be remembered as a crash already kept, or this repeat within the
    // minute would answer true.
    EXPECT_FALSE(record("a"));
    QFile::remove(reports);
    EXPECT_TRUE(record("a"));
}

TEST_F(CrashReporterTest, SendsTheCrashFilesOfTheCore) {
    writeFileDurably(dumps + QStringLiteral("/rust-panic-1.txt"), "panicked for me@example.com");
    writeFileDurably(dumps + QStringLiteral("/other.txt"), "x");
    service.isDown = true;
    // Though the service is down, the plain dump is replaced by its encrypted form, which waits
    // for a later call. other.txt is not taken for a dump and stays as it is.
    await(crashes.processNativeCrashDumps());
    EXPECT_EQ(files(dumps), QStringList({QStringLiteral("other.txt"), QStringLiteral("rust-panic-1.enc")}));
    service.isDown = false;
    service.calls.sent.clear();
    isAllowed = false;
    await(crashes.processNativeCrashDumps());
    EXPECT_TRUE(service.calls.sent.empty());
    isAllowed = true;
    await(crashes.processNativeCrashDumps());
    EXPECT_EQ(files(dumps), QStringList(QStringLiteral("other.txt")));
    const Json& report = service.calls.sent.back().second;
    EXPECT_EQ(report["crash_id"], "rust-panic-1");
    EXPECT_EQ(report["stack_trace"], "panicked for <EMAIL>");
    EXPECT_EQ(report["crash_message"], "Rust core native_rust_panic captured by libvlkcore");
}

TEST_F(CrashReporterTest, KeepsTheFolderSmall) {
    // Twelve files are there before the new report makes thirteen; the first, crash_000, has to
    // go.
    for (int i = 0; i < 12; ++i)
        writeFileDurably(reports + QStringLiteral("/crash_0%1.json").arg(i, 2, 10, QLatin1Char('0')), "{}");
    EXPECT_TRUE(record("a"));
    EXPECT_EQ(files(reports).size(), 12);
    EXPECT_EQ(files(reports).first(), QStringLiteral("crash_001.json"));
    isAllowed = false;
    await(crashes.uploadPendingReports());
    EXPECT_TRUE(service.calls.sent.empty());
    // Files carry the real time of their writing, so the fake clock is set from the system's,
    // eight days ahead.
    client.clock.setNow(std::chrono::system_clock::now() + 24h * 8);
    await(crashes.cleanUpOldCrashFiles());
    EXPECT_EQ(files(reports).size(), 0);
}

TEST(CrashData, IsBoundedAndRedacted) {
    Json data = {{"long", std::string(600, 'x')}, {std::string(70, 'k'), 1}, {"brand", "b"}};
    data["deep"] = {{"a", {{"b", {{"c", {{"d", 1}}}}}}}};
    data["mail"] = "to me@example.com";
    const Json result = sanitizedCrashData(data);
    // brand is put in third and must come out first.
    EXPECT_EQ(result.begin().key(), "brand");
    EXPECT_EQ(result["long"], std::string(512, 'x') + "...[truncated]");
    EXPECT_TRUE(result.contains(std::string(64, 'k') + "...[truncated]"));
    EXPECT_EQ(result["deep"]["a"]["b"]["c"], "[nested data omitted]");
    EXPECT_EQ(result["mail"], "to <EMAIL>");
    // A hundred values of 400 characters are far beyond the total of 16,384 bytes, though each is
    // within its own limit of 512.
    for (int i = 0; i < 100; ++i)
        data["n" + std::to_string(i)] = std::string(400, 'y');
    EXPECT_LE(jsonBytes(sanitizedCrashData(data)).size(), 16'384);
    EXPECT_EQ(redactCrashText(QStringLiteral(R"({"token":"x"} at 1.2.3.4)")),
              QStringLiteral(R"({"token":"<redacted>"} at <IP>)"));
    EXPECT_EQ(redactCrashText(QStringLiteral("password: \"two words\" token: Bearer abc")),
              QStringLiteral("<REDACTED> <REDACTED> <redacted>"));
}

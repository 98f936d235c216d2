/*
 * Pins down the exact wording of short texts about nodes, speed, plan usage and sessions. Each
 * test builds its own plain records, calls the formatting functions directly and compares the
 * result letter by letter, so no window, service or running clock is involved. Texts that depend
 * on the language arrive as UiText and pass through in(), which reads them from the English table;
 * the others arrive as finished strings. Changing a translation, a rounding rule or a threshold
 * therefore shows up here as a failed comparison.
 */
#include "foundation/airport_config.h"
#include "ui/common/usage_summary.h"
#include "ui/home/connection_metrics.h"
#include "ui/home/node_texts.h"
#include "ui/home/session_texts.h"

#include <QDateTime>
#include <gmock/gmock.h>

using namespace vossik;
using testing::ElementsAre;

namespace {

const AppLocalizations& english() {
    return lookupStringsForLocale({QStringLiteral("en"), {}});
}

std::string in(const UiText& text) {
    return text.in(english()).toStdString();
}

} // namespace

TEST(NodeTexts, TellTheRateOfTraffic) {
    struct Case {
        const char* name;
        const char* fields;
        const char* label; // empty for none
    };
    // A usable rate in the settings wins over the name: 倍率 0.25 beats "2x". A rate of 1 does not,
    // so "HK 2x" keeps its 2x. Unreadable values are passed over ("abc", then ratio "1,5" gives
    // 1.5x), and zero or negative ones give no label. In a name, a number needs a mark beside it,
    // so "Tokyo 1" has none, and the number before the x in "HK2.0 x3" wins.
    for (const auto& [name, fields, label] :
         {Case{"香港 1.5x", "{}", "1.5x"}, Case{"HK 2倍", "{}", "2x"}, Case{"x3 HK", "{}", "3x"},
          Case{"倍 0,5", "{}", "0.5x"}, Case{"HK2.0 x3", "{}", "2x"}, Case{"Node 1.0x", "{}", ""},
          Case{"Node 2.50x", "{}", "2.5x"}, Case{"Tokyo 1", "{}", ""}, Case{"HK 2x", R"({"rate":1})", "2x"},
          Case{"HK", R"({"rate":"abc","ratio":"1,5"})", "1.5x"}, Case{"HK 2x", R"({"倍率":0.25})", "0.25x"},
          Case{"HK", R"({"rate":1.333})", "1.33x"}, Case{"HK", R"({"rate":-2,"node_rate":"0"})", ""}}) {
        const ServerNode node({.name = QString::fromUtf8(name), .settings = Json::parse(fields)});
        EXPECT_EQ(nodeMultiplierLabel(node).value_or(QString()).toStdString(), label) << name << fields;
    }
}

TEST(NodeTexts, TellTheLatencyOrWhyThereIsNone) {
    AirportConfig airport;
    // The factor belongs to the airport and the measurement to the node, so both are set anew for
    // each call. The node may be const because its probe results can be written all the same.
    const auto shown = [&](std::optional<std::int64_t> latency, double factor, bool isDegraded = false,
                           bool isTarget = false) {
        AirportProfile profile;
        profile.features.latencyMultiplier = factor;
        airport.setConfig(profile);
        const ServerNode node({.name = QStringLiteral("Tokyo")});
        node.probeResults().latencyMs = latency;
        node.probeResults().probeDegraded = isDegraded;
        node.probeResults().targetSideFailure = isTarget;
        return in(latencyLabel(node, airport).text);
    };
    EXPECT_EQ(shown(120, 0.5), "60ms");
    // 1 × 0.1 is 0.1, which would round to nothing; a measured latency is shown as at least 1ms.
    // The next case does the same for a measured 0.
    EXPECT_EQ(shown(1, 0.1), "1ms");
    EXPECT_EQ(shown(0, 3), "1ms");
    // A negative factor is ignored, and the measured value is shown as it is.
    EXPECT_EQ(shown(87, -2), "87ms");
    // No value means that nothing was measured and gives an empty text, whereas -1 stands for a
    // failed probe and is given a reason.
    EXPECT_EQ(shown(std::nullopt, 1), "");
    EXPECT_EQ(shown(-1, 1), "Timeout");
    EXPECT_EQ(shown(-1, 1, false, true), "Limited");
    // With both flags set, the degraded probe is named rather than the failure on the target's
    // side.
    EXPECT_EQ(shown(-1, 1, true, true), "Unstable");
}

TEST(ConnectionMetrics, TellSpeedAndDuration) {
    // The input is in MiB per second: 0.0005 × 1048576 is 524.288, shown as whole bytes.
    EXPECT_EQ(formatMibSpeed(0.0005), u"524 B/s");
    EXPECT_EQ(formatMibSpeed(0.5), u"512 KB/s");
    EXPECT_EQ(formatMibSpeed(2.04), u"2.0 MB/s");
    EXPECT_EQ(formatMibSpeed(-1), u"0 B/s");
    EXPECT_EQ(formatDuration(3725), u"01:02:05");
    // Hours run on past 99 and are not turned into days.
    EXPECT_EQ(formatDuration(360000), u"100:00:00");
}

TEST(UsageWarnings, ComeBeforeTheTrafficOrTheTimeIsOver) {
    const QDateTime noon(QDate(2026, 12, 30), QTime(12, 0));
    const auto warnings = [&](double used, double total, int expiresInDays) {
        // INT_MAX is this test's own sign for a plan without an end; it becomes 0, which brings no
        // warning about time.
        const std::int64_t expires =
            expiresInDays == INT_MAX ? 0 : noon.addDays(expiresInDays).toSecsSinceEpoch();
        std::vector<std::string> texts;
        for (const UsageWarning& warning :
             usageWarnings({.planId = 1, .totalGiB = total, .usedGiB = used, .expiresAt = expires},
                           std::chrono::system_clock::from_time_t(noon.toSecsSinceEpoch())))
            texts.push_back(in(warning.text) + (warning.isUrgent ? "!" : ""));
        return texts;
    };
    EXPECT_THAT(warnings(79, 100, INT_MAX), ElementsAre());
    EXPECT_THAT(warnings(81, 100, INT_MAX), ElementsAre("Remaining Traffic: 19.0 GB (81%)"));
    EXPECT_THAT(warnings(96, 100, INT_MAX), ElementsAre("Remaining Traffic: 4.0 GB (96%)!"));
    // What remains stops at 0.0 GB, while the percentage goes on past 100.
    EXPECT_THAT(warnings(120, 100, INT_MAX), ElementsAre("Remaining Traffic: 0.0 GB (120%)!"));
    // A total of 0 gives no traffic warning, however much was used, so there is no percentage of
    // nothing.
    EXPECT_THAT(warnings(5, 0, INT_MAX), ElementsAre());
    EXPECT_THAT(warnings(0, 1, 4), ElementsAre());
    EXPECT_THAT(warnings(0, 1, 3), ElementsAre("3 days left"));
    EXPECT_THAT(warnings(0, 1, 1), ElementsAre("1 days left!"));
    // At the very second of expiry the plan still has 0 days left; "Expired!" is seen here a day
    // later.
    EXPECT_THAT(warnings(0, 1, 0), ElementsAre("0 days left!"));
    EXPECT_THAT(warnings(0, 1, -1), ElementsAre("Expired!"));
}

TEST(UsageSummary, CallsThePlanAsTheListOfPlansDoes) {
    const double gib = 1024.0 * 1024 * 1024;
    const SubscriptionUsage usage{.planId = 7,
                                  .planName = QStringLiteral("Old"),
                                  .allowanceBytes = 10 * gib,
                                  .downloadedBytes = 12 * gib};
    // The name in the list passed in replaces the one in the usage record. Without it the record's
    // own name is used, then the plan's number, and with no plan at all an empty text. Having used
    // 12 of 10 GiB leaves 0, not -2.
    const UserUsageSummary summary = summaryOf(usage, {{7, QStringLiteral("Pro")}});
    EXPECT_EQ(summary.planName, u"Pro");
    EXPECT_EQ(summary.remainingGiB(), 0);
    EXPECT_EQ(summaryOf(usage, {}).planName, u"Old");
    EXPECT_EQ(summaryOf({.planId = 7}, {}).planName, u"7");
    EXPECT_EQ(summaryOf({}, {}).planName, u"");
}

TEST(SessionTexts, TellSizesAndDurations) {
    // The unit is chosen before rounding, so 1023.999 stays in MB and reads 1024.00 MB. 0.0004 MB
    // is about 0.4 KB and rounds to 0 KB.
    for (const auto& [megabytes, text] : {std::pair{0.5, "512 KB"},
                                          {0.0004, "0 KB"},
                                          {12.344, "12.34 MB"},
                                          {1023.999, "1024.00 MB"},
                                          {1536.0, "1.50 GB"},
                                          {-1.0, "0 MB"}})
        EXPECT_EQ(formatTrafficMb(megabytes).toStdString(), text);
    // Once a larger unit appears, the smaller ones stay even at zero: 7207 is 2 × 3600 + 7, hence
    // "2h 0m 7s".
    for (const auto& [seconds, text] :
         {std::pair{0, "-"}, {59, "59s"}, {60, "1m 0s"}, {3600, "1h 0m 0s"}, {7207, "2h 0m 7s"}})
        EXPECT_EQ(formatSessionDuration(seconds).toStdString(), text);
}

TEST(SessionTexts, MakeTheLogThatUsersCopy) {
    ConnectionHistoryRecord session{.date = QDateTime(QDate(2026, 1, 2), QTime(3, 4, 5)),
                                    .node = QStringLiteral("Tokyo 1"),
                                    .uploadMb = 0.5,
                                    .downloadMb = 12};
    // Server, protocol, transport and duration are left out while they are unset, and so is the
    // list of domains.
    EXPECT_EQ(fullSessionText(session), u"[2026-01-02 03:04] Session started\n"
                                        u"  Node: Tokyo 1\n"
                                        u"  Upload: 512 KB\n"
                                        u"  Download: 12.00 MB\n"
                                        u"  Total: 12.50 MB\n"
                                        u"[2026-01-02 03:04] Session ended");

    session.server = QStringLiteral("node.example");
    session.protocol = QStringLiteral("vless");
    session.network = QStringLiteral("ws");
    session.durationSeconds = 303;
    // Made from local time, since the log prints local time; the expected 09:08:07 then holds in
    // any time zone.
    const std::int64_t time = QDateTime(QDate(2026, 1, 2), QTime(9, 8, 7)).toSecsSinceEpoch();
    // The entry with an empty destination is dropped. The last one has neither time nor outbound,
    // so it loses the bracketed time and ends right after the arrow.
    session.accessLog = {{{"dest", "example.com:443"}, {"out", "proxy"}, {"ts", time}},
                         {{"dest", ""}, {"out", "proxy"}},
                         {{"dest", "example.org"}}};
    EXPECT_EQ(fullSessionText(session), u"[2026-01-02 03:04] Session started\n"
                                        u"  Node: Tokyo 1\n"
                                        u"  Server: node.example:0\n"
                                        u"  Protocol: vless\n"
                                        u"  Transport: ws\n"
                                        u"  Duration: 5m 3s\n"
                                        u"  Upload: 512 KB\n"
                                        u"  Download: 12.00 MB\n"
                                        u"  Total: 12.50 MB\n"
                                        u"[2026-01-02 03:04] Session ended\n\n"
                                        u"--- Accessed Domains ---\n"
                                        u"[09:08:07] example.com:443 -> proxy\n"
                                        u"example.org ->");
}

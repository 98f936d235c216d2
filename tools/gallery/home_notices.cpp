// What stands above the pages, and the pages around the home page, with made-up data.
#include "sheets.h"
#include "ui/common/page_column.h"
#include "ui/home/connection_history_page.h"
#include "ui/home/session_detail.h"
#include "ui/home/startup_issue_screen.h"
#include "ui/home/status_banners.h"
#include "ui/home/update_dialog.h"

#include <QApplication>
#include <QTemporaryDir>

namespace vossik {

namespace {

// Builds what stands above the pages and the pages around the home page: banners, the card for a
// paused service, the startup issue, the update dialog and the connection history.
// homeNoticeSheets names the builders, each of which makes a page for the given window and returns
// it. Dialogs are started and left running, so the page is returned while they are still open.
// What they and the history work with has to outlive the builder, which is why update and history
// keep their services in static variables.
QWidget* banners(QWidget* window) {
    auto* page = new PageColumn(window);
    page->add(reconnectingBanner([] {}));
    page->add(silentNodeBanner());
    page->add(missingTunBanner());
    page->add(noNetworkBanner());
    page->add(killSwitchBanner(true, [] {}));
    page->add(killSwitchBanner(false, [] {}));
    page->add(lostProxyEntriesNotice({QStringLiteral("Office VPN"), QStringLiteral("Modem")}));
    // Shown twice, once with ports and a reason and once with nothing filled in, since the notice
    // must read well either way.
    page->add(manualProxyNotice({21081, 21080, QStringLiteral("registry access denied")}));
    page->add(manualProxyNotice({}));
    return page;
}

QWidget* paused(QWidget* window) {
    auto* page = new QWidget(window);
    new ServicePausedCard(page, {.reason = QStringLiteral("fraud"),
                                 .scope = QStringLiteral("airport"),
                                 .scopeTarget = QStringLiteral("example"),
                                 .incidentId = QStringLiteral("inc-2026-0042"),
                                 .needsCoreUpdate = true});
    return page;
}

QWidget* issue(QWidget* window) {
    return new StartupIssueScreen({.isServerUnreachable = true}, [] {}, window);
}

QWidget* update(QWidget* window, bool isRequired) {
    // Stands in for the services that the dialog asks for: it allows no link, opens nothing
    // outside the gallery and drops what is reported to it. The error display gets this object as
    // its source and is declared last, because it also takes the clock and the random source.
    struct Demo : DownloadLinks, ErrorSources {
        std::optional<QUrl> allowedDownloadUrl(const QString&) const override { return {}; }
        bool openOutside(const QUrl&) override { return false; }
        QList<EntryLabel> entryLabels() const override { return {}; }
        std::optional<FailoverSummary> lastFailover() const override { return {}; }
        std::optional<QString> traceIdOf(const std::exception_ptr&) const override { return {}; }
        QString userFacingApiMessage(const std::exception_ptr&, const std::optional<FailoverSummary>&, bool,
                                     const QString&, const QString& detail) const override {
            // Hands the detail back unchanged, so the exception and the failover do not matter
            // here.
            return detail;
        }
        void appendErrorJournalLine(const QString&, const QString&) override {}
        void reportErrorEvent(const QString&, const QString&, const QString&, const QString&) override {}
        SystemClock clock;
        SecureRandom random;
        ErrorDisplay errors{*this, clock, random};
    };
    // Created at the first call and kept until the program ends, because the dialog still refers
    // to it after this function has returned. Both update sheets use the same one.
    static Demo demo;
    auto* page = new QWidget(window);
    const QString link = QStringLiteral("https://example.com/client");
    showUpdateDialog(
        page,
        {.isRequired = isRequired,
         .version = QStringLiteral("2.4.0"),
         .notes = QStringLiteral("• Connects faster after the computer wakes up\n• Keeps the chosen "
                                 "node when the list is refreshed\n• Shows why a node did not "
                                 "answer\n• Uses less memory with long lists of nodes\n• Smaller "
                                 "fixes in all languages"),
         .downloads = {{QStringLiteral("Windows installer"), link}, {QStringLiteral("Mirror"), link}}},
        demo, demo.errors)
        .detach();
    return page;
}

ConnectionHistoryRecord session(const QString& node, int day) {
    // All figures grow with the day, so that the rows differ. Day 3 gives 1.5 MB up, 291.9 MB down
    // and 2169 seconds, which is 36 minutes and 9 seconds. The day must lie between 1 and 31, or
    // the date is not valid; the largest count in use is 28.
    return {.date = QDateTime(QDate(2026, 12, day), QTime(8, 30)),
            .node = node,
            .uploadMb = 0.5 * day,
            .downloadMb = 97.3 * day,
            .durationSeconds = 723 * day,
            .server = QStringLiteral("node.example"),
            .port = 443,
            .protocol = QStringLiteral("vless"),
            .network = QStringLiteral("ws"),
            .accessLog = {{{"dest", "example.com:443"}, {"out", "proxy"}, {"ts", 1798705800}},
                          {{"dest", "example.org:443"}, {"out", "direct"}, {"ts", 1798705812}}}};
}

QWidget* history(QWidget* window, int count) {
    struct Demo : QObject {
        Demo()
            : QObject(qApp) {} // the disk is at work for longer than the page is shown
        const QTemporaryDir folder;
        SystemClock clock;
        PreferencesStore preferences{folder.filePath(QStringLiteral("preferences.json")),
                                     [](const QString&) {}};
        SettingsService settings{preferences, clock, [](const QString&) {}, [](const QString&) {}};
    };
    // One Demo for each count, filled only once. A sheet is built again for every theme, language
    // and width, and without this each time would add the same sessions again.
    static std::map<int, Demo*> demos;
    // A reference into the map: the first use of a count puts in a null pointer, and the
    // assignment below stores the new Demo in its place.
    Demo*& demo = demos[count];
    if (!demo) {
        demo = new Demo;
        // Every third session gets the other name: days 1 and 2 are Tokyo 1 and Tokyo 2, day 3 is
        // 香港 IEPL. With a count of 0 nothing is added and the history stays empty.
        for (int i = 1; i <= count; ++i)
            demo->settings
                .addConnectionHistory(
                    session(i % 3 ? QStringLiteral("Tokyo %1").arg(i) : QStringLiteral("香港 IEPL"), i))
                .detach();
    }
    return new ConnectionHistoryPage(demo->settings, window);
}

QWidget* detail(QWidget* window) {
    QWidget* page = history(window, 3);
    // The session is made anew and not taken from the list behind it, where day 3 has the name 香港
    // IEPL. Only its figures are the same.
    openSessionDetail(page, session(QStringLiteral("Tokyo 1"), 3)).detach();
    return page;
}

} // namespace

QList<Sheet> homeNoticeSheets() {
    // A plain function fits where a builder needs only the window. The lambdas fill in the second
    // argument, so that one builder serves several sheets.
    return {{QStringLiteral("page-banners"), banners},
            {QStringLiteral("page-paused"), paused},
            {QStringLiteral("page-issue"), issue},
            {QStringLiteral("page-update"), [](QWidget* window) { return update(window, false); }},
            {QStringLiteral("page-update-required"), [](QWidget* window) { return update(window, true); }},
            {QStringLiteral("page-history"), [](QWidget* window) { return history(window, 28); }},
            {QStringLiteral("page-history-empty"), [](QWidget* window) { return history(window, 0); }},
            {QStringLiteral("page-history-detail"), detail}};
}

} // namespace vossik

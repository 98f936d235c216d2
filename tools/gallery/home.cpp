// The home page and what belongs to it, with made-up data.
#include "sheets.h"
#include "ui/home/home_connect_page.h"
#include "ui/home/status_banners.h"

#include <QApplication>
#include <QTemporaryDir>

namespace vossik {

namespace {

// Builds the home page in each state that has a sheet, on made-up data. homeSheets pairs a name
// with a builder, and each builder takes the window that the page is made for. All of them go
// through homePage, which creates a new Demo with its own settings on a temporary folder, lets it
// make the page, and fills in the nodes and the connection. The builder then adds what its state
// needs on top, such as metrics, usage, a notice or the open node picker. As no Demo is shared,
// what one sheet does to its settings cannot reach another.
ServerNode node(const QString& name, const QString& type, std::optional<std::int64_t> latency) {
    ServerNode node({.name = name,
                     .server = QStringLiteral("node.example"),
                     .port = 443,
                     .type = type,
                     .credential = QStringLiteral("0f8fad5b-d9cb-469f-a165-70867728950e")});
    node.probeResults().latencyMs = latency;
    return node;
}

// Latencies come in three kinds here: a measured number, -1, and none at all for the nodes that
// the loop adds.
QList<ServerNode> someNodes() {
    QList<ServerNode> nodes{node(QStringLiteral("Tokyo 1"), QStringLiteral("vless"), 62),
                            node(QStringLiteral("Tokyo 2 · 2x"), QStringLiteral("hysteria2"), 87),
                            node(QStringLiteral("香港 IEPL 专线 1.5倍"), QStringLiteral("trojan"), 41),
                            node(QStringLiteral("Singapore"), QStringLiteral("vmess"), -1),
                            node(QStringLiteral("Los Angeles with a name that does not fit into its row"),
                                 QStringLiteral("vless"), 182),
                            node(QStringLiteral("Frankfurt"), QStringLiteral("tuic"), -1),
                            node(QStringLiteral("London"), QStringLiteral("shadowsocks"), -1)};
    // Positions follow the list above: 3 is Singapore and 5 is Frankfurt. London at 6 also has -1
    // but gets no mark, so the same latency appears with either mark and without one. An entry put
    // in before them would move the marks to other nodes.
    nodes[3].probeResults().probeDegraded = true;
    nodes[5].probeResults().targetSideFailure = true;
    // Goes on from the names Tokyo 1 and Tokyo 2 above, so it adds Tokyo 3 to Tokyo 29. With the
    // seven above that makes 34 nodes.
    for (int i = 3; i < 30; ++i)
        nodes += node(QStringLiteral("Tokyo %1").arg(i), QStringLiteral("vless"), {});
    return nodes;
}

// All that the page needs.
struct Demo : QObject {
    Demo()
        : QObject(qApp) // the disk is at work for longer than the page is shown
        , preferences(folder.filePath(QStringLiteral("preferences.json")), [](const QString&) {})
        , settings(preferences, clock, [](const QString&) {}, [](const QString&) {}) {}

    HomeConnectPage* page(QWidget* window, bool canManageRules = true) {
        HomeActions actions{.toggleConnection = [] {},
                            .setRouteMode = [](RouteMode) {},
                            .onSelect = [](const ServerNode&) {},
                            .onRefresh = [] {},
                            .onTestLatency = [] {},
                            .onSmartConnect = [] {},
                            .onOpenHistory = [] {}};
        // Without this the action stays empty, which is how the page is told that rules cannot be
        // managed. Only the disconnecting sheet asks for it.
        if (canManageRules)
            actions.onManageRoutingRules = [] {};
        // The name must be the same as in someNodes, or the star goes to a node that is not in the
        // list. Since it toggles, a second call on the same Demo would undo it; homePage calls
        // page once for each.
        settings.toggleFavoriteNode(QStringLiteral("Los Angeles with a name that does not fit into its row"))
            .detach();
        return new HomeConnectPage({settings, airport, branding, {}, speeds, clock}, actions, window);
    }

    // The order of the members matters: the preferences take their path from the folder, and the
    // settings take the preferences and the clock. They are destroyed in reverse, so the folder
    // goes after everything that writes into it.
    const QTemporaryDir folder;
    SystemClock clock;
    PreferencesStore preferences;
    SettingsService settings;
    AirportConfig airport;
    BrandingStore branding;
    Notifier<LiveSpeeds> speeds;
};

HomeConnectPage* homePage(QWidget* window, const HomeConnectionStatus& connection,
                          bool canManageRules = true) {
    // The Demo belongs to the application and not to the page, so it is still there after the page
    // has gone and is destroyed along with the application.
    HomeConnectPage* page = (new Demo)->page(window, canManageRules);
    page->setNodes({.nodes = someNodes(), .current = someNodes().first()});
    page->setConnection(connection);
    return page;
}

QWidget* idle(QWidget* window) {
    return homePage(window, {});
}

QWidget* connecting(QWidget* window) {
    return homePage(window,
                    {.state = {.isConnecting = true}, .message = QStringLiteral("Connecting Tokyo 1...")});
}

QWidget* connected(QWidget* window) {
    HomeConnectPage* page = homePage(window, {.state = {.isConnected = true}});
    page->setMetrics(ConnectionMetricsSample{3725, 0.21, 12.4});
    return page;
}

QWidget* unproxied(QWidget* window) {
    QWidget* page = connected(window);
    page->setObjectName(pagesBelowBanners);
    showAbovePages(page, manualProxyNotice({21081, 21080, QStringLiteral("access denied")}));
    return page;
}

QWidget* disconnecting(QWidget* window) {
    return homePage(window, {.state = {.isDisconnecting = true, .canRetryCleanup = true}}, false);
}

QWidget* failed(QWidget* window) {
    // The message is a function here and not a finished text as in connecting, so it can be made
    // with the strings of whichever language it is called with. The code and the trace ID stay the
    // same in each.
    HomeConnectPage* page =
        homePage(window, {.hasFailed = true, .message = [](const AppLocalizations& strings) {
                              return strings.windowsProxyRestoreFailed() + u' ' +
                                     strings.diagnosticCode(QStringLiteral("TV-C106")) +
                                     QStringLiteral("\nTrace ID: connect-7f3a91c2");
                          }});
    page->setRouteMode({RouteMode::global, false});
    return page;
}

// All that can stand on the page at once.
QWidget* full(QWidget* window) {
    HomeConnectPage* page = homePage(window, {.state = {.isConnected = true}});
    // Replaces the nodes that homePage has set. Position 4 is the node with the overlong name, the
    // same one that is a favourite.
    page->setNodes({.nodes = someNodes(), .current = someNodes()[4]});
    page->setMetrics(ConnectionMetricsSample{360000, 1023.9, 1023.9});
    // 96 of 100 GiB leaves 4. The end is counted from the present, so whenever the gallery runs
    // the plan still has 100 seconds to go when the sheet is built.
    page->setUsage(
        {.planId = 1,
         .totalGiB = 100,
         .usedGiB = 96,
         .expiresAt = std::chrono::system_clock::to_time_t(std::chrono::system_clock::now()) + 100});
    return page;
}

QWidget* withPicker(QWidget* window, const HomeNodes& nodes, const UserUsageSummary& usage = {}) {
    HomeConnectPage* page = homePage(window, {.state = {.isConnected = true}});
    // Nodes and usage go in before the picker opens, so that it opens on this data and not on what
    // homePage has set.
    page->setNodes(nodes);
    page->setUsage(usage);
    page->openNodePicker();
    return page;
}

QWidget* picker(QWidget* window) {
    return withPicker(window, {.nodes = someNodes(), .current = someNodes().first()});
}

QWidget* pickerBusy(QWidget* window) {
    return withPicker(window, {.nodes = someNodes(), .isLoading = true, .isTestingLatency = true});
}

QWidget* pickerFailed(QWidget* window) {
    return withPicker(window, {.isAccessUnavailable = true,
                               .errorMessage = QStringLiteral("The service could not be reached."),
                               .traceId = QStringLiteral("node-refresh-7f3a91c2")});
}

QWidget* pickerExpired(QWidget* window) {
    // One second after the start of 1970 is past on any real clock. Unlike in pickerFailed there
    // is no error message, so the ended plan is the only reason given.
    return withPicker(window, {.isAccessUnavailable = true}, {.planId = 1, .expiresAt = 1});
}

} // namespace

QList<Sheet> homeSheets() {
    // These names begin the name of each picture, which --only is matched against and the files
    // are called by. Renaming one changes what a pattern takes.
    return {{QStringLiteral("page-home-idle"), idle},
            {QStringLiteral("page-home-connecting"), connecting},
            {QStringLiteral("page-home-connected"), connected},
            {QStringLiteral("page-home-unproxied"), unproxied},
            {QStringLiteral("page-home-disconnecting"), disconnecting},
            {QStringLiteral("page-home-failed"), failed},
            {QStringLiteral("page-home-full"), full},
            {QStringLiteral("page-picker"), picker},
            {QStringLiteral("page-picker-busy"), pickerBusy},
            {QStringLiteral("page-picker-failed"), pickerFailed},
            {QStringLiteral("page-picker-expired"), pickerExpired}};
}

} // namespace vossik

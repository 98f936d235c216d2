// The settings with their dialogs, and the tools page.
#include "base/random.h"
#include "page.h"
#include "sheets.h"
#include "ui/common/expandable_card.h"
#include "ui/settings/bundle_status_panel.h"
#include "ui/settings/settings_page.h"
#include "ui/settings/tools_page.h"

#include <QApplication>
#include <QTemporaryDir>

namespace vossik {

namespace {

struct MadeUpNodes final : HttpClient {
    Task<HttpResponse> send(HttpRequest request) override {
        co_return HttpResponse{
            .status = 200,
            .body = "trojan://p@h:1#Tokyo%20Exit\nvless://u@h:2#Frankfurt\ntuic://u:p@h:3#Seoul",
            .url = request.url};
    }
};

struct LoggingService final : ServiceCalls {
    Task<Json> request(QString /*action*/, Json /*parameters*/, AcceptAnswer /*accept*/) override {
        co_return Json{{"logs", {"12:00:01 device registered", "12:00:02 subscription read"}}};
    }
};

// All that the pages need.
struct Demo : QObject {
    Demo()
        : QObject(qApp) {} // the disk is at work for longer than the page is shown

    SettingsPage* settingsPage(QWidget* window) {
        connection.set({.isRunning = true});
        auto* page = new SettingsPage({.settings = settings,
                                       .branding = branding,
                                       .personalNodes = personalNodes,
                                       .localProxy = {.settings = settings,
                                                      .lanCredentials = lanCredentials,
                                                      .connection = connection,
                                                      .applyPorts = [] {},
                                                      .applySettings = [] {}},
                                       .changeTunnelMode = [](TunnelMode) {}},
                                      window);
        page->setCoreFeatures(
            {.chainsNodes = true, .chainsSafely = true, .refusesUdp = true, .switchesNodes = true});
        return page;
    }

    ToolsPage* toolsPage(QWidget* window) {
        return new ToolsPage(
            {.network = {.clock = clock,
                         .commands = commands,
                         .http = web,
                         .addressSource = QUrl(QStringLiteral("https://example.com")),
                         .readConnectivity = [] { return std::vector{NetworkKind::ethernet}; }},
             .speedTest = {.clock = clock,
                           .tls = []() -> Task<QSslConfiguration> { co_return QSslConfiguration(); },
                           .origins = {},
                           .proxyPort = [] { return std::nullopt; }},
             .access = access,
             .log = log,
             .journal = journal,
             .crashTriggers =
                 [] {
                     return std::vector<CrashTrigger>{{QStringLiteral("panic"), [] {}},
                                                      {QStringLiteral("SIGSEGV"), [] {}}};
                 }},
            window);
    }

    const QTemporaryDir folder;
    const LogLine silent = [](const QString&) {};
    SystemClock clock;
    SecureRandom random;
    SystemCommandRunner commands{clock, silent};
    PreferencesStore preferences{folder.filePath(QStringLiteral("preferences.json")), silent};
    SettingsService settings{preferences, clock, silent, silent};
    SecureStorageService storage{
        preferences, random,
        []() -> Task<MachineFacts> { co_return MachineFacts{.hostName = QStringLiteral("A")}; }, silent,
        [](const QString&, const QString&) {}};
    StoredKey journalKey{storage, random, storedNames::errorJournalKey};
    MadeUpNodes web;
    UserSubscriptionService personalNodes{storage, web, clock, silent, silent};
    LanProxyCreds lanCredentials{storage, random, silent};
    Notifier<ConnectionState> connection;
    BrandingStore branding;
    DebugLog log{clock, random, folder.path(), silent};
    ErrorJournal journal{clock, random, journalKey, folder.path()};
    LoggingService service;
    SessionGeneration session;
    AirportConfig airport;
    DebugAccess access{{.calls = service,
                        .log = log,
                        .session = session,
                        .airport = airport,
                        .clock = clock,
                        .isLegacy = true}};
};

// One for all sheets: its secure storage takes a moment to open.
Demo& demo() {
    static auto* demo = new Demo;
    return *demo;
}

// The page, and what these presses open one after the other.
std::function<QWidget*(QWidget*)> after(const QStringList& presses) {
    return [presses](QWidget* window) {
        SettingsPage* page = demo().settingsPage(window);
        press(page, presses);
        return page;
    };
}

QWidget* chainProxy(QWidget* window) {
    demo().personalNodes.import(QStringLiteral("https://nodes.example.com/list")).detach();
    return after({QStringLiteral("settings_chain_proxy"), QStringLiteral("chain_proxy_refresh?")})(window);
}

QWidget* debuggedTools(QWidget* window) {
    auto* demo = new Demo;
    demo->log.openTwoFactorSession({}, QStringLiteral("token"), std::chrono::hours(1), [] { return true; });
    demo->log.logLine(QStringLiteral("[OrmicCore] connected"));
    return demo->toolsPage(window);
}

QWidget* debugAccess(QWidget* window) {
    QWidget* page = demo().toolsPage(window);
    Q_EMIT page->findChild<ToolsHeader*>()->debugRequested();
    return page;
}

QWidget* policies(QWidget* window) {
    const auto active = [](const char* id) {
        return ActivePolicy{QString::fromLatin1(id), 3, 42, unixSeconds(demo().clock.now()) - 4600};
    };
    static const Notifier<BundleRuntimeStatus> status(
        {.running = true,
         .activeBundleId = QStringLiteral("persona-7f3a"),
         .lkgLoaded = true,
         .lkgAgeSeconds = 300000,
         .lastActivationResult = QStringLiteral("Ok"),
         .protocolTemplates = QList<ProtocolTemplateStatus>{{active("reality-a"), {QStringLiteral("utls")}}},
         .packetTemplates = QList<PacketTemplateStatus>{},
         .flowPersonas = QList<FlowPersonaStatus>{{active("persona-7f3a"),
                                                   QStringLiteral("low_latency"),
                                                   {QStringLiteral("proxy"), QStringLiteral("p_2f91")}}},
         .scenarioPolicies =
             QList<ScenarioPolicyStatus>{{active("s1"), QStringLiteral("kestril_bandit"), 5}}});
    auto* page = new BundleStatusPanel(
        {.status = status,
         .refresh = [] {},
         .payloadKinds = {QStringLiteral("protocol_template"), QStringLiteral("packet_template"),
                          QStringLiteral("flow_persona"), QStringLiteral("scenario_policy")},
         .clock = demo().clock},
        window);
    for (auto* card : page->findChildren<ExpandableCard*>())
        card->setExpanded(true);
    return page;
}

} // namespace

QList<Sheet> settingsPageSheets() {
    const auto key = [](const char* name) { return QString::fromLatin1(name); };
    return {{key("settings-page"), after({}), 2100},
            {key("settings-ports"), after({key("settings_configure_ports")})},
            {key("settings-dns"), after({key("settings_custom_dns")})},
            {key("settings-lan"), after({key("settings_lan_share"), key("lan_exposure_switch")}), 900},
            {key("settings-colors"), after({key("settings_theme_colors")}), 1100},
            {key("settings-chain"), chainProxy, 900},
            {key("tools"), [](QWidget* window) { return demo().toolsPage(window); }, 1700},
            {key("tools-debug-access"), debugAccess},
            {key("tools-debug"), debuggedTools, 2500},
            {key("bundle-status"), policies, 1100}};
}

} // namespace vossik

// All services of one client, and how they are connected. Members stand in the order of their lives; what a
// lower room needs from a higher one comes through a function or one of the adapters.
#pragma once

#include "account/auth_api.h"
#include "account/core_api.h"
#include "account/device_manager.h"
#include "account/qr_login_flow.h"
#include "api/airport_key_server.h"
#include "api/api_host_resolver.h"
#include "api/api_http_client.h"
#include "api/api_reality_service.h"
#include "api/api_service.h"
#include "api/bootstrap_client.h"
#include "api/direct_http_client.h"
#include "api/name_resolver.h"
#include "api/security_initializer.h"
#include "api/server_connector.h"
#include "connection/connection_controller.h"
#include "connection/startup_auto_connect.h"
#include "core_bridge/core_flows.h"
#include "engine/plugins/connectivity.h"
#include "engine/plugins/deep_links.h"
#include "engine/plugins/device_identifier.h"
#include "engine/plugins/displays.h"
#include "engine/plugins/plugins.h"
#include "engine/plugins/window_manager.h"
#include "foundation/crash_reporter.h"
#include "foundation/debug_log.h"
#include "foundation/encrypted_log.h"
#include "foundation/error_journal.h"
#include "foundation/event_report_service.h"
#include "foundation/preferences_recovery.h"
#include "foundation/product_settings.h"
#include "foundation/startup_trace.h"
#include "nodes/latency_test.h"
#include "nodes/subscription_service.h"
#include "nodes/user_subscription_service.h"
#include "shell/client_adapters.h"
#include "shell/tray_service.h"
#include "system_proxy/system_route.h"
#include "tunnel/core_data_mirror.h"
#include "tunnel/rust_core_service.h"
#include "ui/account/remembered_credentials.h"
#include "ui/common/branding.h"

namespace vossik {

// What tells one client from another: where its files lie, which service it asks, and whose settings it
// changes.
struct ClientPlace {
    QString programFolder;
    QString supportFolder; // the user's own; nobody else writes there
    QString logFolder = vossik::logFolder();
    QStringList serviceAddresses = builtInApiBaseUrls();
    QByteArray serviceRoot = {}; // PEM of one more trusted root, which only development builds take
    WindowsSettings* windowsSettings = systemWindowsSettings(); // those of the user's network
};

struct ClientServices {
    // `print` writes to the console alone.
    ClientServices(ClientPlace place, const Plugins& plugins, Clock& clock, RandomSource& random,
                   LogLine print);
    ~ClientServices();
    ClientServices(const ClientServices&) = delete;
    ClientServices& operator=(const ClientServices&) = delete;

    // Ends when the disk has all that was to be written, or when the time is over: nothing is lost then that
    // could still be saved.
    Task<> finishWriting();

    const ClientPlace place;
    const Plugins plugins;
    Clock& clock;
    RandomSource& random;

    // --- Logs, settings and secrets ---

    const LogLine print;
    DebugLog debugLog{clock, random, place.logFolder, print};
    const LogLine log = [this](const QString& line) { debugLog.logLine(line); };
    const JournalLine journal = [this](const QString& category, const QString& message) {
        errorJournal.journalError(category, message);
    };
    Breadcrumbs breadcrumbs{clock};
    StartupTrace trace{clock, breadcrumbs, log, print};
    SystemCommandRunner commands{clock, log};

    PreferencesStore preferences{place.supportFolder + QStringLiteral("/shared_preferences.json"), log};
    PreferencesRecovery preferencesRecovery{preferences, place.supportFolder, clock, print};
    SettingsService settings{preferences, clock, log, print};

    const Task<MachineFacts> machine = readMachineFacts(clock, log); // at once: the first key waits for it
    const std::function<Task<MachineFacts>()> readMachine = [this] { return machine; };
    SecureStorageService secureStorage{preferences, random, readMachine, log, journal};
    StoredKey journalKey{secureStorage, random, storedNames::errorJournalKey};
    ErrorJournal errorJournal{clock, random, journalKey, place.logFolder};

    // --- The native core ---

    const CoreLibraryPlace corePlace{place.programFolder, place.supportFolder,
                                     product::coreSignerThumbprint.toString()};
    RustFfiBindings core{corePlace, commands, log};
    GeoDiagnosis geoDiagnosis{log};
    CoreCapabilities coreCapabilities{core, log, [this](const Json& read) { geoDiagnosis.check(read); }};
    GeoCapability geo{[this] { return coreCapabilities.cachedCapabilities(); },
                      installedCoreData(place.programFolder) + QStringLiteral("/rs.bin"), log};
    CoreFlows coreFlows{core};
    CoreTraffic coreTraffic{core, clock, log};
    CoredClient cored{core, coreCapabilities, clock, log};
    CoredTrafficRate outboundRates{cored, [this] { return connectedNodeTag(); }, log};
    CoreVersions coreVersions{core, coreCapabilities};
    AppRuntimeInfo runtimeInfo{
        {product::version.toString(), product::buildNumber.toString(), {}}, coreVersions, log};

    // --- The way to the service ---

    AirportConfig airport;
    SessionGeneration sessionGeneration;
    Notifier<bool> isOnline{true};
    Subscription connectivity;

    SecureSocketContextProvider trust;
    CertificatePinning pinning{{QUrl(product::apiOrigin.toString()).host()},
                               {},
                               [this](Json details) { return reportWrongCertificate(std::move(details)); },
                               log};
    NameResolver nameResolver{airport, clock, random, log};
    ServerConnector connector{[this](QString host) { return nameResolver.resolve(std::move(host)); },
                              trust,
                              pinning,
                              clock,
                              random,
                              log};
    ConnectionPool connections{
        [this](QUrl url, Deadline deadline) { return connector.connect(url, deadline); }, clock, log};
    DirectHttpClient directHttp{connections, clock, log};
    ApiHostResolver hostResolver{[this](QString host) { return nameResolver.resolve(std::move(host)); },
                                 directHttp, product::dnsOverHttpsAddress.toString(), clock};
    NativeApiTransport coreTransport{core};
    ApiRealityService reality{product::apiTransportDocument.toString(),
                              product::defaultAirportId.toString(),
                              coreTransport,
                              [this](QString host, std::chrono::milliseconds limit) {
                                  return hostResolver.lookUp(std::move(host), limit);
                              },
                              directHttp,
                              secureStorage,
                              clock,
                              random};
    ApiHttpClient http{reality, directHttp, clock};
    Completer<> httpReady; // once requests can be sent

    // --- Who the client is for the service ---

    DeviceFingerprint fingerprint{readMachine, platformOf(plugins), log};
    InstallationIdentifier installation{secureStorage, random, [this] { return fingerprint.machineIds(); },
                                        log};
    IdentityStorage identityStorage{secureStorage, preferences, log};
    AirportKeyServer keyServer{http, airport};
    ClientIdentity identity{identityStorage, secureStorage, installation, airport, sessionGeneration,
                            keyServer,       clock,         random,       log};
    const std::function<Task<QString>()> readDeviceId = [this] { return identity.deviceId(); };

    // --- Requests ---

    KeyManager keys{[this](bool isForced) { return identity.ensureIdentityKey(isForced); }, clock, log};
    ProviderSelection selection{core, clock};
    BootstrapClient bootstrap{http, clock, place.serviceAddresses};
    AirportService airportService{transportModeOf(product::transportMode),
                                  airport,
                                  bootstrap,
                                  selection,
                                  secureStorage,
                                  readDeviceId,
                                  clock,
                                  log};
    EncryptedHttpClient encryptedHttp{{.http = http,
                                       .keys = keys,
                                       .airport = airport,
                                       .session = sessionGeneration,
                                       .deviceId = readDeviceId,
                                       .candidateBaseUrls = [this] { return serviceOrigins(); },
                                       .capabilityHeaders = [this] { return selection.capabilityHeaders(); },
                                       .clock = clock,
                                       .random = random,
                                       .log = log}};
    ClientMutationJournal mutationJournal{identityStorage};
    const std::function<Json()> geoCapabilities = [this] { return geo.block(); };
    ClientMutationSender mutations{
        {.client = encryptedHttp,
         .journal = mutationJournal,
         .selection = selection,
         .airport = airport,
         .deviceId = readDeviceId,
         .authority = [this](bool isForSession) { return identity.requestAuthority(isForSession); },
         .geoCapabilities = geoCapabilities,
         .clock = clock,
         .random = random}};
    ApiService api{{.client = encryptedHttp,
                    .mutations = mutations,
                    .selection = selection,
                    .airportService = airportService,
                    .airport = airport,
                    .session = sessionGeneration,
                    .deviceId = readDeviceId,
                    .sessionToken = [this] { return identity.readSessionToken(); },
                    .geoCapabilities = geoCapabilities,
                    .clock = clock}};

    // --- The account ---

    AccountSession session{sessionGeneration, api, preferences, clock,
                           [this] { debugLog.closeTwoFactorSession(); }};
    IdentityActions identityActions{identity, identityStorage, encryptedHttp, sessionGeneration,
                                    airport,  clock,           random,        log};
    AuthApi auth{identityActions,   api,     identity,      session,
                 sessionGeneration, airport, secureStorage, preferences};
    TolvV2CoreApi accountApi{api, session, [] {}, log};
    DeviceManager devices{
        {.calls = api,
         .storage = secureStorage,
         .installation = installation,
         .fingerprint = fingerprint,
         .clock = clock,
         .random = random,
         .notifySubscriptionVersion =
             [this](const QString& version) { subscriptions.notifySubscriptionVersion(version); },
         .log = log,
         .print = print}};
    SubscriptionService subscriptions{
        {.readSubscription = [this](bool isForced) { return accountApi.userSubscription(isForced); },
         .readKeyBundle = [this] { return identity.readBundle(); },
         .http = directHttp,
         .storage = secureStorage,
         .preferences = preferences,
         .session = sessionGeneration,
         .airport = airport,
         .clock = clock,
         .random = random,
         .supportFolder = place.supportFolder,
         .log = log,
         .print = print}};
    UserSubscriptionService userSubscriptions{secureStorage, directHttp, clock, log, print};
    DesktopQrLogin qrCodes{{.identity = identity,
                            .storage = identityStorage,
                            .actions = identityActions,
                            .service = encryptedHttp,
                            .session = sessionGeneration,
                            .airport = airport,
                            .clock = clock,
                            .random = random,
                            .isOnline = [this] { return isOnline.value(); }}};
    QrLoginFlow qrLogin{{.codes = qrCodes,
                         .actions = identityActions,
                         .auth = auth,
                         .identity = identity,
                         .session = session,
                         .devices = devices,
                         .generation = sessionGeneration,
                         .airport = airport,
                         .clock = clock,
                         .clearSubscriptionCaches = [this] { return clearAccountCaches(); },
                         .refreshAirportConfig = [this] { return refreshAirportConfig(); },
                         .log = log}};

    // --- The account's routing rules ---

    RuleBlobDownloads ruleDownloads{{.http = http,
                                     .airport = airport,
                                     .session = sessionGeneration,
                                     .deviceId = readDeviceId,
                                     .keyId = [this] { return readKeyId(); },
                                     .accessToken = [this] { return identity.readSessionToken(); },
                                     .serviceAddresses = [this] { return place.serviceAddresses; },
                                     .log = log}};
    RoutingRules routingRules{
        {.calls = api,
         .downloads = ruleDownloads,
         .geo = geo,
         .airport = airport,
         .session = sessionGeneration,
         .accessToken = [this] { return identity.readSessionToken(); },
         .isLegacy = airportService.transportMode() == ClientBootstrapTransportMode::legacy,
         .supportFolder = place.supportFolder,
         .clock = clock,
         .log = log}};

    // --- What the service learns of failures ---

    ClientReportContext reportContext{*this};
    CrashDumpEncryptor crashDumps{secureStorage, random, log};
    CrashReporter crashReports{{.clock = clock,
                                .service = api,
                                .context = reportContext,
                                .encryptor = crashDumps,
                                .breadcrumbs = breadcrumbs,
                                .log = log,
                                .isAllowed = [this] { return settings.current().crashReport.value_or(true); },
                                .operatingSystemVersion = QSysInfo::prettyProductName(),
                                .reportFolder = place.supportFolder + QStringLiteral("/crash_logs"),
                                .coreFolder = place.supportFolder + QStringLiteral("/vlk_crash")}};
    OperationalErrorOutbox errorOutbox{clock, random, journalKey, place.logFolder, print};
    EventReportService events{{.clock = clock,
                               .random = random,
                               .service = api,
                               .outbox = errorOutbox,
                               .context = reportContext,
                               .log = log}};
    ClientErrorSources errorSources{*this};
    ErrorDisplay errorDisplay{errorSources, clock, random};

    SecurityInitializer security{
        {.storage = secureStorage,
         .airport = airportService,
         .keys = keys,
         .initializeDevices = [this] { return devices.initialize(); },
         .migrateCrashLogs = [this] { return crashReports.processNativeCrashDumps(); },
         .sendCrashReports = [this] { return sendCrashReports(); },
         .temporaryFolder = QDir::tempPath(),
         .trace = trace,
         .clock = clock,
         .log = log}};

    // --- The system's proxy settings and the tunnel ---

    SystemProxy systemProxy{{.windows = place.windowsSettings,
                             .commands = commands,
                             .preferences = preferences,
                             .clock = clock,
                             .apiUrls = [this] { return place.serviceAddresses; },
                             .log = log,
                             .journal = journal}};
    SystemRoute systemRoute{
        {.system = place.windowsSettings ? SystemRoute::System::windows : SystemRoute::System::linux,
         .commands = commands,
         .storage = secureStorage,
         .clock = clock,
         .log = log,
         .journal = journal,
         .findDesktopUser = findDesktopUser}};
    ProxyConfig proxyConfig{{.clock = clock,
                             .log = log,
                             .print = print,
                             .customDnsServers = [this] { return settings.current().customDnsServers; },
                             .airportDnsServers = [this] { return airportDnsServers(); }}};
    ConnectionEpoch connectionEpoch;
    RealSystemProxyControl systemProxyControl{systemProxy};
    ClientConnectionRules connectionRules{routingRules};
    ClientNodeRoutes nodeRoutes{*this};
    ClientServiceHosts serviceHosts{*this};
    ClientServiceKillSwitch serviceKillSwitch;
    ClientConnectionReports connectionReports{*this};
    RustCoreService coreService{{.clock = clock,
                                 .random = random,
                                 .log = log,
                                 .journal = journal,
                                 .breadcrumbs = breadcrumbs,
                                 .settings = settings,
                                 .preferences = preferences,
                                 .secureStorage = secureStorage,
                                 .airport = airport,
                                 .session = sessionGeneration,
                                 .epoch = connectionEpoch,
                                 .place = corePlace,
                                 .core = core,
                                 .capabilities = coreCapabilities,
                                 .traffic = coreTraffic,
                                 .outboundRates = outboundRates,
                                 .isDebugLoggingGranted = [this] { return debugLog.isEnabled().value(); },
                                 .serviceConfiguration = [this] { return accountApi.knownSubscription(); },
                                 .proxyConfig = proxyConfig,
                                 .service = api,
                                 .systemProxy = systemProxyControl,
                                 .rules = connectionRules,
                                 .nodeRoutes = nodeRoutes,
                                 .serviceHosts = serviceHosts,
                                 .serviceKillSwitch = serviceKillSwitch,
                                 .reports = connectionReports}};
    Subscription ruleCheck = coreService.observe([this](const ConnectionState& state) {
        if (state.isRunning)
            routingRules.checkReferences().detach();
    });

    NodeAddresses nodeAddresses{[this](QString host) { return nameResolver.resolve(std::move(host)); }, clock,
                                random, print};
    LatencyTest latencyTest{
        {.prepareCore = [this] { return coreService.ensureInitialized(); },
         .coreLibraryPath = [this] { return core.libraryPath(); },
         .mapToEntry = [this](ServerNode node) { return nodeRoutes.mapToEntry(std::move(node)); },
         .openTunnel =
             [this](QStringList hosts) { return coreService.openForLatencyBatch(std::move(hosts)); },
         .addresses = nodeAddresses,
         .airport = airport,
         .clock = clock,
         .print = print}};

    // --- Connecting ---

    ConnectionSessions connectionSessions{
        {.clock = clock,
         .random = random,
         .send = [this](ClientEvent event) { sendConnectionEvent(std::move(event)); },
         .recentFlows = [this](const auto& time) { return coreFlows.summariesSince(time); },
         .sendFlows = [] {}}};
    TunPreflight tunPreflight{{.platform = systemTunPlatform(),
                               .commands = commands,
                               .clock = clock,
                               .program = QCoreApplication::applicationFilePath(),
                               .arguments = QCoreApplication::arguments().mid(1),
                               .tunnelMode = [this] { return settings.current().tunnelMode; },
                               .log = log}};
    Tunnel tunnel{{.core = coreService,
                   .epoch = connectionEpoch,
                   .preflight = tunPreflight,
                   .settings = settings,
                   .random = random,
                   .log = log,
                   .ensureRulesReady = [this] { return ensureRulesReady(); },
                   .cachedNodes = [this] { return subscriptions.getCachedNodes(true); }}};
    StartupAutoConnect autoConnect{{.settings = settings,
                                    .tunnel = tunnel,
                                    .sessions = connectionSessions,
                                    .fetchNodes = [this] { return subscriptions.fetchNodes(); },
                                    .isPausedByService = [this] { return serviceKillSwitch.isEngaged(); },
                                    .print = print}};
    NodeList nodes;
    EffectiveRouteMode routeMode{{.settings = settings,
                                  .clock = clock,
                                  .probeTunRules = [this] { return probeTunRules(); },
                                  .log = log}};
    // As `ClientExit` does it; set by whoever shows the client's window.
    std::function<Task<bool>()> quit;
    // Why the account may not connect, as the last load of its nodes told.
    std::optional<SubscriptionAccessReason> refusedAccess;
    ConnectionController connection{
        {.clock = clock,
         .settings = settings,
         .preferences = preferences,
         .airport = airport,
         .breadcrumbs = breadcrumbs,
         .log = log,
         .core = coreService,
         .tunnel = tunnel,
         .tunPreflight = tunPreflight,
         .sessions = connectionSessions,
         .autoConnect = autoConnect,
         .nodes = nodes,
         .routeMode = routeMode,
         .queryTrafficRates = [this] { return coreTraffic.queryTrafficRates(coreService.state().isRunning); },
         .fetchNodes = [this] { return subscriptions.fetchNodes(); },
         .refusedAccess = [this] { return refusedAccess; },
         .servicePause = [] { return std::nullopt; },
         .report =
             [this](const std::exception_ptr& failure, const QString& scenario) {
                 return errorDisplay.describeUserVisibleError(failure, scenario).traceId;
             },
         .fetchPolicies = [] {},
         .isWindowVisible = [this] { return isWindowVisible(); },
         .notifyDesktop = [this](UiText title,
                                 UiText text) { return notifyDesktop(std::move(title), std::move(text)); },
         .quit = [this] { return quit(); }}};
    // Ends the connection because the user or the service wants it; true when nothing of it is left.
    std::function<Task<bool>()> disconnect = [this] { return coreService.disconnect(); };

    // --- What all screens share ---

    RememberedCredentialsStore rememberedCredentials{preferences, secureStorage};
    BrandingStore branding;
    QWidget* screen = nullptr; // whose language notices of the desktop have
    const FetchImage fetchImage = [this](QUrl link) { return downloadImage(std::move(link)); };
    TrayService tray{plugins.tray, branding, assetFolder(), clock};

    // Where the pictures lie that the product ships.
    QString assetFolder() const;
    // The ports on which a connection takes the traffic of this computer's programs.
    LocalPorts localPorts() const;
    // Forgets what was kept of the account's nodes and rules.
    Task<> clearAccountCaches();
    Task<> refreshAirportConfig();
    // Beside the client's window, unless the user does not want that.
    Task<> notifyDesktop(UiText title, UiText text);
    // Before the system ends the session, in the few seconds that it grants.
    Task<> leaveSystem();

private:
    Task<> saveAll();
    Task<QString> readKeyId();
    Task<QByteArray> downloadImage(QUrl link);
    void sendConnectionEvent(ClientEvent event);
    Task<bool> probeTunRules();
    Task<> ensureRulesReady();
    Task<bool> isWindowVisible();
    Task<> reportWrongCertificate(Json details);
    Task<> sendCrashReports();
    QStringList serviceOrigins() const;
    QStringList airportDnsServers() const;
    QString connectedNodeTag() const;
};

} // namespace vossik

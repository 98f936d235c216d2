#include "shell/client_services.h"

#include "base/asset_folder.h"
#include "engine/plugins/local_notifications.h"

namespace vossik {

static SecureSocketContextProvider makeTrust(const LogLine& log,
                                             [[maybe_unused]] const QByteArray& additionalRoot) {
#ifdef VOSSIK_DEVELOPMENT
    if (!additionalRoot.isEmpty())
        return SecureSocketContextProvider(log, additionalRoot);
#endif
    return SecureSocketContextProvider(log);
}

static bool hasNetwork(const QList<ConnectivityKind>& kinds) {
    return kinds != QList{ConnectivityKind::None};
}

ClientServices::ClientServices(ClientPlace place, const Plugins& plugins, Clock& clock, RandomSource& random,
                               LogLine print)
    : place(std::move(place))
    , plugins(plugins)
    , clock(clock)
    , random(random)
    , print(std::move(print))
    , isOnline(hasNetwork(plugins.connectivity.kinds.value()))
    , connectivity(
          plugins.connectivity.kinds.observe([this](const auto& kinds) { isOnline.set(hasNetwork(kinds)); }))
    , trust(makeTrust(log, this->place.serviceRoot)) {}

ClientServices::~ClientServices() = default;

Task<> ClientServices::finishWriting() {
    constexpr auto limit = std::chrono::seconds(3);
    const Task<> saved = saveAll();
    const Task<> logged = debugLog.written();
    co_await LimitedAwaiter(clock, saved, limit);
    co_await LimitedAwaiter(clock, logged, limit);
}

Task<> ClientServices::saveAll() {
    co_await settings.finishWriting();
    co_await preferences.flush();
}

LocalPorts ClientServices::localPorts() const {
    const ConnectionState& state = coreService.state();
    if (state.isRunning)
        return {.http = state.httpPort, .socks = state.socksPort};
    return {.http = settings.current().localHttpPort, .socks = settings.current().localSocksPort};
}

QString ClientServices::assetFolder() const {
    return place.programFolder + QStringLiteral("/data/") + QString::fromLatin1(assetFolderName) +
           QStringLiteral("/assets");
}

Task<> ClientServices::leaveSystem() {
    co_await systemProxy.disableBeforeSessionEnds(localPorts());
    co_await finishWriting();
}

Task<QByteArray> ClientServices::downloadImage(QUrl link) {
    HttpRequest request = HttpRequest::get(std::move(link));
    request.largestAnswer = 4 * 1024 * 1024;
    HttpResponse response = co_await directHttp.send(std::move(request));
    if (response.status != 200)
        throw SystemError(QStringLiteral("HTTP %1").arg(response.status));
    co_return std::move(response.body);
}

void ClientServices::sendConnectionEvent(ClientEvent event) {
    event.deviceId = installation.current();
    event.userId = reportContext.userId();
    events.enqueueOperationalEvent(event.outboxRecord()).detach();
}

Task<> ClientServices::ensureRulesReady() {
    co_await connectionRules.load();
}

Task<bool> ClientServices::probeTunRules() {
    co_await core.initialize();
    co_return routingCapabilities(coreCapabilities.runtimeCapabilities(false)).tunRuleRouting;
}

Task<bool> ClientServices::isWindowVisible() {
    co_return plugins.windowManager.lifecycleState.value() != LifecycleState::Hidden;
}

Task<> ClientServices::notifyDesktop(UiText title, UiText text) {
    if (settings.current().notifications)
        plugins.localNotifications.notify(title.in(screen), text.in(screen));
    co_return;
}

Task<> ClientServices::clearAccountCaches() {
    co_await connection.leaveAccount();
    const Task<> leavingRules = routingRules.leaveAccount();
    co_await subscriptions.leaveAccount();
    co_await leavingRules;
}

Task<> ClientServices::refreshAirportConfig() {
    co_await airportService.reload();
}

Task<QString> ClientServices::readKeyId() {
    co_return (co_await keys.getMasterKey()).id;
}

Task<> ClientServices::reportWrongCertificate(Json details) {
    co_await events.recordEvent(std::move(details), ClientEventType::certificatePinningFailed, true);
}

Task<> ClientServices::sendCrashReports() {
    if (!settings.current().crashReport.value_or(true))
        co_return;
    // First, or a client that was not started for a week would lose them.
    co_await crashReports.uploadPendingReports();
    co_await crashReports.cleanUpOldCrashFiles();
}

QStringList ClientServices::serviceOrigins() const {
    const std::optional<QString> origin = airport.serviceOrigin();
    return origin ? QStringList(*origin) : QStringList();
}

QStringList ClientServices::airportDnsServers() const {
    const std::optional<AirportProfile>& profile = airport.current();
    return profile ? profile->dnsList : QStringList();
}

QString ClientServices::connectedNodeTag() const {
    // As the node list has it: the core may dial it at another address.
    const std::optional<ServerNode>& node = tunnel.lastConnectedNode();
    return node && tunnel.isConnected() ? outboundTagForNode(*node) : QString();
}

} // namespace vossik

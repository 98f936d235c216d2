#include "shell/client_services.h"

#include "base/asset_folder.h"
#include "base/text.h"
#include "engine/plugins/local_notifications.h"
#include "engine/plugins/window_manager.h"

namespace vossik {

QString ClientServices::assetFolder() const {
    return place.programFolder + QStringLiteral("/data/") + QString::fromLatin1(assetFolderName) +
           QStringLiteral("/assets");
}

Task<> ClientServices::leaveSystem() {
    const Task<> leaving = tunnel.systemProxy.disableBeforeSessionEnds(tunnel.localPorts());
    leaving.ignoreFailure(); // the log tells, and the next start tries it again
    connection.controller.fileConnection();
    co_await leaving.end();
    co_await storage.finishWriting();
}

Task<QByteArray> ClientServices::downloadImage(QUrl link) {
    HttpRequest request = HttpRequest::get(std::move(link));
    request.largestAnswer = 4 * 1024 * 1024;
    HttpResponse response = co_await road.directHttp.send(std::move(request));
    if (response.status != 200)
        throw SystemError(QStringLiteral("HTTP %1").arg(response.status));
    co_return std::move(response.body);
}

Task<SupportContext> ClientServices::supportContext() {
    const ConnectionState& state = tunnel.coreService.state();
    const std::optional<LastConnectFailure> failure = connection.controller.lastFailure();
    SupportContext context{
        .platform = QStringLiteral("windows"),
        .networkType = textOf(member(road.fingerprint.networkMembers(), "network_type")).value_or(QString()),
        .nodeName = failure            ? failure->node
                    : state.activeNode ? state.activeNode->name()
                                       : QString(),
        .connectionStatus = failure ? name(ConnectionPhase::disconnected) : name(state.phase())};
    if (failure) {
        context.errorClass = failure->diagnosis.key;
        context.errorMessage = failure->detail;
        context.diagnosticCode = failure->diagnosis.code;
        context.failedAt = unixSeconds(failure->time);
    }
    if (const Json flows = core.flows.summarizeRecentFlows(); !flows.empty())
        context.recentFlows = jsonText(flows);
    context.systemVersion = (co_await storage.readMachine()).operatingSystemVersion;
    co_return context;
}

Task<bool> ClientServices::isWindowVisible() {
    co_return plugins.windowManager.lifecycleState.value() != LifecycleState::Hidden;
}

Task<> ClientServices::showDesktopNotification(UiText title, UiText text) {
    if (!isEndAsked)
        plugins.localNotifications.notify(title.in(screen), text.in(screen));
    co_return;
}

Task<> ClientServices::reportWrongCertificate(Json details) {
    co_await reports.events.recordEvent(std::move(details), ClientEventType::certificatePinningFailed, true);
}

QString ClientServices::connectedNodeTag() const {
    // As the node list has it: the core may dial it at another address.
    const std::optional<ServerNode>& node = connection.tunnel.lastConnectedNode();
    return node && connection.tunnel.isConnected() ? outboundTagForNode(*node) : QString();
}

// --- ClientReportContext ---

std::optional<QString> ClientReportContext::deviceId() const {
    return unlessEmpty(m_services.road.installation.current());
}

std::optional<QString> ClientReportContext::userId() const {
    // The device is the account's for a moment longer than the session.
    const QString& account = m_services.account.session.accountId();
    return account.isEmpty() ? m_services.account.devices.currentUserId() : account;
}

std::optional<QString> ClientReportContext::connectionSessionId() const {
    return m_services.connection.sessions.currentSessionId();
}

std::optional<std::int64_t> ClientReportContext::nextEventSequence() {
    return m_services.connection.sessions.nextEventSequence();
}

Json ClientReportContext::recentFlows() const {
    return m_services.core.flows.summarizeRecentFlows();
}

Task<bool> ClientReportContext::isTunnelConnected() {
    co_return m_services.tunnel.coreService.state().isRunning;
}

Json ClientReportContext::connection() const {
    const ConnectionState& state = m_services.tunnel.coreService.state();
    return {{"protocol", state.activeNode ? state.activeNode->type() : QStringLiteral("none")},
            {"route_mode", name(state.routeMode)},
            {"tunnel_mode", storedText(state.activeTunnelMode)},
            {"tunnel_running", state.isRunning}};
}

int ClientReportContext::socksPort() const {
    return m_services.tunnel.localPorts().socks;
}

int ClientReportContext::httpPort() const {
    return m_services.tunnel.localPorts().http;
}

} // namespace vossik

#include "shell/services/tunnel_surroundings.h"

#include "base/text.h"
#include "foundation/redaction.h"
#include "proxy_config/service_documents.h"
#include "tunnel/connect_diagnosis.h"

namespace vossik {

// --- ClientConnectionRules ---

Task<std::optional<RoutingRulesPack>> ClientConnectionRules::load() {
    const std::optional<RoutingRulesPack> pack = co_await m_rules.routing.rulesForConnect();
    const QSet<QString> disabled = co_await m_rules.subscriptions.disabledDefaultGroupIds();
    co_return pack ? std::optional(pack->withoutDisabledAirportGroups(disabled)) : std::nullopt;
}

Task<QList<UserRuleGroup>> ClientConnectionRules::userGroups() {
    QList<UserRuleGroup> groups;
    for (const EditableSnapshot& rules : co_await m_rules.subscriptions.enabledRules())
        groups += {rules.subscription.id, rules.pack};
    co_return groups;
}

// --- ClientNodeRoutes ---

std::optional<QString> ClientNodeRoutes::entrySelection() {
    return kestrilConfigOf(m_account.knownSubscription());
}

Task<std::optional<ServerNode>> ClientNodeRoutes::chainExit(OutboundChainCapabilities capabilities) {
    return m_userSubscriptions.resolveChainExit(std::move(capabilities));
}

std::optional<bool> ClientNodeRoutes::isChainExitActive() const {
    return m_userSubscriptions.isInitialized() ? std::optional(m_userSubscriptions.isChainExitActive())
                                               : std::nullopt;
}

// --- ClientServiceHosts ---

ClientServiceHosts::ClientServiceHosts(const ClientPlace& place, ServiceRoad& road)
    : m_place(place)
    , m_road(road) {
    const auto tellAs = [this](const char* source) {
        return [this, source](int) { m_changes.emit(QString::fromLatin1(source)); };
    };
    m_sources.push_back(road.reality.changeCounter().observe(tellAs("ApiRealityService")));
    if (road.legacy) {
        m_sources.push_back(road.legacy->middlewares.observe(tellAs("MiddlewareManager")));
        m_sources.push_back(road.legacy->domains.observe(tellAs("ApiDomainManager")));
    }
}

std::vector<ServiceHosts::Manager> ClientServiceHosts::managers() const {
    if (!m_road.legacy)
        return {};
    const MiddlewareManager& middlewares = m_road.legacy->middlewares;
    const ApiDomainManager& domains = m_road.legacy->domains;
    std::vector<Manager> managers = {{.name = QStringLiteral("MiddlewareManager"),
                                      .urls = m_road.gateways(),
                                      .current = middlewares.currentUrl()},
                                     {.name = QStringLiteral("ApiDomainManager"),
                                      .urls = {},
                                      .current = domains.currentDomain().value_or(QString())}};
    for (const ApiDomainNode& node : domains.nodes())
        managers[1].urls += node.domain;
    return managers;
}

Task<QStringList> ClientServiceHosts::entryHosts() {
    m_knownEntries = co_await m_road.reality.entryAddresses(std::chrono::seconds(10));
    co_return m_knownEntries;
}

Task<QStringList> ClientServiceHosts::resolve(QString host) {
    return m_road.nameResolver.resolve(std::move(host));
}

Task<QStringList> ClientServiceHosts::lookUp(QString host) {
    QStringList addresses;
    for (const QHostAddress& address : co_await NameResolver::lookUpWithSystem(std::move(host)))
        addresses += address.toString();
    co_return addresses;
}

// --- ClientConnectionReports ---

void ClientConnectionReports::coreFailure(QString type, QString message) {
    m_reports.crashes.recordCoreFailure(std::move(type), std::move(message)).detach();
}

void ClientConnectionReports::unexpectedStop(QString message, Json details) {
    m_reports.crashes.recordUnexpectedCoreStop(std::move(message), std::move(details)).detach();
}

void ClientConnectionReports::crash(QString type, QString message, QString stack, Json details) {
    m_reports.crashes.recordCrash(std::move(type), std::move(message), std::move(stack), std::move(details))
        .detach();
}

// Nothing was dialled, so it says nothing of the entries.
static bool wasRefusedHere(const ConnectFailure& failure) {
    using enum ConnectionFailureKind;
    static const std::set refusals = {chainCoreUnsupported,
                                      chainExitUnavailable,
                                      chainEntryProtocolUnsupported,
                                      chainExitProtocolUnsupported,
                                      ruleMetadataUnavailable,
                                      routingRegexUnsupported,
                                      cleanupPending,
                                      startupRecoveryRequired,
                                      hostPreparationFailed};
    return failure.kind == QStringLiteral("connect_failed") &&
           refusals.contains(diagnoseConnectFailure(failure.error.value_or(QString())).kind);
}

void ClientConnectionReports::connectFailure(ConnectFailure failure) {
    if (!wasRefusedHere(failure))
        m_entries.reportFailure({.node = failure.node,
                                 .dialled = failure.effectiveNode,
                                 .kind = failure.kind,
                                 .error = failure.error,
                                 .probe = failure.probe,
                                 .tunnelMode = failure.tunnelMode,
                                 .attemptId = failure.traceId,
                                 .duration = failure.duration,
                                 .coreVersion = failure.coreVersion});
    Json details = {{"tunnel_mode", failure.tunnelMode}, {"protocol", failure.node.type()}};
    if (failure.duration)
        details["duration_ms"] = failure.duration->count();
    if (failure.coreVersion)
        details["core_version"] = *failure.coreVersion;
    m_reports.events
        .reportOperationalError({.context = QStringLiteral("connect"),
                                 .type = failure.kind,
                                 .message = redactSensitiveText(failure.error.value_or(QString())),
                                 .traceId = failure.traceId,
                                 .details = std::move(details),
                                 .source = QStringLiteral("connection")})
        .detach();
}

void ClientConnectionReports::recoveryEvent(QString event, QString message, Json context) {
    m_reports.events
        .reportOperationalError({.context = QStringLiteral("tunnel_recovery"),
                                 .type = std::move(event),
                                 .message = std::move(message),
                                 .traceId = {},
                                 .details = std::move(context),
                                 .source = QStringLiteral("tunnel")})
        .detach();
}

QString ClientConnectionReports::describeStartFailure(std::optional<QString> coreError, QString fallback,
                                                      std::optional<Json> runtimeStatus) {
    return describeCoreStartFailure(coreError, fallback, runtimeStatus);
}

std::optional<QString> ClientServiceKillSwitch::reason() const {
    const std::optional<KillSwitchPolicy> policy = m_policies.runtime.status().value().killSwitchPolicy;
    return policy ? unlessEmpty(policy->userMessage.value_or(policy->reasonMessage)) : std::nullopt;
}

} // namespace vossik

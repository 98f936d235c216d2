#include "shell/client_adapters.h"

#include "api/api_error_texts.h"
#include "foundation/redaction.h"
#include "nodes/chain_exit.h"
#include "shell/client_services.h"
#include "tunnel/connect_diagnosis.h"

namespace vossik {

DeviceFingerprint::Platform platformOf(const Plugins& plugins) {
    static_assert(int(NetworkKind::wifi) == int(ConnectivityKind::Wifi));
    return {.machineIdentifier = [&device = plugins.deviceIdentifier] { return device.machineIdentifier(); },
            .screenResolution = [&displays = plugins.displays] { return displays.resolution(); },
            .networkKinds =
                [&connectivity = plugins.connectivity] {
                    std::vector<NetworkKind> kinds;
                    for (const ConnectivityKind kind : connectivity.kinds.value())
                        kinds.push_back(NetworkKind(kind));
                    return kinds;
                }};
}

// --- ClientReportContext ---

static std::optional<QString> filled(const QString& text) {
    return text.isEmpty() ? std::nullopt : std::optional(text);
}

std::optional<QString> ClientReportContext::deviceId() const {
    return filled(m_services.installation.current());
}

std::optional<QString> ClientReportContext::userId() const {
    // The device is the account's for a moment longer than the session.
    const QString& account = m_services.session.accountId();
    return account.isEmpty() ? m_services.devices.currentUserId() : account;
}

std::optional<QString> ClientReportContext::connectionSessionId() const {
    return m_services.connectionSessions.currentId();
}

std::optional<std::int64_t> ClientReportContext::nextEventSequence() {
    return m_services.connectionSessions.nextEventSequence();
}

Json ClientReportContext::recentFlows() const {
    return m_services.coreFlows.summariesSince();
}

Task<bool> ClientReportContext::isTunnelConnected() {
    co_return m_services.coreService.state().isRunning;
}

int ClientReportContext::socksPort() const {
    return m_services.localPorts().socks;
}

int ClientReportContext::httpPort() const {
    return m_services.localPorts().http;
}

// --- ClientErrorSources ---

QList<ErrorSources::EntryLabel> ClientErrorSources::entryLabels() const {
    QList<EntryLabel> labels;
    for (const auto& [host, alias] : middlewareHostAliases())
        labels += {host, alias};
    return labels;
}

std::optional<EntryAttemptSummary> ClientErrorSources::lastEntryAttemptSummary() const {
    const std::optional<FailoverSummary> summary = m_services.encryptedHttp.lastFailoverSummary();
    if (!summary)
        return std::nullopt;
    return EntryAttemptSummary{summary->candidates, summary->dnsFailures, summary->failedAttempts,
                               summary->recordedAt};
}

std::optional<QString> ClientErrorSources::traceIdOf(const std::exception_ptr& error) const {
    return filled(errorTraceId(error));
}

QString ClientErrorSources::userFacingApiMessage(const std::exception_ptr& error,
                                                 const std::optional<EntryAttemptSummary>& attempts,
                                                 bool withErrorPrefix, const QString& rawText,
                                                 const QString& shownDetail) const {
    std::optional<FailoverSummary> summary;
    if (attempts)
        summary = FailoverSummary{attempts->totalEntries, attempts->dnsFailures, attempts->attemptedEntries,
                                  attempts->recordedAt};
    return userFacingApiErrorText(error, summary, withErrorPrefix, rawText, shownDetail);
}

void ClientErrorSources::appendErrorJournalLine(const QString& tag, const QString& text) {
    m_services.journal(tag, text);
}

void ClientErrorSources::reportErrorEvent(const QString& traceId, const QString& context,
                                          const QString& errorType, const QString& message) {
    m_services.events
        .reportOperationalError(
            {.context = context, .type = errorType, .message = message, .traceId = traceId, .details = {}})
        .detach();
}

// --- ClientNodeRoutes ---

std::optional<QString> ClientNodeRoutes::entrySelection() {
    return kestrilConfigOf(m_services.accountApi.knownSubscription());
}

Task<std::optional<ServerNode>> ClientNodeRoutes::chainExit(OutboundChainCapabilities capabilities) {
    return m_services.userSubscriptions.resolveChainExit(std::move(capabilities));
}

// --- ClientServiceHosts ---

QStringList ClientServiceHosts::builtInUrls() const {
    return m_services.place.serviceAddresses;
}

Task<QStringList> ClientServiceHosts::entryHosts() {
    m_knownEntries = co_await m_services.reality.entryAddresses(std::chrono::seconds(10));
    co_return m_knownEntries;
}

Task<QStringList> ClientServiceHosts::resolve(QString host) {
    return m_services.nameResolver.resolve(std::move(host));
}

Task<QStringList> ClientServiceHosts::lookUp(QString host) {
    QStringList addresses;
    for (const QHostAddress& address : co_await NameResolver::lookUpWithSystem(std::move(host)))
        addresses += address.toString();
    co_return addresses;
}

Subscription ClientServiceHosts::observe(std::function<void(const QString&)> observer) {
    return m_services.reality.changes().observe(
        [observer = std::move(observer)](int) { observer(QStringLiteral("ApiRealityService")); });
}

// --- ClientConnectionReports ---

void ClientConnectionReports::coreFailure(QString type, QString message) {
    m_services.crashReports.recordCoreFailure(std::move(type), std::move(message)).detach();
}

void ClientConnectionReports::unexpectedStop(QString message, Json details) {
    m_services.crashReports.recordUnexpectedCoreStop(std::move(message), std::move(details)).detach();
}

void ClientConnectionReports::crash(QString type, QString message, QString stack, Json details) {
    m_services.crashReports
        .recordCrash(std::move(type), std::move(message), std::move(stack), std::move(details))
        .detach();
}

void ClientConnectionReports::connectFailure(ConnectFailure failure) {
    Json details = {{"tunnel_mode", failure.tunnelMode}, {"protocol", failure.node.type()}};
    if (failure.duration)
        details["duration_ms"] = failure.duration->count();
    if (failure.coreVersion)
        details["core_version"] = *failure.coreVersion;
    m_services.events
        .reportOperationalError({.context = QStringLiteral("connect"),
                                 .type = failure.kind,
                                 .message = redactSensitiveText(failure.error.value_or(QString())),
                                 .traceId = failure.traceId,
                                 .details = std::move(details),
                                 .source = QStringLiteral("connection")})
        .detach();
}

void ClientConnectionReports::recoveryEvent(QString event, QString message, Json context) {
    m_services.events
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

} // namespace vossik

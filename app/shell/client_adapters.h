// Small adapters between the rooms: each gives a lower room what it asks for of a higher one.
#pragma once

#include "core_bridge/core_capabilities.h"
#include "foundation/app_runtime_info.h"
#include "foundation/report_context.h"
#include "identity/device_fingerprint.h"
#include "rule_subscriptions/routing_rules.h"
#include "tunnel/surroundings.h"
#include "ui/common/error_display.h"

namespace vossik {

struct ClientServices;
struct Plugins;

class CoreVersions final : public CoreVersionSource {
public:
    CoreVersions(RustFfiBindings& core, CoreCapabilities& capabilities)
        : m_core(core)
        , m_capabilities(capabilities) {}

    Task<bool> ensureLoaded() override { return m_core.initialize(); }
    std::optional<Json> capabilities() override { return m_capabilities.runtimeCapabilities(false); }
    std::optional<Json> runtimeStatus() override { return m_capabilities.runtimeStatus(); }
    QString binaryVersion() override { return m_core.coreVersionText(); }

private:
    RustFfiBindings& m_core;
    CoreCapabilities& m_capabilities;
};

// What the plugins tell of this machine.
DeviceFingerprint::Platform platformOf(const Plugins& plugins);

// These take the services themselves, of which they use what is made later than they are.

class ClientReportContext final : public ReportContext {
public:
    explicit ClientReportContext(ClientServices& services)
        : m_services(services) {}

    std::optional<QString> deviceId() const override;
    std::optional<QString> userId() const override;
    std::optional<QString> connectionSessionId() const override;
    std::optional<std::int64_t> nextEventSequence() override;
    Json recentFlows() const override;
    Task<bool> isTunnelConnected() override;
    int socksPort() const override;
    int httpPort() const override;

private:
    ClientServices& m_services;
};

class ClientErrorSources final : public ErrorSources {
public:
    explicit ClientErrorSources(ClientServices& services)
        : m_services(services) {}

    QList<EntryLabel> entryLabels() const override;
    std::optional<EntryAttemptSummary> lastEntryAttemptSummary() const override;
    std::optional<QString> traceIdOf(const std::exception_ptr& error) const override;
    QString userFacingApiMessage(const std::exception_ptr& error,
                                 const std::optional<EntryAttemptSummary>& attempts, bool withErrorPrefix,
                                 const QString& rawText, const QString& shownDetail) const override;
    void appendErrorJournalLine(const QString& tag, const QString& text) override;
    void reportErrorEvent(const QString& traceId, const QString& context, const QString& errorType,
                          const QString& message) override;

private:
    ClientServices& m_services;
};

class ClientServiceHosts final : public ServiceHosts {
public:
    explicit ClientServiceHosts(ClientServices& services)
        : m_services(services) {}

    QStringList builtInUrls() const override;
    std::vector<Manager> managers() const override { return {}; }
    Task<QStringList> entryHosts() override;
    QStringList knownEntryHosts() const override { return m_knownEntries; }
    Task<QStringList> resolve(QString host) override;
    Task<QStringList> lookUp(QString host) override;
    Subscription observe(std::function<void(const QString&)> observer) override;

private:
    ClientServices& m_services;
    QStringList m_knownEntries;
};

class ClientConnectionReports final : public ConnectionReports {
public:
    explicit ClientConnectionReports(ClientServices& services)
        : m_services(services) {}

    void coreFailure(QString type, QString message) override;
    void unexpectedStop(QString message, Json details) override;
    void crash(QString type, QString message, QString stack, Json details) override;
    void connectFailure(ConnectFailure failure) override;
    void recoveryEvent(QString event, QString message, Json context) override;
    QString describeStartFailure(std::optional<QString> coreError, QString fallback,
                                 std::optional<Json> runtimeStatus) override;

private:
    ClientServices& m_services;
};

class ClientConnectionRules final : public ConnectionRules {
public:
    explicit ClientConnectionRules(RoutingRules& rules)
        : m_rules(rules) {}

    Task<std::optional<RoutingRulesPack>> load() override { return m_rules.rulesForConnect(); }
    Task<QList<UserRuleGroup>> userGroups() override { co_return QList<UserRuleGroup>(); }

private:
    RoutingRules& m_rules;
};

class ClientNodeRoutes final : public NodeRoutes {
public:
    explicit ClientNodeRoutes(ClientServices& services)
        : m_services(services) {}

    Task<ServerNode> mapToEntry(ServerNode node) override { co_return node; }
    Task<bool> isPoolMember(ServerNode) override { co_return false; }
    std::optional<QString> entrySelection() override;
    Task<std::optional<ServerNode>> chainExit(OutboundChainCapabilities capabilities) override;

private:
    ClientServices& m_services;
};

// The service has no word in whether the core runs.
class ClientServiceKillSwitch final : public ServiceKillSwitch {
public:
    void identify(QString, QString) override {}
    Task<bool> recover() override { co_return true; }
    bool isEngaged() const override { return false; }
    std::optional<QString> reason() const override { return std::nullopt; }
};

} // namespace vossik

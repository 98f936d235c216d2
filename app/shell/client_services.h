// All services of one client, by subject, each of which builds on those above it. What one needs of a later
// one comes in as a function. Whoever uses only some of them takes only these.
#pragma once

#include "foundation/report_context.h"
#include "shell/services/commerce_services.h"
#include "shell/services/connection_services.h"
#include "shell/services/support_services.h"
#include "shell/tray_service.h"
#include "ui/common/branding.h"

namespace vossik {

struct ClientServices;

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
    Json connection() const override;
    int socksPort() const override;
    int httpPort() const override;

private:
    ClientServices& m_services;
};

struct ClientServices {
    // `print` writes to the console alone.
    ClientServices(ClientPlace place, const Plugins& plugins, Clock& clock, RandomSource& random,
                   LogLine print)
        : place(std::move(place))
        , plugins(plugins)
        , clock(clock)
        , random(random)
        , storage(this->place, clock, random, std::move(print)) {}
    ClientServices(const ClientServices&) = delete;
    ClientServices& operator=(const ClientServices&) = delete;

    const ClientPlace place;
    const Plugins plugins;
    Clock& clock;
    RandomSource& random;

    StorageServices storage;
    const LogLine& log = storage.log;
    CoreServices core{place, storage, [this] { return connectedNodeTag(); }};
    ServiceRoad road{place, plugins, storage, core,
                     [this](Json details) { return reportWrongCertificate(std::move(details)); }};
    ClientReportContext reportContext{*this};
    ReportServices reports{place, storage, road, reportContext};
    AccountServices account{
        storage,
        road,
        reports,
        {.subscriptionRead =
             [this] { tunnel.entryPool.requestRefresh(QStringLiteral("subscription")).detach(); },
         .subscriptionVersion =
             [this](const QString& version) { nodes.subscriptions.notifySubscriptionVersion(version); }}};
    CommerceServices commerce{storage, road, account};
    NodeServices nodes{place, storage, road, account};
    RuleServices rules{place, storage, core, road, account, reports};
    PolicyServices policies{
        place,
        storage,
        core,
        road,
        account,
        nodes,
        rules,
        [this] { return connection.disconnect(); },
        [this] { return tunnel.coreService.awaitCleanupConfirmed(std::chrono::seconds(1)); }};
    TunnelServices tunnel{place, storage, core, road, account, nodes, rules, policies, reports};
    ConnectionServices connection{
        storage,
        core,
        road,
        nodes,
        policies,
        tunnel,
        reports,
        {.isWindowVisible = [this] { return isWindowVisible(); },
         .notify = [this](UiText title,
                          UiText text) { return showDesktopNotification(std::move(title), std::move(text)); },
         .quit = [this] { return quit(); }}};
    SupportServices support{place, storage, road, [this] { return supportContext(); }};

    // --- What all screens share ---

    BrandingStore branding;
    QWidget* screen = nullptr; // whose language notices of the desktop have
    const FetchImage fetchImage = [this](QUrl link) { return downloadImage(std::move(link)); };
    TrayService tray{plugins.tray, branding, assetFolder(), clock};
    // As `TrayQuitController` does it; set by whoever shows the client's window.
    std::function<Task<bool>()> quit;
    bool isEndAsked = false; // the user quits or signs out: that the connection ends then is no news

    // Where the pictures lie that the product ships.
    QString assetFolder() const;
    // For whoever does not see the client's window.
    Task<> showDesktopNotification(UiText title, UiText text);
    // Before the system ends the session, in the few seconds that it grants.
    Task<> leaveSystem();

private:
    Task<QByteArray> downloadImage(QUrl link);
    Task<SupportContext> supportContext();
    Task<bool> isWindowVisible();
    Task<> reportWrongCertificate(Json details);
    QString connectedNodeTag() const;
};

} // namespace vossik

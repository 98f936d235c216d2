/*
 * Registers the home page and the connection history, and joins the home page to the services
 * behind it. What the user does leaves the page through callbacks, mostly as detached tasks. What
 * changes comes back through subscriptions that renew the usage, the nodes and the card for a
 * paused service. That card is worked out afresh from the policies each time, so the page keeps no
 * state of its own about a pause.
 */
#include "shell/pages/subjects.h"
#include "ui/home/connection_history_page.h"
#include "ui/home/home_screen.h"
#include "ui/home/status_notices.h"

namespace vossik {

static void openRules(PageSources sources, Navigation& navigation) {
    // Asked at the moment of the click, not when the page is made, so the answer fits the airport
    // in use by then.
    if (sources.services.rules.subscriptions.areOffered())
        navigation.openSubPage(ShellSubPage::ruleSubscription);
    else
        sources.work.notices.emit(
            {SnackBarKind::info, {u"当前机场暂不支持", u"Not supported by this airport"}});
}

static HomeActions homeActions(PageSources sources, Navigation& navigation) {
    // The callbacks keep this reference, so the connection actions must outlive the page.
    ConnectionActions& actions = sources.work.actions;
    return {
        .toggleConnection = [sources] { sources.services.connection.controller.toggleConnection().detach(); },
        .setRouteMode = [&actions](RouteMode mode) { actions.switchRouteMode(mode).detach(); },
        .onSelect = [&actions](const ServerNode& node) { actions.connectToNode(node).detach(); },
        .onRefresh = [sources] { sources.work.refreshNodes().detach(); },
        .onTestLatency = [&actions] { actions.runLatencyTest().detach(); },
        .onSmartConnect = [&actions] { actions.smartConnect().detach(); },
        .onOpenHistory = [&navigation] { navigation.openSubPage(ShellSubPage::connectionHistory); },
        .onManageRoutingRules = [sources, &navigation] { openRules(sources, navigation); }};
}

static std::optional<ServicePauseRecord> pauseOf(const BundleRuntimeService& policies) {
    if (!policies.isKillSwitchEngaged())
        return std::nullopt;
    // An engaged switch without a policy falls back on a default one, so a pause is still
    // reported, with empty texts where the policy has none.
    const KillSwitchPolicy policy = policies.status().value().killSwitchPolicy.value_or(KillSwitchPolicy());
    return ServicePauseRecord{.reason = policy.reasonCode,
                              .message = policy.userMessage.value_or(QString()),
                              .scope = policy.scope.value_or(QString()),
                              .scopeTarget = policy.scopeValue.value_or(QString()),
                              .incidentId = policy.switchId,
                              .needsCoreUpdate = policies.remoteClearNeedsNewerCore(),
                              .isForOneNode = !policies.onlyStoppedNode().isEmpty()};
}

namespace {

class ClientHome : public HomeScreen {
public:
    // The base is built first, so homeActions() is given only the sources and the navigation,
    // never this object.
    ClientHome(PageSources sources, Navigation& navigation)
        : HomeScreen(
              {sources.services.storage.settings, sources.services.road.airport, sources.services.branding,
               sources.services.fetchImage, sources.work.speeds, sources.services.clock},
              {sources.services.connection.controller, sources.work.connection, sources.services.nodes.list,
               sources.services.connection.routeMode, sources.services.tunnel.latencyTest.isRunning()},
              homeActions(sources, navigation)) {
        const auto showUsage = [this](const ShownAccount& account) { setUsage(account.usage()); };
        // Called once directly for the account already on show; the subscription then uses the
        // same function for changes.
        showUsage(sources.work.account.shown());
        m_accountChange = sources.work.account.observe(showUsage);
        m_latencyChange = sources.work.actions.latenciesChanged.listen([this](const auto&) { showNodes(); });
        auto* notices =
            new StatusNotices(this, sources.work.connection, sources.services.road.isOnline,
                              [sources] { sources.services.connection.controller.disconnect().detach(); });
        const BundleRuntimeService& policies = sources.services.policies.runtime;
        connect(notices, &StatusNotices::pauseAcknowledged, this, [sources, &policies] {
            // Where lifting the pause needs a newer core, asking the service again would not help,
            // so the update check is started instead.
            if (policies.remoteClearNeedsNewerCore())
                sources.updates.checkForUpdatesManually();
            else // the service may have let him go on since it was asked last
                sources.services.policies.fetcher.tickNow().detach();
        });
        // Takes any arguments and ignores them, so that one function can serve the queued call,
        // the status observer and the kill switch listener, whatever each of them passes.
        const auto showPause = [notices, &policies](const auto&...) {
            notices->setServicePause(pauseOf(policies));
        };
        // The page stands in no window yet, which the card is to cover.
        QMetaObject::invokeMethod(notices, [showPause] { showPause(); }, Qt::QueuedConnection);
        // Both sources are followed, because the card depends on the policy's contents as well as
        // on whether the switch is engaged.
        m_policyChange = policies.status().observe(showPause);
        m_pauseChange = policies.killSwitch().listen(showPause);
    }

private:
    // As members of the derived class, the subscriptions go before the HomeScreen base, whose
    // setUsage() and showNodes() their callbacks use.
    Subscription m_accountChange;
    Subscription m_latencyChange;
    Subscription m_policyChange;
    Subscription m_pauseChange;
};

} // namespace

void addHomePages(ShellPages& pages, PageSources sources) {
    pages[ShellTab::connect] = {
        .name = "Home",
        .title = &AppLocalizations::connect,
        .make = [sources](Navigation& navigation) { return new ClientHome(sources, navigation); },
        .offer = ShellPage::Offer::asTab,
        .key = "connect",
        .icon = Icon::home};
    // Offered as a button, not as a tab; the onOpenHistory action of the home page opens it too.
    pages[ShellSubPage::connectionHistory] = {
        .name = "ConnectionHistory",
        .title = &AppLocalizations::connectionHistoryTitle,
        .make =
            [sources](Navigation&) { return new ConnectionHistoryPage(sources.services.storage.settings); },
        .offer = ShellPage::Offer::asButton,
        .key = "connection_history",
        .icon = Icon::history};
}

} // namespace vossik

/*
 * Builds the settings tab and the network tools page from the client services. The settings page
 * extends a general one with rows that lead to sub pages, follows whether rule subscriptions are
 * offered, and asks the core for its abilities whenever it is shown. Changes to ports, settings or
 * tunnel mode go to the connection controller as tasks that the page does not wait for. The tools
 * page gets mostly callbacks, so it sees the connection and trust settings as they are at the time
 * of use.
 */
#include "shell/pages/subjects.h"

#include "foundation/product_settings.h"
#include "ui/settings/settings_page.h"
#include "ui/settings/tools_page.h"

namespace vossik {

// Starts from default features and fills them in step by step. An exception ends the reading but
// not the task: the caller gets whatever was set before it.
static Task<CoreFeatures> readCoreFeatures(ClientServices& services) {
    CoreFeatures features;
    try {
        // Has to finish before the core's capabilities and functions are read below. If it throws,
        // all of those reads are skipped and `features` keeps its defaults.
        co_await services.tunnel.coreService.ensureInitialized();
        const std::optional<Json> capabilities = services.core.capabilities.presentCapabilities();
        const OutboundChainCapabilities chain = outboundChainCapabilities(capabilities);
        features.chainsNodes = chain.supported;
        features.chainsSafely = supportsFailClosedChain(chain);
        const CoreFunctions& core = services.core.bindings.functions();
        // Tests only that the setter and the getter are both there and calls neither. A core with
        // just one of them counts as unable to refuse UDP.
        features.refusesUdp = core.vlk_set_udp_fail_loud && core.vlk_get_udp_fail_loud;
        // Points into `capabilities`, so it must not be used after that local is gone. Null when
        // the core reports no capabilities or lacks this entry.
        const Json* switching = capabilities ? member(*capabilities, "transactional_egress_switch") : nullptr;
        // Only schema version 1 is understood: an entry with version 2 leaves node switching off,
        // just as a missing entry does.
        features.switchesNodes = switching && intOf(member(*switching, "schema_version")) == 1;
    } catch (const std::exception&) {
        // A core that does not load is told when the user connects; until then it can do nothing.
    }
    co_return features;
}

namespace {

class ClientSettings : public SettingsPage {
public:
    // Hands the base page its services and callbacks, then adds two cards: one for rules, one for
    // tools and policies. The callbacks copy `sources`, which copies references only, so they
    // reach the same services. `navigation` is captured by reference and has to outlive the rows.
    explicit ClientSettings(PageSources sources, Navigation& navigation)
        : SettingsPage(
              {.settings = sources.services.storage.settings,
               .branding = sources.services.branding,
               .personalNodes = sources.services.nodes.userSubscriptions,
               .localProxy = {
                   .settings = sources.services.storage.settings,
                   .lanCredentials = sources.services.tunnel.coreService.lanProxyCreds(),
                   .connection = sources.work.connection,
                   .applyPorts =
                       [sources] {
                           // The task is detached, so the page returns at once while the restart
                           // goes on in the controller.
                           sources.services.connection.controller.restartToApplyProxyPorts().detach();
                       },
                   .applySettings =
                       [sources] {
                           sources.services.connection.controller.restartToApplySettings().detach();
                       }},
               .changeTunnelMode =
                   [sources](TunnelMode mode) {
                       sources.services.connection.controller.changeTunnelMode(mode).detach();
                   }})
        , m_services(sources.services)
        , m_rules(new SettingRow(Icon::rules, &AppLocalizations::routingRules))
        , m_ruleChange(sources.services.rules.subscriptions.observe(
              [this, sources] { showRules(sources.services.rules.subscriptions); })) {
        m_rules->setObjectName(QStringLiteral("settings_rule_subscription"));
        connect(m_rules, &SettingRow::clicked, this,
                [&navigation] { navigation.openSubPage(ShellSubPage::ruleSubscription); });
        auto* tools = new SettingRow(Icon::tools, &AppLocalizations::toolsTitle,
                                     &AppLocalizations::networkToolsSummary);
        tools->setObjectName(QStringLiteral("settings_tools"));
        connect(tools, &SettingRow::clicked, this,
                [&navigation] { navigation.openSubPage(ShellSubPage::tools); });
        // The card is headed like its single row, whose subtitle changes with `showRules`.
        auto* rules = new SectionCard(&AppLocalizations::routingRules);
        rules->addRow(m_rules);
        add(rules);
        auto* section = new SectionCard(&AppLocalizations::toolsTitle);
        section->addRow(tools);
        auto* policies =
            new SettingRow(Icon::shield, {u"订阅运行时详情", u"Bundle Runtime Details"},
                           {u"服务下发的策略及其状态", u"The service's policies and how they stand"});
        policies->setObjectName(QStringLiteral("settings_bundle_runtime"));
        connect(policies, &SettingRow::clicked, this,
                [&navigation] { navigation.openSubPage(ShellSubPage::bundleRuntimeDetails); });
        section->addRow(policies);
        add(section);
        // Sets the row by the present state, so it is right even if no change is ever reported.
        showRules(sources.services.rules.subscriptions);
    }

protected:
    // Each time: a core that would not load before may have done so since.
    void showEvent(QShowEvent* event) override {
        SettingsPage::showEvent(event);
        loadSettingsCapabilities();
    }

private:
    // Waits for the core before touching the page, so the page can be on screen before its
    // features are known. `setCoreFeatures` then replaces them all in one go.
    ScopedTask loadSettingsCapabilities() { setCoreFeatures(co_await readCoreFeatures(m_services)); }

    // Runs once from the constructor and again when the rule subscriptions report a change. The
    // row stays visible when rules are not offered; it is disabled and its subtitle says why.
    void showRules(RuleSubscriptions& rules) {
        const bool areOffered = rules.areOffered();
        // A disabled widget gets no clicks, so the rules page cannot be opened from here while
        // rules are not offered.
        m_rules->setEnabled(areOffered);
        m_rules->setSubtitle(areOffered ? UiText(&AppLocalizations::addCustomRulesHint)
                                        : UiText(u"当前机场暂不支持", u"Not supported by this airport"));
    }

    ClientServices& m_services;
    // Must stay declared before `m_ruleChange`: members are set up in this order, and the callback
    // registered there uses the row.
    SettingRow* m_rules;
    // Held as a member because its callback captures `this` and so must not outlast the page.
    Subscription m_ruleChange;
};

} // namespace

// Gives an empty list when the core was built without its debug triggers. Building the list
// crashes nothing; each entry acts only when its callback is called. The callbacks hold `core` by
// reference, so it must outlive them.
static std::vector<CrashTrigger> crashTriggers(RustFfiBindings& core) {
    if (!core.hasDebugCrashTriggers())
        return {};
    return {{QStringLiteral("panic"), [&core] { core.debugTriggerPanic(); }},
            {QStringLiteral("SIGSEGV"), [&core] { core.debugTriggerSegfault(); }},
            {QStringLiteral("SIGFPE (divzero)"), [&core] { core.debugTriggerDivzero(); }}};
}

static QWidget* makeToolsPage(PageSources sources) {
    ClientServices& services = sources.services;
    QList<QUrl> speedTestOrigins;
    // Cuts the comma-separated setting into URLs: `a,b` gives two. Empty parts are kept by
    // `split`, so the setting should have no doubled or trailing comma, which would add an empty
    // URL.
    for (const QStringView origin : product::speedTestOrigins.split(u','))
        speedTestOrigins += QUrl(origin.toString());
    return new ToolsPage(
        {.network = {.clock = services.clock,
                     .commands = services.storage.commands,
                     .http = services.road.directHttp,
                     .addressSource = QUrl(product::addressSource.toString()),
                     .readConnectivity =
                         [&services] { return networkKindsOf(services.plugins.connectivity); }},
         .speedTest = {.clock = services.clock,
                       .tls = [&services] { return services.road.trust.securityContext(); },
                       .origins = speedTestOrigins,
                       .proxyPort = [&services]() -> std::optional<quint16> {
                           // Read again on each call, so a speed test started after a reconnect
                           // gets the new port. An empty result means that the core is not running
                           // and there is no proxy to go through.
                           const ConnectionState& connection = services.tunnel.coreService.state();
                           // The cast keeps 16 bits, so `httpPort` has to lie between 0 and 65535.
                           return connection.isRunning ? std::optional(quint16(connection.httpPort))
                                                       : std::nullopt;
                       }},
         .access = services.reports.debugAccess,
         .log = services.storage.debugLog,
         .journal = services.storage.errorJournal,
         .crashTriggers = [&services] { return crashTriggers(services.core.bindings); }});
}

void addSettingsPages(ShellPages& pages, PageSources sources) {
    pages[ShellTab::settings] = {
        .name = "Settings",
        .title = &AppLocalizations::settings,
        .make = [sources](Navigation& navigation) { return new ClientSettings(sources, navigation); },
        .offer = ShellPage::Offer::asButton,
        .key = "settings",
        .icon = Icon::settings};
    // Has no `offer`, `key` or `icon`, unlike the tab above; the tools row of the settings page
    // opens it.
    pages[ShellSubPage::tools] = {.name = "Tools",
                                  .title = &AppLocalizations::toolsTitle,
                                  .make = [sources](Navigation&) { return makeToolsPage(sources); }};
}

} // namespace vossik

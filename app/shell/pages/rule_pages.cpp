/*
 * Registers the routing rules page and supplies the two actions it cannot do alone: choosing a
 * rule file and making the core take up changed rules. The page gets these as callbacks over the
 * shared client services, so route mode and core state are read when asked for, not when the page
 * is built.
 */
#include "ui/settings/rules/rule_pages.h"
#include "engine/plugins/file_selection.h"
#include "shell/pages/subjects.h"

namespace vossik {

static Task<QString> pickRuleFile(const Plugins& plugins) {
    return plugins.fileSelection.chooseFile(
        {.label = QStringLiteral("Routing rules"),
         .extensions = {QStringLiteral("txt"), QStringLiteral("list"), QStringLiteral("conf"),
                        QStringLiteral("yaml"), QStringLiteral("yml")}});
}

static Task<RoutingRulesApplyOutcome> reloadRules(RustCoreService& core) {
    // A stopped core is not asked at all; the caller learns that there is no connection.
    if (!core.state().isRunning)
        co_return RoutingRulesApplyOutcome::notConnected;
    // `co_await` binds tighter than `?:`, so the awaited answer picks the outcome: true gives
    // `applied`, false gives `deferredUntilReconnect`.
    co_return co_await core.requestRoutingUpdate() ? RoutingRulesApplyOutcome::applied
                                                   : RoutingRulesApplyOutcome::deferredUntilReconnect;
}

void addRulePages(ShellPages& pages, PageSources sources) {
    ClientServices& services = sources.services;
    pages[ShellSubPage::ruleSubscription] = {
        .name = "RuleSubscription",
        .title = &AppLocalizations::routingRules,
        .make = [&services](Navigation& navigation) {
            return new RulePages(
                {.rules = services.rules.subscriptions,
                 .settings = services.storage.settings,
                 .isGlobalMode =
                     [&services] { return services.connection.routeMode.current() == RouteMode::global; },
                 .chooseFile = [&services] { return pickRuleFile(services.plugins); },
                 .reload = [&services] { return reloadRules(services.tunnel.coreService); },
                 .clock = services.clock,
                 .log = services.log},
                navigation);
        }};
}

} // namespace vossik

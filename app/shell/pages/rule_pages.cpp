#include "ui/settings/rules/rule_pages.h"
#include "engine/plugins/file_selection.h"
#include "shell/pages/subjects.h"

namespace vossik {

static Task<QString> chooseRuleFile(const Plugins& plugins) {
    return plugins.fileSelection.chooseFile(
        {.label = QStringLiteral("Routing rules"),
         .extensions = {QStringLiteral("txt"), QStringLiteral("list"), QStringLiteral("conf"),
                        QStringLiteral("yaml"), QStringLiteral("yml")}});
}

static Task<RuleReload> reloadRules(RustCoreService& core) {
    if (!core.state().isRunning)
        co_return RuleReload::notConnected;
    co_return co_await core.requestRoutingUpdate() ? RuleReload::applied : RuleReload::deferred;
}

void addRulePages(ShellPages& pages, PageSources sources) {
    ClientServices& services = sources.services;
    pages[ShellSubPage::ruleSubscription] = {
        .name = "RuleSubscription",
        .title = &AppLocalizations::routingRules,
        .make = [&services](Navigation& navigation) {
            return new RulePages({.rules = services.rules.subscriptions,
                                  .settings = services.storage.settings,
                                  .chooseFile = [&services] { return chooseRuleFile(services.plugins); },
                                  .reload = [&services] { return reloadRules(services.tunnel.coreService); },
                                  .clock = services.clock,
                                  .log = services.log},
                                 navigation);
        }};
}

} // namespace vossik

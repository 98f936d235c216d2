#include "ui/settings/rules/rule_reload_notice.h"

#include "ui/common/feedback_toast.h"

namespace vossik {

static void tellDeferred(const QWidget* page) {
    showAppSnackBar(page, QStringLiteral("规则已保存到本机；当前平台需重新连接后生效"),
                    SnackBarKind::warning);
}

Task<> applyLocalRules(QPointer<const QWidget> page, std::function<Task<RoutingRulesApplyOutcome>()> reload) {
    const RoutingRulesApplyOutcome outcome = co_await reload();
    if (!page)
        co_return;
    switch (outcome) {
    case RoutingRulesApplyOutcome::applied:
        showAppSnackBar(page, QStringLiteral("本地分流规则已应用"), SnackBarKind::success);
        break;
    case RoutingRulesApplyOutcome::deferredUntilReconnect:
        tellDeferred(page);
        break;
    case RoutingRulesApplyOutcome::notConnected:
        showAppSnackBar(page, QStringLiteral("规则已保存到本机，将在下次连接时生效"), SnackBarKind::info);
        break;
    }
}

Task<> tellDeferredRuleReload(QPointer<const QWidget> page,
                              std::function<Task<RoutingRulesApplyOutcome>()> reload) {
    if (co_await reload() == RoutingRulesApplyOutcome::deferredUntilReconnect && page)
        tellDeferred(page);
}

} // namespace vossik

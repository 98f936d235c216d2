#include "ui/settings/rules/rule_reload_notice.h"

#include "ui/common/feedback_toast.h"

namespace vossik {

static void tellDeferred(const QWidget* page) {
    showAppSnackBar(page,
                    {u"规则已保存到本机；当前平台需重新连接后生效",
                     u"The rules are saved on this device. They take effect when you connect again."},
                    SnackBarKind::warning);
}

Task<> applyLocalRules(QPointer<const QWidget> page, std::function<Task<RoutingRulesApplyOutcome>()> reload) {
    const Task<RoutingRulesApplyOutcome> reloading = reload();
    if (page && !reloading.isFinished()) // it may have to fetch rules first
        showAppSnackBar(page, {u"正在重新载入本地分流规则", u"Reloading the routing rules"},
                        SnackBarKind::info);
    const RoutingRulesApplyOutcome outcome = co_await reloading;
    if (!page)
        co_return;
    switch (outcome) {
    case RoutingRulesApplyOutcome::applied:
        showAppSnackBar(page, {u"本地分流规则已应用", u"The rules are in force now"}, SnackBarKind::success);
        break;
    case RoutingRulesApplyOutcome::deferredUntilReconnect:
        tellDeferred(page);
        break;
    case RoutingRulesApplyOutcome::notConnected:
        showAppSnackBar(page,
                        {u"规则已保存到本机，将在下次连接时生效",
                         u"The rules are saved on this device and take effect with the next connection"},
                        SnackBarKind::info);
        break;
    }
}

Task<> tellDeferredRuleReload(QPointer<const QWidget> page,
                              std::function<Task<RoutingRulesApplyOutcome>()> reload) {
    if (co_await reload() == RoutingRulesApplyOutcome::deferredUntilReconnect && page)
        tellDeferred(page);
}

} // namespace vossik

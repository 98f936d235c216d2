#include "ui/settings/chain_proxy_loading.h"

#include "base/error.h"
#include "nodes/user_subscription_service.h"
#include "ui/common/error_display.h"

namespace vossik {

Task<QString> loadPersonalNodes(QPointer<const QWidget> page, UserSubscriptionService& subscriptions,
                                bool canChain) {
    if (!canChain)
        co_return UiText(u"当前客户端不支持安全的两跳 TCP 链式代理。",
                         u"The current app does not support safe two-hop TCP chaining.")
            .in(page);
    const auto lacksNodes = [&] {
        return !subscriptions.subscriptions().isEmpty() && subscriptions.nodes().isEmpty();
    };
    std::exception_ptr failure;
    try {
        co_await subscriptions.ensureInitialized();
        if (lacksNodes())
            co_await subscriptions.refreshAll();
        if (lacksNodes())
            throw StateError(QStringLiteral("chain proxy subscriptions produced no nodes"));
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    if (!page || !failure || !subscriptions.nodes().isEmpty())
        co_return {};
    co_return failureText(page, failure, u"chain-proxy-load",
                          {u"个人节点暂时拉取失败，可刷新或重新导入。",
                           u"Personal nodes could not be loaded. Refresh or import again."});
}

} // namespace vossik

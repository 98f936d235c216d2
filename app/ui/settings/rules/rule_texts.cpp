#include "ui/settings/rules/rule_texts.h"

#include "base/error_as.h"
#include "ui/common/error_display.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/notices.h"

namespace vossik {

namespace {

QString ruleSubscriptionErrorText(const RuleSubscriptionException& refusal) {
    static const std::map<std::int64_t, QString> texts = {
        {4201, QStringLiteral("URL 格式错误,请检查")},
        {4202, QStringLiteral("URL 指向不允许的地址")},
        {4203, QStringLiteral("无法连接到规则源,稍后再试")},
        {4204, QStringLiteral("规则源返回错误")},
        {4205, QStringLiteral("无法解析,请确认是规则集格式")},
        {4206, QStringLiteral("规则集太大(限 10 MB)")},
        {4207, QStringLiteral("规则太多,已截断到 200,000 条")},
        {4208, QStringLiteral("已达上限,请先停用或删除再添加")},
        {4209, QStringLiteral("此 URL 不允许添加")},
        {4210, QStringLiteral("预览已过期,请重新解析")},
        {4211, QStringLiteral("此默认规则组不存在")},
        {4212, QStringLiteral("包含当前客户端不支持的规则类型，未导入以避免改变分流语义")},
        {4213, QStringLiteral("操作过于频繁，请稍后重试")}};
    if (const auto text = texts.find(refusal.code()); text != texts.end())
        return text->second;
    return refusal.message().isEmpty() ? QStringLiteral("未知错误(%1)").arg(refusal.code())
                                       : refusal.message();
}

} // namespace

UiText actionLabel(RuleAction action) {
    switch (action) {
    case RuleAction::direct:
        return {u"直连", u"Direct"};
    case RuleAction::proxy:
        return {u"代理", u"Proxy"};
    case RuleAction::block:
        break;
    }
    return {u"拒绝", u"Block"};
}

QString actionName(RuleAction action) {
    return action == RuleAction::direct  ? QStringLiteral("直连")
           : action == RuleAction::proxy ? QStringLiteral("代理")
                                         : QStringLiteral("拒绝");
}

PaletteColor actionColor(RuleAction action) {
    switch (action) {
    case RuleAction::direct:
        return &AppPalette::success;
    case RuleAction::proxy:
        return &AppPalette::accent;
    case RuleAction::block:
        break;
    }
    return &AppPalette::danger;
}

Icon actionIcon(RuleAction action) {
    switch (action) {
    case RuleAction::direct:
        return Icon::forward;
    case RuleAction::proxy:
        return Icon::globe;
    case RuleAction::block:
        break;
    }
    return Icon::block;
}

ChoiceGroup* actionChoice(const UiText& name, RuleAction chosen) {
    auto* choice = new ChoiceGroup(ChoiceLook::segments, name);
    QList<Choice> choices;
    for (const RuleAction action : {RuleAction::direct, RuleAction::proxy, RuleAction::block})
        choices += {.title = actionLabel(action), .key = QStringLiteral("rule_action_") + wireText(action)};
    choice->setChoices(choices);
    choice->setCurrent(int(chosen));
    return choice;
}

UiText refusalText(const std::exception_ptr& failure, const UiText& otherwise) {
    const auto* refusal = errorAs<RuleSubscriptionException>(failure);
    return refusal ? ruleSubscriptionErrorText(*refusal) : otherwise;
}

UiText localFailureText(const std::exception_ptr& failure, const UiText& otherwise) {
    return errorAs<FormatError>(failure) || errorAs<StateError>(failure) ? errorText(failure) : otherwise;
}

void showRuleFailure(const QWidget* context, const std::exception_ptr& failure, QStringView scenario,
                     const UiText& message) {
    if (!errorAs<RequestScopeChanged>(failure) && !errorAs<SessionGenerationChanged>(failure))
        showFailure(context, failure, scenario, message);
}

void tellRefreshed(const QWidget* context, bool isUpdated) {
    showAppSnackBar(context, isUpdated ? QStringLiteral("已更新到最新版本") : QStringLiteral("已是最新"),
                    SnackBarKind::success);
}

QWidget* globalModeBanner(const QString& where) {
    auto* banner = new Banner(
        &AppPalette::warning, Icon::info,
        QStringLiteral("当前为全局模式，%1中的直连/代理规则不会生效（拒绝规则仍生效）").arg(where));
    banner->setObjectName(QStringLiteral("rule_global_mode_banner"));
    return banner;
}

} // namespace vossik

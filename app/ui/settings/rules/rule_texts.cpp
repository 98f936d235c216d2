/*
 * Turns rule data and failures into what the user reads: labels, counts, reasons and short
 * messages. The failure texts go by exception type: each looks for the one type it knows, and
 * hands back the caller's own text when the failure is something else. Showing a failure is a
 * separate step that takes a finished message, such as one of those. The rest are small lookups,
 * and helpers that make a widget for the rule pages.
 */
#include "ui/settings/rules/rule_texts.h"

#include "base/error_as.h"
#include "foundation/refusals.h"
#include "routing_rules/rule_refusal.h"
#include "ui/common/count_texts.h"
#include "ui/common/error_display.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/notices.h"

namespace vossik {

namespace {

// Known codes get a text of their own, whatever message the service sent along. For other codes
// the service's message is shown, and only if that is empty the bare number: code 4999 without a
// message gives "Unknown error (4999)".
UiText ruleSubscriptionErrorText(const RuleSubscriptionException& refusal) {
    static const std::map<std::int64_t, UiText> texts = {
        {4201, {u"URL 格式错误,请检查", u"The URL is malformed. Please check it."}},
        {4202, {u"URL 指向不允许的地址", u"The URL leads to an address that is not allowed"}},
        {4203, {u"无法连接到规则源,稍后再试", u"Couldn't reach the rule source. Please retry later."}},
        {4204, {u"规则源返回错误", u"The rule source returned an error"}},
        {4205, {u"无法解析,请确认是规则集格式", u"Couldn't parse it. Check that it is a rule set."}},
        {4206, {u"规则集太大(限 10 MB)", u"The rule set is too large (limit 10 MB)"}},
        {4207, {u"规则太多,已截断到 200,000 条", u"Too many rules, cut to 200,000 entries"}},
        {4208,
         {u"已达上限,请先停用或删除再添加", u"Limit reached. Disable or delete one before you add another."}},
        {4209, {u"此 URL 不允许添加", u"This URL may not be added"}},
        {4210, {u"预览已过期,请重新解析", u"The preview has expired. Please parse again."}},
        {4211, {u"此默认规则组不存在", u"This default rule group does not exist"}},
        {4212,
         {u"包含当前客户端不支持的规则类型，未导入以避免改变分流语义",
          u"It has rule types that this client does not support. Nothing was imported, so that no traffic "
          u"takes "
          u"another way than meant."}},
        {4213, {u"操作过于频繁，请稍后重试", u"Too many requests. Please retry later."}}};
    if (const auto text = texts.find(refusal.code()); text != texts.end())
        return text->second;
    return refusal.message().isEmpty()
               ? filled({u"未知错误(%1)", u"Unknown error (%1)"}, QString::number(refusal.code()))
               : refusal.message();
}

// Every cause needs an entry in this table, because the lookup below uses at(), which throws
// std::out_of_range for a missing one. Whoever adds a cause to the enumeration must add its text
// here as well.
UiText localOnlyText(const LocalOnlyReason& reason) {
    static const std::map<LocalOnlyCause, UiText> texts = {
        {LocalOnlyCause::emptyDomain, {u"域名为空", u"the domain is empty"}},
        {LocalOnlyCause::longDomain, {u"域名超过 253 字节", u"the domain exceeds 253 bytes"}},
        {LocalOnlyCause::characterInDomain, {u"域名不能包含 \"%1\"", u"the domain must not contain \"%1\""}},
        {LocalOnlyCause::emptyLabel,
         {u"域名有空的分段（连续的点）", u"the domain has an empty label: consecutive dots"}},
        {LocalOnlyCause::longLabel,
         {u"域名分段 \"%1\" 超过 63 字节", u"the domain label \"%1\" exceeds 63 bytes"}},
        {LocalOnlyCause::emptyKeyword, {u"关键词为空", u"the keyword is empty"}},
        {LocalOnlyCause::longKeyword, {u"关键词超过 128 字节", u"the keyword exceeds 128 bytes"}},
        {LocalOnlyCause::spaceInKeyword, {u"关键词不能包含 空格", u"the keyword must not contain a space"}},
        {LocalOnlyCause::characterInKeyword,
         {u"关键词不能包含 \"%1\"", u"the keyword must not contain \"%1\""}},
        {LocalOnlyCause::emptyExpression, {u"正则为空", u"the regular expression is empty"}},
        {LocalOnlyCause::longExpression,
         {u"正则超过 480 个字符", u"the regular expression exceeds 480 characters"}},
        {LocalOnlyCause::controlInExpression,
         {u"正则含控制字符", u"the regular expression contains control characters"}},
        {LocalOnlyCause::emptyGeoip, {u"geoip 标签为空", u"the geoip tag is empty"}},
        {LocalOnlyCause::longGeoip, {u"geoip 标签超过 64 字节", u"the geoip tag exceeds 64 bytes"}},
        {LocalOnlyCause::invalidGeoip,
         {u"geoip 标签只能是字母、数字、下划线和连字符（不支持 @ 属性）",
          u"the geoip tag may hold only letters, digits, underscores and hyphens, and no \"@\" attributes"}},
        {LocalOnlyCause::invalidGeosite,
         {u"geosite 标签无效或超过 480 字节", u"the geosite tag is invalid or exceeds 480 bytes"}},
        {LocalOnlyCause::commentSign,
         {u"不能包含 #（服务端会当成注释截断）",
          u"must not contain \"#\", where the service would cut it as a comment"}},
        {LocalOnlyCause::emptyEntry, {u"内容为空", u"the content is empty"}},
        {LocalOnlyCause::firstCharacter,
         {u"不能以 %1 开头（服务端会当成注释/节标题整行丢弃）",
          u"must not begin with \"%1\": the service would drop the line as a comment or a section title"}},
        {LocalOnlyCause::controlCharacter, {u"含控制字符", u"contains control characters"}},
        {LocalOnlyCause::longEntry, {u"整条超过 512 字节", u"the whole entry exceeds 512 bytes"}}};
    const UiText& text = texts.at(reason.cause);
    // Texts with a %1 rely on the reason naming what is to blame. A too long label "abc…" is put
    // between the quotes of its text; without a blamed part the text is returned as it stands,
    // placeholder included.
    return reason.blamed.isEmpty() ? text : filled(text, reason.blamed);
}

} // namespace

// Block is returned after the switch, so there is a result on every path and a value outside the
// enumeration also reads as Block. Without a default branch, compilers can warn here when an
// action is added. The colour and the icon below are chosen in the same way and have to be
// extended together with this.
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
    // The order of this list must follow the numbers of the enumeration from 0 on, since
    // setCurrent() below gets the action's number as the index of the choice. Another order would
    // mark the wrong action as chosen.
    for (const RuleAction action : {RuleAction::direct, RuleAction::proxy, RuleAction::block})
        choices += {.title = actionLabel(action), .key = QStringLiteral("rule_action_") + wireText(action)};
    choice->setChoices(choices);
    choice->setCurrent(int(chosen));
    return choice;
}

// An empty name would leave the row without a title, so a placeholder stands in for it.
UiText nameOf(const RuleSubscription& subscription) {
    return subscription.name.isEmpty() ? UiText(u"(未命名)", u"(unnamed)") : UiText(subscription.name);
}

UiText entryCountText(std::int64_t count) {
    // Only the English form depends on the number: 1 gives "1 entry", while 0 and 2 give "0
    // entries" and "2 entries".
    return filled({u"%1 条", count == 1 ? u"%1 entry" : u"%1 entries"}, formatCompactCount(count));
}

QList<UiText> localOnlyTexts(const QList<LocalOnlyRule>& rules) {
    QList<UiText> texts;
    // One text for each rule, in the given order. A rule "a..b" refused for its empty label reads
    // "a..b (the domain has an empty label: consecutive dots)".
    for (const LocalOnlyRule& rule : rules)
        texts += filled({u"%1（%2）", u"%1 (%2)"}, rule.rule, localOnlyText(rule.reason));
    return texts;
}

// The two texts differ in what is in force now: either the last usable rules go on working, or
// these rules do not count at all. Any trouble but olderVersion gets the second text.
UiText troubleText(LocalRuleTrouble trouble) {
    return trouble == LocalRuleTrouble::olderVersion
               ? UiText(u"规则更新失败，当前连接继续使用上次可用版本",
                        u"Updating the rules failed. The connection keeps using the last usable version.")
               : UiText(
                     u"规则内容校验、下载或解析失败，本次未生效",
                     u"Checking, downloading or parsing the rules failed. They are not in force this time.");
}

// Only a refusal by the subscription service is explained. A network error, for instance, is no
// such type and gives the caller's text.
UiText refusalText(const std::exception_ptr& failure, const UiText& otherwise) {
    const auto* refusal = errorAs<RuleSubscriptionException>(failure);
    return refusal ? ruleSubscriptionErrorText(*refusal) : otherwise;
}

// The counterpart for changes made on this device: the refusal's own message, followed by the
// rules concerned, each with its reason and parted by semicolons.
UiText localFailureText(const std::exception_ptr& failure, const UiText& otherwise) {
    if (const auto* refusal = errorAs<RuleRefusal>(failure))
        return UiText(refusal->message(), refusal->english) +
               joined(localOnlyTexts(refusal->rules), {u"；", u"; "});
    return otherwise;
}

void showRuleFailure(const QWidget* context, const std::exception_ptr& failure, QStringView scenario,
                     const UiText& message) {
    // A cancelled task is no failure to the user, so it ends here without a message. Callers can
    // therefore pass on whatever they caught.
    if (!isCancellation(failure))
        showFailure(context, failure, scenario, message);
}

void tellRefreshed(const QWidget* context, bool isUpdated, const RuleSubscriptionList& subscriptions) {
    const auto hasFailed = [](const RuleSubscription& subscription) { return bool(subscription.lastError); };
    // News outweighs trouble: if one source of three failed and another brought new rules, the
    // user still reads of the update. With no new rules, a single last error is enough for the
    // failure text. Local errors are not looked at here.
    if (!isUpdated && std::ranges::any_of(subscriptions, hasFailed))
        return showAppSnackBar(context, {u"刷新失败,请稍后重试", u"Refresh failed. Please retry."},
                               SnackBarKind::error);
    showAppSnackBar(context,
                    isUpdated ? UiText(u"已更新到最新版本", u"Updated to the latest version")
                              : UiText(u"已是最新", u"Already up to date"),
                    SnackBarKind::success);
}

// The banner is made without a parent, so the caller has to put it into a layout or give it one.
QWidget* globalModeBanner(const UiText& where) {
    auto* banner = new Banner(
        &AppPalette::warning, Icon::info,
        filled({u"当前为全局模式，%1中的直连/代理规则不会生效（拒绝规则仍生效）",
                u"Global mode is on: Direct and Proxy rules in %1 have no effect (Block rules still apply)"},
               where));
    banner->setObjectName(QStringLiteral("rule_global_mode_banner"));
    return banner;
}

} // namespace vossik

#include "ui/settings/rules/rule_sub_detail.h"

#include "ui/common/app_button.h"
#include "ui/common/count_texts.h"
#include "ui/common/dialogs.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/flow_layout.h"
#include "ui/common/notices.h"
#include "ui/common/section_card.h"
#include "ui/common/state_panel.h"
#include "ui/common/value_row.h"

#include <QDateTime>
#include <QVBoxLayout>

namespace vossik {

namespace {

QString timeText(std::int64_t seconds) {
    return seconds < 1 ? QStringLiteral("—")
                       : QDateTime::fromSecsSinceEpoch(seconds).toString(QStringLiteral("yyyy-MM-dd HH:mm"));
}

QString countText(std::int64_t count) {
    return formatCompactCount(count) + QStringLiteral(" 条");
}

QString defaultActionText(const RuleSubscription& subscription) {
    QString text = actionName(subscription.defaultAction) + QStringLiteral(" (") +
                   defaultActionWord(subscription.defaultAction) + u')';
    const ActionBreakdown& actions = subscription.actions;
    if (actions.unspecified > 0 && actions.withAction() > 0)
        text += QStringLiteral(" (仅覆盖 %1 条无动作 entry)").arg(formatCompactCount(actions.unspecified));
    return text;
}

QString entryCountText(const RuleSubscription& subscription) {
    const std::int64_t count = subscription.localEntryCount.value_or(subscription.entryCount);
    QString text = countText(count);
    if (count != subscription.entryCount)
        text += QStringLiteral(" (云端 %1)").arg(countText(subscription.entryCount));
    if (subscription.isTruncated)
        text += QStringLiteral(" (已截断到 200k 上限)");
    return text;
}

QString sourceText(const RuleSubscription& subscription) {
    if (subscription.isAirportDefault())
        return QStringLiteral("机场默认 · 不可删除");
    if (subscription.source != RuleSubscriptionSource::user_managed)
        return {};
    return QStringLiteral("用户托管") +
           (subscription.forkedAt ? QStringLiteral(" (%1 fork)").arg(timeText(*subscription.forkedAt))
                                  : QString());
}

// Where values stand below each other, without lines between them.
QVBoxLayout& addValues(SectionCard& section) {
    auto* values = new QWidget;
    auto* column = new QVBoxLayout(values);
    column->setContentsMargins({});
    section.add(values);
    return *column;
}

} // namespace

RuleSubDetail::RuleSubDetail(RuleScreenServices services, QString subscriptionId, QWidget* parent)
    : QWidget(parent)
    , m_services(std::move(services))
    , m_subscriptionId(std::move(subscriptionId))
    , m_change(m_services.rules.observe([this] { showSubscription(); })) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    showSubscription();
}

void RuleSubDetail::showSubscription() {
    const std::optional<RuleSubscription> subscription =
        m_services.rules.findRuleSubscription(m_subscriptionId);
    if (m_isBusy || (m_content && subscription == m_subscription))
        return;
    m_subscription = subscription;
    const bool hadKeyboard = m_content && m_content->isAncestorOf(window()->focusWidget());
    if (m_content) {
        m_content->hide();
        m_content->deleteLater(); // one of its buttons may be what has changed it
    }
    if (subscription) {
        auto* page = new PageColumn;
        auto* title =
            new TextLabel(appTextTheme::titleLarge,
                          subscription->name.isEmpty() ? QStringLiteral("订阅详情") : subscription->name);
        title->setObjectName(QStringLiteral("rule_detail_title"));
        title->setMaximumLines(2);
        page->add(title);
        addWarnings(*page, *subscription);
        page->add(makeFacts(*subscription));
        page->add(makeActions(*subscription));
        page->add(makeButtons(*subscription));
        m_content = page;
    } else {
        auto* gone = new StatePanel({.icon = Icon::rules,
                                     .iconColor = &AppPalette::textTertiary,
                                     .message = QStringLiteral("订阅不存在或已被删除"),
                                     .actionLabel = {u"返回", u"Back"}});
        connect(gone, &StatePanel::actionRequested, this, &RuleSubDetail::closeRequested);
        m_content = gone;
    }
    layout()->addWidget(m_content);
    if (hadKeyboard)
        setFocus(); // and on to its first button
    placeInTabOrder(this, m_content);
}

void RuleSubDetail::addWarnings(PageColumn& page, const RuleSubscription& subscription) const {
    if (m_services.settings.current().routeMode == RouteMode::global)
        page.add(globalModeBanner(QStringLiteral("此订阅")));
    if (subscription.localError)
        page.add(new Banner(&AppPalette::danger, Icon::error, *subscription.localError,
                            QStringLiteral("本地解析失败")));
    if (subscription.lastError)
        page.add(new Banner(&AppPalette::warning, Icon::warning, *subscription.lastError,
                            QStringLiteral("上次刷新失败")));
}

QWidget* RuleSubDetail::makeFacts(const RuleSubscription& subscription) const {
    auto* section = new SectionCard;
    const auto add = [&values = addValues(*section)](const char16_t* label, const QString& value) {
        auto* row = new ValueRow(QString::fromUtf16(label), value);
        values.addWidget(row);
        return row;
    };
    const auto addCopyable = [&add](const char16_t* label, const QString& value) {
        ValueRow* row = add(label, value);
        row->setMonospaced();
        row->setCopyable();
        return row;
    };
    if (!subscription.url.isEmpty())
        addCopyable(u"URL", subscription.url);
    else if (subscription.isAirportDefault())
        add(u"类型", QStringLiteral("机场默认规则组"));
    if (subscription.actions.unspecified > 0 || subscription.format == RuleSourceFormat::domain_list)
        add(u"默认动作", defaultActionText(subscription));
    add(u"优先级", subscription.priority < 1
                       ? QStringLiteral("(未排序)")
                       : QStringLiteral("第 %1 位 (靠上 = 冲突优先)").arg(subscription.priority));
    add(u"状态", subscription.isEnabled ? QStringLiteral("已启用") : QStringLiteral("已停用"));
    add(u"条目数", entryCountText(subscription));
    if (const std::int64_t lost = subscription.undeliverableEntries; lost > 0)
        add(u"实际生效",
            countText(std::clamp<std::int64_t>(subscription.entryCount - lost, 0, subscription.entryCount)) +
                QStringLiteral(" (%1未下发)").arg(countText(lost)));
    if (subscription.size > 0)
        add(u"blob 大小", formatPreviewBytes(subscription.size));
    if (!subscription.sha256.isEmpty() && subscription.sha256 != u"0000000000000000")
        addCopyable(u"SHA-256", subscription.sha256.left(32) + u'…')->setCopiedText(subscription.sha256);
    if (subscription.updatedAt > 0)
        add(u"最近更新", timeText(subscription.updatedAt));
    if (subscription.nextRefreshAt)
        add(u"下次刷新", timeText(*subscription.nextRefreshAt));
    if (const QString source = sourceText(subscription); !source.isEmpty())
        add(u"来源", source);
    return section;
}

// How many entries there are of each action, and the way to them where the user can change them.
QWidget* RuleSubDetail::makeActions(const RuleSubscription& subscription) {
    const ActionBreakdown& actions = subscription.actions;
    auto* section = new SectionCard;
    if (subscription.localEntryCount && *subscription.localEntryCount != subscription.entryCount) {
        QString note = QStringLiteral("以下按云端副本统计（%1）").arg(countText(actions.total()));
        if (const std::int64_t local = *subscription.localEntryCount - actions.total(); local > 0)
            note += QStringLiteral("；另有 %1仅本机生效，不在其中").arg(countText(local));
        auto* label = new TextLabel(appTextTheme::bodySmall, note);
        label->setMaximumLines(0);
        label->setObjectName(QStringLiteral("rule_detail_bucket_scope_note"));
        section->add(label);
    }
    QVBoxLayout* values = nullptr;
    const auto addValue = [section, &values](const UiText& label, std::int64_t count) {
        if (!values)
            values = &addValues(*section);
        values->addWidget(new ValueRow(label, formatCompactCount(count)));
    };
    for (const auto& [action, count] : {std::pair(RuleAction::direct, actions.direct),
                                        {RuleAction::proxy, actions.proxy},
                                        {RuleAction::block, actions.block}}) {
        if (!subscription.isEditable()) {
            addValue(actionLabel(action), count);
            continue;
        }
        auto* row = new SettingRow(actionIcon(action), actionLabel(action));
        row->setObjectName(QStringLiteral("rule_detail_") + wireText(action));
        row->setValue(formatCompactCount(count));
        connect(row, &SettingRow::clicked, this,
                [this, subscription, action = action] { Q_EMIT editRequested(subscription, action); });
        section->addRow(row);
    }
    if (actions.unspecified > 0)
        addValue({u"未指定", u"Unspecified"}, actions.unspecified);
    return section;
}

QWidget* RuleSubDetail::makeButtons(const RuleSubscription& subscription) {
    auto* buttons = new QWidget;
    auto* row = new FlowLayout(12, buttons);
    const auto add = [row](ButtonKind kind, const QString& text, Icon icon, const char* key) {
        auto* button = new AppButton(kind, text);
        button->setIcon(icon, 18);
        button->setObjectName(QString::fromLatin1(key));
        row->addWidget(button);
        return button;
    };
    if (subscription.isEditable()) {
        auto* edit = add(ButtonKind::filled, QStringLiteral("编辑规则"), Icon::edit, "rule_detail_edit");
        connect(edit, &QPushButton::clicked, this,
                [this, subscription] { Q_EMIT editRequested(subscription, std::nullopt); });
    } else if (subscription.isConvertible()) {
        auto* convert =
            add(ButtonKind::filled,
                subscription.isAirportDefault() ? QStringLiteral("复制并修改") : QStringLiteral("转为可编辑"),
                Icon::copy, "rule_detail_convert");
        connect(convert, &QPushButton::clicked, this, [this, convert] { convertToEditable(convert); });
    }
    if (subscription.isAirportDefault())
        return buttons;
    auto* refresh =
        add(ButtonKind::outlined, QStringLiteral("立即刷新"), Icon::refresh, "rule_detail_refresh");
    refresh->setEnabled(subscription.source == RuleSubscriptionSource::upstream);
    connect(refresh, &QPushButton::clicked, this, [this, refresh] { refreshSource(refresh); });
    auto* remove = add(ButtonKind::outlined, QStringLiteral("删除"), Icon::remove, "rule_detail_delete");
    remove->setIconColor(&AppPalette::danger);
    remove->setEnabled(subscription.isDeletable());
    connect(remove, &QPushButton::clicked, this, &RuleSubDetail::remove);
    return buttons;
}

ScopedTask RuleSubDetail::refreshSource(AppButton* button) {
    const AtWork refreshing(button, QStringLiteral("刷新中…"), button->text());
    m_isBusy = true;
    try {
        const QSet<QString> updated = co_await m_services.rules.refreshSelected({m_subscriptionId});
        tellRefreshed(this, updated.contains(m_subscriptionId));
    } catch (const std::exception&) {
        const std::exception_ptr failure = std::current_exception();
        m_services.log(QStringLiteral("[RuleSubDetail] refresh failed: ") + errorText(failure));
        showRuleFailure(this, failure, u"rule-subscription-refresh",
                        {u"刷新失败,请稍后重试", u"Refresh failed. Please retry."});
    }
    m_isBusy = false;
    showSubscription();
}

ScopedTask RuleSubDetail::convertToEditable(AppButton* button) {
    const RuleSubscription original = *m_subscription;
    const QString message =
        QStringLiteral("修改将使本订阅脱离上游链接,从此由您自行维护,并在您的账户之间云端同步。\n\n\"%1\" "
                       "的更新将不再自动应用。\n\n若想恢复上游版本,可删除当前订阅后重新添加同一 URL。")
            .arg(original.url);
    m_isBusy = true; // the button stays
    if (!original.isAirportDefault() &&
        !co_await showConfirmDialog(this, {.icon = Icon::copy,
                                           .title = QStringLiteral("转为可编辑订阅?"),
                                           .message = message,
                                           .confirmLabel = QStringLiteral("继续"),
                                           .cancelLabel = QStringLiteral("取消")})) {
        m_isBusy = false;
        showSubscription();
        co_return;
    }
    const AtWork converting(
        button, original.isAirportDefault() ? QStringLiteral("复制中...") : QStringLiteral("转为可编辑中..."),
        button->text());
    try {
        const RuleSubscription copy = co_await m_services.rules.fork(original.id);
        if (const std::int64_t missing = original.entryCount - copy.entryCount; missing > 0)
            showAppSnackBar(
                this,
                QStringLiteral("已转为可编辑，但少 %1 条；请检查中间件是否保留 IP-CIDR/GeoIP 规则")
                    .arg(missing),
                SnackBarKind::warning);
        else
            showAppSnackBar(this, QStringLiteral("已转为可编辑"), SnackBarKind::success);
        if (copy.id != m_subscriptionId) {
            Q_EMIT replaced(copy.id);
            co_return;
        }
    } catch (const std::exception&) {
        const std::exception_ptr failure = std::current_exception();
        m_services.log(QStringLiteral("[RuleSubDetail] fork/convert failed: ") + errorText(failure));
        showRuleFailure(this, failure, u"rule-subscription-convert",
                        {u"转换失败,请稍后重试", u"Conversion failed. Please retry."});
    }
    m_isBusy = false;
    showSubscription();
}

ScopedTask RuleSubDetail::remove() {
    const QString message =
        QStringLiteral("将删除 \"%1\"。\n\n此订阅在该机场下的所有设备上都会消失,无法恢复。")
            .arg(m_subscription->name);
    if (!co_await showConfirmDialog(this, {.icon = Icon::remove,
                                           .title = QStringLiteral("删除订阅?"),
                                           .message = message,
                                           .confirmLabel = QStringLiteral("删除"),
                                           .cancelLabel = QStringLiteral("取消"),
                                           .isDestructive = true}))
        co_return;
    const std::optional<RuleSubscription> present = m_services.rules.findRuleSubscription(m_subscriptionId);
    if (!present || !present->isDeletable())
        co_return;
    m_isBusy = true; // it stays in sight until it is gone for good
    m_content->setEnabled(false);
    try {
        co_await m_services.rules.remove(m_subscriptionId);
        showAppSnackBar(this, QStringLiteral("已删除"), SnackBarKind::success);
        Q_EMIT closeRequested();
        co_return;
    } catch (const std::exception&) {
        const std::exception_ptr failure = std::current_exception();
        m_services.log(QStringLiteral("[RuleSubDetail] delete failed: ") + errorText(failure));
        showRuleFailure(this, failure, u"rule-subscription-delete",
                        {u"删除失败,请稍后重试", u"Delete failed. Please retry."});
    }
    m_content->setEnabled(true);
    m_isBusy = false;
    showSubscription();
}

} // namespace vossik

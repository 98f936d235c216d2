/*
 * Builds the page for a single subscription and rebuilds it whenever the rules service reports a
 * change. showSubscription looks the subscription up by m_subscriptionId, compares it with the
 * copy in m_subscription and, if they differ, replaces the whole of m_content: title, warnings,
 * facts, counts by action, buttons. The buttons start coroutines that refresh, convert or delete
 * through the service. While such a call runs, m_isBusy holds back the rebuild, since that would
 * delete the very button the coroutine still uses; a path that stays on this page has to clear the
 * flag first and then call showSubscription to catch up.
 */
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
#include "ui/settings/rules/rule_reload_notice.h"

#include <QDateTime>
#include <QVBoxLayout>

namespace vossik {

namespace {

// Takes seconds since the epoch and gives local time; zero and negative values count as "no time"
// and give a dash.
QString timeText(std::int64_t seconds) {
    return seconds < 1 ? QStringLiteral("—")
                       : QDateTime::fromSecsSinceEpoch(seconds).toString(QStringLiteral("yyyy-MM-dd HH:mm"));
}

// The remark in brackets appears only for a mixed subscription: with 30 unspecified entries and 70
// that have an action it names the 30. If either number is 0, the default covers everything or
// nothing, and the plain action is enough.
UiText defaultActionText(const RuleSubscription& subscription) {
    const UiText text = actionLabel(subscription.defaultAction) +
                        QStringLiteral(" (%1)").arg(defaultActionWord(subscription.defaultAction));
    const ActionBreakdown& actions = subscription.actions;
    if (actions.unspecified < 1 || actions.withAction() < 1)
        return text;
    return text + filled({u" (仅覆盖 %1 条无动作 entry)", u" (only for the %1 entries without an action)"},
                         formatCompactCount(actions.unspecified));
}

// The count of this device goes first, and the cloud's is added only where it differs: 120 local
// and 100 in the cloud gives 120 with the 100 in brackets. Without a local count both are
// entryCount, so there are no brackets.
UiText entriesText(const RuleSubscription& subscription) {
    const std::int64_t count = subscription.localEntryCount.value_or(subscription.entryCount);
    UiText text = entryCountText(count);
    if (count != subscription.entryCount)
        text = text + filled({u" (云端 %1)", u" (cloud: %1)"}, entryCountText(subscription.entryCount));
    if (subscription.isTruncated)
        text = text + UiText(u" (已截断到 200k 上限)", u" (cut to the limit of 200k)");
    return text;
}

// An empty result is meaningful: makeFacts then leaves out the source row. The airport default is
// tested first, so its text wins whatever the source field holds.
UiText sourceText(const RuleSubscription& subscription) {
    if (subscription.isAirportDefault())
        return {u"机场默认 · 不可删除", u"Airport default · cannot be deleted"};
    if (subscription.source != RuleSubscriptionSource::user_managed)
        return {};
    const UiText text(u"用户托管", u"Managed by you");
    return subscription.forkedAt ? text + QStringLiteral(" (%1 fork)").arg(timeText(*subscription.forkedAt))
                                 : text;
}

// Used for the button in makeButtons and again for AtWork in convertToEditable, so that both name
// the button alike.
UiText convertLabel(const RuleSubscription& subscription) {
    return subscription.isAirportDefault() ? UiText(u"复制并修改", u"Copy and edit")
                                           : UiText(u"转为可编辑", u"Make editable");
}

// Shared by makeButtons and refreshSource, for the same reason as convertLabel.
const UiText refreshLabel(u"立即刷新", u"Refresh now");

// Where values stand below each other, without lines between them.
QVBoxLayout& addValues(SectionCard& section) {
    auto* values = new QWidget;
    auto* column = new QVBoxLayout(values);
    column->setContentsMargins({});
    section.add(values);
    return *column;
}

} // namespace

// Observing needs m_services, which is declared before m_change and so is ready by then. The
// explicit call at the end draws the first content; it needs the layout made just above it.
RuleSubDetail::RuleSubDetail(RuleScreenServices services, QString subscriptionId, QWidget* parent)
    : QWidget(parent)
    , m_services(std::move(services))
    , m_subscriptionId(std::move(subscriptionId))
    , m_change(m_services.rules.observe([this] { showSubscription(); })) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    showSubscription();
}

// Called at the start, on every notice from the rules service, and by the coroutines once they are
// done. It may be called at any time, as it returns early when there is nothing to redraw.
void RuleSubDetail::showSubscription() {
    const std::optional<RuleSubscription> subscription =
        m_services.rules.findRuleSubscription(m_subscriptionId);
    // The test of m_content matters on the first call: for an unknown identifier both optionals
    // are empty and so equal, and without that test the "does not exist" panel would never be
    // built.
    if (m_isBusy || (m_content && subscription == m_subscription))
        return;
    m_subscription = subscription;
    // Has to be asked before hide(), because Qt moves the focus away from a widget that gets
    // hidden.
    const bool hadKeyboard = m_content && m_content->isAncestorOf(window()->focusWidget());
    if (m_content) {
        // The old content remains in the layout until the event loop deletes it, but a hidden
        // widget takes up no room there, so old and new don't show together.
        m_content->hide();
        m_content->deleteLater(); // one of its buttons may be what has changed it
    }
    if (subscription) {
        m_subscriptionId = subscription->id; // an import gets another one from the service
        auto* page = new PageColumn;
        auto* title =
            new TextLabel(appTextTheme::titleLarge, subscription->name.isEmpty()
                                                        ? UiText(u"订阅详情", u"Subscription details")
                                                        : UiText(subscription->name));
        title->setObjectName(QStringLiteral("rule_detail_title"));
        title->setMaximumLines(2);
        page->add(title);
        addWarnings(*page, *subscription);
        page->add(makeFacts(*subscription));
        page->add(makeActions(*subscription));
        page->add(makeButtons(*subscription));
        m_content = page;
    } else {
        auto* gone = new StatePanel(
            {.icon = Icon::rules,
             .iconColor = &AppPalette::textTertiary,
             .message = {u"订阅不存在或已被删除", u"This subscription does not exist or was deleted"},
             .actionLabel = {u"返回", u"Back"}});
        connect(gone, &StatePanel::actionRequested, this, &RuleSubDetail::closeRequested);
        m_content = gone;
    }
    layout()->addWidget(m_content);
    if (hadKeyboard)
        setFocus(); // and on to its first button
    // Qt appends newly added widgets to the end of the window's Tab chain. Without this step the
    // rebuilt content would come after everything else in the window.
    placeInTabOrder(this, m_content);
}

// The three conditions are independent, so several banners can stand below each other, in this
// order. localError has to be turned into words by troubleText, while lastError is already the
// text to show.
void RuleSubDetail::addWarnings(PageColumn& page, const RuleSubscription& subscription) const {
    if (m_services.isGlobalMode())
        page.add(globalModeBanner({u"此订阅", u"this subscription"}));
    if (subscription.localError)
        page.add(new Banner(&AppPalette::danger, Icon::error, troubleText(*subscription.localError),
                            {u"本地解析失败", u"Local parsing failed"}));
    if (subscription.lastError)
        page.add(new Banner(&AppPalette::warning, Icon::warning, *subscription.lastError,
                            {u"上次刷新失败", u"The last refresh failed"}));
}

QWidget* RuleSubDetail::makeFacts(const RuleSubscription& subscription) const {
    auto* section = new SectionCard;
    // The initialiser of the capture runs once, when the lambda is made. It puts one container
    // into the section, and every later call appends its row to that same container.
    const auto add = [&values = addValues(*section)](const UiText& label, const UiText& value) {
        auto* row = new ValueRow(label, value);
        values.addWidget(row);
        return row;
    };
    // Returns the row so that a caller can go on setting it up, as the SHA-256 row does with its
    // copied text.
    const auto addCopyable = [&add](const QString& label, const QString& value) {
        ValueRow* row = add(label, value);
        row->setMonospaced();
        row->setCopyable();
        return row;
    };
    // A URL goes before the type. A subscription that has no URL and is not an airport default
    // gets neither row.
    if (!subscription.url.isEmpty())
        addCopyable(QStringLiteral("URL"), subscription.url);
    else if (subscription.isAirportDefault())
        add({u"类型", u"Type"}, {u"机场默认规则组", u"Airport default group"});
    // A domain_list gets this row even when its count of unspecified entries is 0; other formats
    // need at least one entry without an action.
    if (subscription.actions.unspecified > 0 || subscription.format == RuleSourceFormat::domain_list)
        add({u"默认动作", u"Default action"}, defaultActionText(subscription));
    // Positions start at 1 and the smaller number wins a conflict. Anything below 1 is shown as
    // unsorted, not as a position.
    add({u"优先级", u"Priority"},
        subscription.priority < 1 ? UiText(u"(未排序)", u"(unsorted)")
                                  : filled({u"第 %1 位 (靠上 = 冲突优先)", u"No. %1 (the upper one wins)"},
                                           QString::number(subscription.priority)));
    add({u"状态", u"Status"},
        subscription.isEnabled ? UiText(u"已启用", u"Enabled") : UiText(u"已停用", u"Disabled"));
    add({u"条目数", u"Entries"}, entriesText(subscription));
    // The clamp keeps the result between 0 and entryCount, as the two numbers are separate fields:
    // 100 entries with 30 lost gives 70, while 120 lost would give -20 and is shown as 0.
    if (const std::int64_t lost = subscription.undeliverableEntries; lost > 0)
        add({u"实际生效", u"In force"},
            entryCountText(
                std::clamp<std::int64_t>(subscription.entryCount - lost, 0, subscription.entryCount)) +
                filled({u" (%1未下发)", u" (%1 not delivered)"}, entryCountText(lost)));
    if (subscription.size > 0)
        add({u"blob 大小", u"Blob size"}, formatPreviewBytes(subscription.size));
    // The row shows the first 32 characters and an ellipsis, half of a SHA-256 written in
    // hexadecimal. setCopiedText gets the full value, so what is copied is not the shortened text.
    if (!subscription.sha256.isEmpty() && subscription.sha256 != u"0000000000000000")
        addCopyable(QStringLiteral("SHA-256"), subscription.sha256.left(32) + u'…')
            ->setCopiedText(subscription.sha256);
    if (subscription.updatedAt > 0)
        add({u"最近更新", u"Last updated"}, timeText(subscription.updatedAt));
    // Here the optional decides whether there is a row at all; a value that is present but below 1
    // still gives a row, with the dash of timeText.
    if (subscription.nextRefreshAt)
        add({u"下次刷新", u"Next refresh"}, timeText(*subscription.nextRefreshAt));
    if (const UiText source = sourceText(subscription); !source.isEmpty())
        add({u"来源", u"Source"}, source);
    return section;
}

// How many entries there are of each action, and the way to them where the user can change them.
QWidget* RuleSubDetail::makeActions(const RuleSubscription& subscription) {
    // The numbers in the rows below all come from this breakdown and never from localEntryCount,
    // which is why a difference between the two has to be explained in a note.
    const ActionBreakdown& actions = subscription.actions;
    auto* section = new SectionCard;
    // The note is needed only when the device and the cloud disagree. With no local count there is
    // nothing to compare.
    if (subscription.localEntryCount && *subscription.localEntryCount != subscription.entryCount) {
        UiText note = filled({u"以下按云端副本统计（%1）", u"Counted in the cloud copy below (%1)"},
                             entryCountText(actions.total()));
        // The rest is measured against the sum of the breakdown, as that is what the rows show:
        // 120 local entries and a total of 100 leave 20 to mention. When the device has fewer, the
        // result is negative and the second half of the note is left out.
        if (const std::int64_t local = *subscription.localEntryCount - actions.total(); local > 0)
            note = note + filled({u"；另有 %1仅本机生效，不在其中",
                                  u"; another %1 work on this device alone and are not among them"},
                                 entryCountText(local));
        auto* label = new TextLabel(appTextTheme::bodySmall, note);
        label->setMaximumLines(0);
        label->setObjectName(QStringLiteral("rule_detail_bucket_scope_note"));
        section->add(label);
    }
    // Made on the first addValue, so an editable subscription without unspecified entries has no
    // empty container. It also fixes the place: for an editable one the container is added after
    // the clickable rows.
    QVBoxLayout* values = nullptr;
    const auto addValue = [section, &values](const UiText& label, std::int64_t count) {
        if (!values)
            values = &addValues(*section);
        values->addWidget(new ValueRow(label, formatCompactCount(count)));
    };
    for (const auto& [action, count] : {std::pair(RuleAction::direct, actions.direct),
                                        {RuleAction::proxy, actions.proxy},
                                        {RuleAction::block, actions.block}}) {
        // What can't be edited gets plain values; the clickable rows below are for editable
        // subscriptions, where a press leads to the entries of that action.
        if (!subscription.isEditable()) {
            addValue(actionLabel(action), count);
            continue;
        }
        auto* row = new SettingRow(actionIcon(action), actionLabel(action));
        row->setObjectName(QStringLiteral("rule_detail_") + wireText(action));
        row->setValue(formatCompactCount(count));
        // The lambda keeps its own copies, because the parameter refers to a local of
        // showSubscription that is gone long before the user clicks.
        connect(row, &SettingRow::clicked, this,
                [this, subscription, action = action] { Q_EMIT editRequested(subscription, action); });
        section->addRow(row);
    }
    // A plain value even in an editable subscription, as there is no action that editRequested
    // could be sent with.
    if (actions.unspecified > 0)
        addValue({u"未指定", u"Unspecified"}, actions.unspecified);
    return section;
}

// Edit and convert exclude each other, with edit tested first; a subscription that is neither
// editable nor convertible gets no main button. The keys become object names.
QWidget* RuleSubDetail::makeButtons(const RuleSubscription& subscription) {
    auto* buttons = new QWidget;
    auto* row = new FlowLayout(12, buttons);
    const auto add = [row](ButtonKind kind, const UiText& text, Icon icon, const char* key) {
        auto* button = new AppButton(kind, text);
        button->setIcon(icon, 18);
        button->setObjectName(QString::fromLatin1(key));
        row->addWidget(button);
        return button;
    };
    if (subscription.isEditable()) {
        auto* edit = add(ButtonKind::filled, {u"编辑规则", u"Edit rules"}, Icon::edit, "rule_detail_edit");
        // nullopt stands for editing without a particular action, in contrast to the rows of
        // makeActions.
        connect(edit, &QPushButton::clicked, this,
                [this, subscription] { Q_EMIT editRequested(subscription, std::nullopt); });
    } else if (subscription.isConvertible()) {
        auto* convert =
            add(ButtonKind::filled, convertLabel(subscription), Icon::copy, "rule_detail_convert");
        // The coroutine gets the button itself to show progress on it. The pointer stays good
        // across its awaits because m_isBusy keeps showSubscription from replacing the content.
        connect(convert, &QPushButton::clicked, this, [this, convert] { convertToEditable(convert); });
    }
    // An airport default ends here: it gets neither a refresh nor a delete button, whereas other
    // subscriptions get both, disabled where they don't apply.
    if (subscription.isAirportDefault())
        return buttons;
    auto* refresh = add(ButtonKind::outlined, refreshLabel, Icon::refresh, "rule_detail_refresh");
    refresh->setEnabled(subscription.source == RuleSubscriptionSource::upstream);
    connect(refresh, &QPushButton::clicked, this, [this, refresh] { refreshSource(refresh); });
    auto* remove = add(ButtonKind::outlined, {u"删除", u"Delete"}, Icon::remove, "rule_detail_delete");
    remove->setIconColor(&AppPalette::danger);
    remove->setEnabled(subscription.isDeletable());
    connect(remove, &QPushButton::clicked, this, &RuleSubDetail::remove);
    return buttons;
}

// Refreshes this one subscription and reports the result. Success and failure both run on to the
// last two lines, so the page always comes back to life.
ScopedTask RuleSubDetail::refreshSource(AppButton* button) {
    const AtWork refreshing(button, {u"刷新中…", u"Refreshing…"}, refreshLabel);
    // The service may report changes during the await, and each report calls showSubscription. The
    // flag makes those calls return at once, which keeps the button and m_subscriptionId as they
    // are.
    m_isBusy = true;
    try {
        const QSet<QString> updated = co_await m_services.rules.refreshSelected({m_subscriptionId});
        // Looked up again, since the copy from before the await is out of date. If the
        // subscription has vanished meanwhile, an empty one is passed instead.
        const auto present = m_services.rules.findRuleSubscription(m_subscriptionId);
        tellRefreshed(this, updated.contains(m_subscriptionId), {present.value_or(RuleSubscription())});
    } catch (const std::exception&) {
        const std::exception_ptr failure = std::current_exception();
        m_services.log(QStringLiteral("[RuleSubDetail] refresh failed: ") + errorText(failure));
        showRuleFailure(this, failure, u"rule-subscription-refresh",
                        {u"刷新失败,请稍后重试", u"Refresh failed. Please retry."});
    }
    // The flag has to fall first, or showSubscription would return without drawing. The rebuild
    // may discard the button while the AtWork object still refers to it; that works because
    // deleteLater waits for the event loop, which is after this coroutine has ended.
    m_isBusy = false;
    showSubscription();
}

// Turns the subscription into an editable one through fork(). The service may answer with the same
// identifier or with a new one, and the page goes on differently in each case.
ScopedTask RuleSubDetail::convertToEditable(AppButton* button) {
    // A copy, because the texts, the label and the comparison of counts below must describe the
    // state from before the conversion, across two awaits.
    const RuleSubscription original = *m_subscription;
    const UiText message = filled(
        {u"修改将使本订阅脱离上游链接,从此由您自行维护,并在您的账户之间云端同步。\n\n\"%1\" "
         u"的更新将不再自动应用。\n\n若想恢复上游版本,可删除当前订阅后重新添加同一 URL。",
         u"Editing separates this subscription from its source: from then on you maintain it yourself, "
         u"and "
         u"it is synced within your account.\n\nUpdates of \"%1\" will no longer be applied.\n\nTo get "
         u"the "
         u"source's version back, delete this subscription and add the same URL again."},
        original.url);
    m_isBusy = true; // the button stays
    // The left side is tested first, so an airport default never opens the dialog: copying it
    // leaves the original in place, and the warning about losing updates doesn't apply.
    if (!original.isAirportDefault() &&
        !co_await showConfirmDialog(this, {.icon = Icon::copy,
                                           .title = {u"转为可编辑订阅?", u"Make this subscription editable?"},
                                           .message = message,
                                           .confirmLabel = {u"继续", u"Continue"},
                                           .cancelLabel = &AppLocalizations::cancel})) {
        // After a refusal the page catches up with changes that were held back while the dialog
        // was open.
        m_isBusy = false;
        showSubscription();
        co_return;
    }
    // Starts only after the confirmation, so the button doesn't claim to be working while the
    // question is still open.
    const AtWork converting(button,
                            original.isAirportDefault()
                                ? UiText(u"复制中...", u"Copying...")
                                : UiText(u"转为可编辑中...", u"Making it editable..."),
                            convertLabel(original));
    try {
        const RuleSubscription copy = co_await m_services.rules.fork(original.id);
        // Compares the counts before and after: 100 entries that come back as 97 give a warning
        // about 3 missing. An equal or larger count is a plain success.
        if (const std::int64_t missing = original.entryCount - copy.entryCount; missing > 0)
            showAppSnackBar(
                this,
                filled({u"已转为可编辑，但少 %1 条；请检查中间件是否保留 IP-CIDR/GeoIP 规则",
                        u"It is editable now, but %1 entries are missing. Check whether the middleware keeps "
                        u"IP-CIDR/GeoIP rules."},
                       QString::number(missing)),
                SnackBarKind::warning);
        else
            showAppSnackBar(this, {u"已转为可编辑", u"It is editable now"}, SnackBarKind::success);
        // With another identifier this page no longer fits, so the receiver of replaced() takes
        // over. With the same one the code runs on and redraws the page, now with the edit button
        // if the subscription has become editable.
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

// Asks, checks again, then deletes. Unlike convertToEditable it sets m_isBusy only after the
// dialog, so the page still follows changes while the question is open.
ScopedTask RuleSubDetail::remove() {
    const UiText message = filled({u"将删除 \"%1\"。\n\n此订阅在该机场下的所有设备上都会消失,无法恢复。",
                                   u"\"%1\" will be deleted.\n\nThis subscription disappears from all your "
                                   u"devices at this airport and "
                                   u"cannot be restored."},
                                  m_subscription->name);
    if (!co_await showConfirmDialog(this, {.icon = Icon::remove,
                                           .title = {u"删除订阅?", u"Delete this subscription?"},
                                           .message = message,
                                           .confirmLabel = {u"删除", u"Delete"},
                                           .cancelLabel = &AppLocalizations::cancel,
                                           .isDestructive = true}))
        co_return;
    // The subscription may have gone or become undeletable while the dialog was open, so the state
    // from before the question can't be relied on.
    const std::optional<RuleSubscription> present = m_services.rules.findRuleSubscription(m_subscriptionId);
    if (!present || !present->isDeletable())
        co_return;
    m_isBusy = true; // it stays in sight until it is gone for good
    setFocus();      // what is disabled loses it
    m_content->setEnabled(false);
    try {
        // On success m_isBusy stays set up to closeRequested. Otherwise the notice about the
        // removal would swap the content for the "does not exist" panel just before the page
        // closes.
        co_await m_services.rules.remove(m_subscriptionId);
        showAppSnackBar(this, {u"已删除", u"Deleted"}, SnackBarKind::success);
        // Given the window as its parent and detached, as it has to outlast this page.
        tellDeferredRuleReload(window(), m_services.reload).detach(); // the page goes
        Q_EMIT closeRequested();
        co_return;
    } catch (const std::exception&) {
        const std::exception_ptr failure = std::current_exception();
        m_services.log(QStringLiteral("[RuleSubDetail] delete failed: ") + errorText(failure));
        showRuleFailure(this, failure, u"rule-subscription-delete",
                        {u"删除失败,请稍后重试", u"Delete failed. Please retry."});
    }
    // Reached only after a failure; undoes the disabling and lets the page redraw.
    m_content->setEnabled(true);
    m_isBusy = false;
    showSubscription();
}

} // namespace vossik

/*
 * Shows groups of rules in one expandable card: show() writes a summary into the header and has
 * makeRow build a new row for each group. A row only reports what the user wants, by a signal with
 * the group's id: its texts open the group, its button asks for a copy, its switch turns it on or
 * off. Nothing is stored here, so new data reaches the rows through another call of show().
 * Summary and rows take their counts from the same helper and therefore agree.
 */
#include "ui/settings/rules/airport_rules_card.h"

#include "ui/common/app_button.h"
#include "ui/common/count_texts.h"
#include "ui/common/flow_layout.h"
#include "ui/common/notices.h"
#include "ui/common/text_label.h"
#include "ui/common/toggle_switch.h"

#include <QVBoxLayout>

namespace vossik {

namespace {

std::int64_t countOf(const RuleSubscription& group) {
    // The local count wins, even when it is 0: value_or falls back only where there is no value at
    // all. With 0 here and 10 in entryCount the group counts as 0.
    return group.localEntryCount.value_or(group.entryCount);
}

// The category may say more than what becomes of the traffic.
UiText defaultGroupActionLabel(const RuleSubscription& group) {
    // A missing category becomes an empty string, which matches neither name, so such a group is
    // labelled by its action.
    const QString category = group.category.value_or(QString());
    if (category == u"cn_direct")
        return {u"中国直连", u"CN direct"};
    if (category == u"private_ip")
        return {u"私有地址", u"Private IP"};
    return group.defaultAction == RuleAction::block ? UiText(u"拦截", u"Block")
                                                    : actionLabel(group.defaultAction);
}

Icon iconOf(const RuleSubscription& group) {
    // Tests the same categories as the label, so that icon and text agree. An optional without a
    // value equals no string and falls through to the action's icon.
    return group.category == QStringLiteral("cn_direct")    ? Icon::place
           : group.category == QStringLiteral("private_ip") ? Icon::home
                                                            : actionIcon(group.defaultAction);
}

UiText ruleCountText(std::int64_t count) {
    return filled({u"%1 条", count == 1 ? u"%1 rule" : u"%1 rules"}, formatThousands(count));
}

UiText summaryOf(const RuleSubscriptionList& groups) {
    std::int64_t rules = 0;
    for (const RuleSubscription& group : groups)
        rules += countOf(group);
    const qsizetype enabled = std::ranges::count(groups, true, &RuleSubscription::isEnabled);
    // For an empty list both comparisons would hold, as 0 equals 0; the order makes it "All
    // disabled".
    const UiText state = enabled == 0               ? UiText(u"全部停用", u"All disabled")
                         : enabled == groups.size() ? UiText(u"全部启用", u"All enabled")
                                                    : UiText(u"部分启用", u"Partially enabled");
    // Numbers and state are captured by value because the text is put together later, once the
    // language is known, when the list may be gone. Two groups with 10 and 5 rules, one of them
    // on, give "2 groups · 15 rules · Partially enabled".
    return [count = groups.size(), rules, state](const AppLocalizations& strings) {
        return UiText(u"%1 类 · ", count == 1 ? u"%1 group · " : u"%1 groups · ").in(strings).arg(count) +
               ruleCountText(rules).in(strings) + QStringLiteral(" · ") + state.in(strings);
    };
}

} // namespace

AirportRulesCard::AirportRulesCard(QWidget* parent)
    : ExpandableCard(Icon::rules, {u"机场默认规则", u"Airport default rules"}, {}, parent) {
    setObjectName(QStringLiteral("airport_default_rules_card"));
    header().setObjectName(QStringLiteral("airport_default_rules_expansion"));
    summary().setObjectName(QStringLiteral("airport_default_rules_summary"));
}

void AirportRulesCard::show(const RuleSubscriptionList& groups, const QSet<QString>& copying) {
    setSummary(summaryOf(groups));
    auto* rows = new QWidget;
    auto* column = new QVBoxLayout(rows);
    column->setContentsMargins({});
    column->setSpacing(4);
    for (const RuleSubscription& group : groups)
        column->addWidget(makeRow(group, copying.contains(group.id)));
    if (groups.isEmpty())
        column->addWidget(
            new TextLabel(appTextTheme::bodySmall, {u"暂无机场默认规则组", u"No airport default groups"}));
    // Focus has to be read before setContent swaps the rows. It is remembered as an object name,
    // since the widget itself has no place in the new rows.
    const QWidget* focused = window()->focusWidget();
    const QString place = focused && isAncestorOf(focused) ? focused->objectName() : QString();
    setContent(rows);
    // An empty place must not reach findChild, where a null name matches any child. If the group
    // is gone, or the focus was on the header, nothing is found and the focus is left alone.
    if (auto* successor = place.isEmpty() ? nullptr : rows->findChild<QWidget*>(place))
        successor->setFocus();
}

QWidget* AirportRulesCard::makeRow(const RuleSubscription& group, bool isCopying) {
    const QString key = QStringLiteral("airport_default_group_") + group.ruleGroupKey();
    // The handlers below outlive this call, so they capture a copy of the id and not the reference
    // to the group.
    const QString id = group.id;
    const UiText name =
        group.name.isEmpty() ? UiText(u"未命名规则组", u"Unnamed rule group") : UiText(group.name);
    // Puts a verb before the group's name for screen readers, in the language asked for: a group
    // called Ads gets "Open Ads" and "Enable Ads".
    const auto named = [name](const char16_t* chinese, const char16_t* english) {
        return [name, text = UiText(chinese, english)](const AppLocalizations& strings) {
            return text.in(strings) + name.in(strings);
        };
    };

    auto* texts = new TappableSurface(named(u"查看", u"Open "));
    texts->setObjectName(key + QStringLiteral("_details"));
    texts->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Preferred); // a button would not get narrower
    auto* title = new FlowLayout;
    title->addWidget(new TextLabel(appTextTheme::titleSmall, name));
    title->addWidget(new StatusChip(defaultGroupActionLabel(group), actionColor(group.defaultAction)));
    auto* lines = new QVBoxLayout(texts);
    lines->setContentsMargins(4, 8, 4, 8);
    lines->setSpacing(3);
    lines->addLayout(title);
    if (group.description) {
        auto* about = new TextLabel(appTextTheme::labelSmall, *group.description);
        about->setMaximumLines(2);
        lines->addWidget(about);
    }
    auto* count = new TextLabel(
        appTextTheme::labelMedium,
        [rules = ruleCountText(countOf(group)),
         size = formatGroupBytes(group.localEntriesSize.value_or(group.size))](
            const AppLocalizations& strings) { return rules.in(strings) + QStringLiteral(" · ") + size; });
    count->setObjectName(key + QStringLiteral("_count"));
    lines->addWidget(count);
    connect(texts, &QPushButton::clicked, this, [this, id] { Q_EMIT opened(id); });

    auto* row = new QWidget;
    auto* layout = new QHBoxLayout(row);
    layout->setContentsMargins({});
    layout->setSpacing(10);
    layout->addWidget(new IconLabel(iconOf(group), 20, actionColor(group.defaultAction)));
    layout->addWidget(texts, 1);
    if (group.isConvertible()) {
        auto* copy = new AppButton(ButtonKind::text, isCopying ? UiText(u"复制中...", u"Copying...")
                                                               : UiText(u"复制并修改", u"Copy and edit"));
        copy->setIcon(Icon::copy, 16);
        copy->setObjectName(key + QStringLiteral("_copy"));
        copy->setBusy(isCopying);
        connect(copy, &QPushButton::clicked, this, [this, id] { Q_EMIT copyRequested(id); });
        layout->addWidget(copy);
    }
    auto* toggle = new ToggleSwitch;
    toggle->setObjectName(key + QStringLiteral("_switch"));
    // A plain string is wanted here, so the text is resolved at once instead of being handed over
    // as a UiText.
    toggle->setAccessibleName(UiText(named(u"启用", u"Enable ")).in(this));
    toggle->setChecked(group.isEnabled);
    toggle->setEnabled(group.isToggleable());
    connect(toggle, &ToggleSwitch::clicked, this, [this, id](bool isOn) { Q_EMIT switched(id, isOn); });
    layout->addWidget(toggle);
    return row;
}

} // namespace vossik

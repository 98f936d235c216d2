/*
 * Builds the widgets of one row once and refills them on each call of show(), so the same row can
 * go over to another subscription. The two helpers above the class code choose the wording: one
 * says where the rules come from, the other how many there are and how large they are. Clicks
 * change nothing here; they leave as signals that carry the id of the subscription last shown.
 */
#include "ui/settings/rules/rule_subscription_row.h"

#include "ui/common/app_button.h"
#include "ui/common/count_texts.h"
#include "ui/common/notices.h"
#include "ui/common/text_label.h"
#include "ui/common/toggle_switch.h"

#include <QHBoxLayout>

namespace vossik {

namespace {

// The first match wins: a local rule file tells how its sync stands, even if it has a URL or a
// description; then comes the URL, then the description. Any sync state but syncing gets the text
// about the cloud not accepting the rules.
UiText aboutText(const RuleSubscription& subscription, CreationSyncState syncState) {
    if (isLocalRuleFile(subscription.id))
        return syncState == CreationSyncState::syncing
                   ? UiText(u"本地已生效 · 正在同步到云端", u"Active locally · syncing to the cloud")
                   : UiText(u"本地已生效 · 云端暂不支持这些规则，面板升级后会自动同步",
                            u"Active locally · the cloud does not accept these rules yet; it will sync "
                            u"automatically once the panel is upgraded");
    if (!subscription.url.isEmpty())
        return subscription.url;
    return subscription.description ? UiText(*subscription.description) : UiText(u"本地规则", u"Local rules");
}

UiText factsText(const RuleSubscription& subscription) {
    // The count on this device goes first where it is known. With 12 local and 15 cloud entries
    // the text begins "12 entries (cloud: 15 entries)"; with equal counts, or no local one, the
    // bracket is left out.
    const std::int64_t count = subscription.localEntryCount.value_or(subscription.entryCount);
    UiText text = entryCountText(count);
    if (count != subscription.entryCount)
        text = text + filled({u"(云端 %1)", u" (cloud: %1)"}, entryCountText(subscription.entryCount));
    return text + (QStringLiteral(" · ") +
                   formatPreviewBytes(subscription.localEntriesSize.value_or(subscription.size)));
}

} // namespace

RuleSubscriptionRow::RuleSubscriptionRow(QWidget* parent)
    : ListRow(parent)
    , m_name(new TextLabel(appTextTheme::titleSmall))
    , m_warning(new IconLabel(Icon::warning, 16, &AppPalette::warning))
    , m_updated(new StatusChip({u"已更新", u"Updated"}, &AppPalette::accent))
    , m_about(new TextLabel(appTextTheme::labelSmall))
    , m_facts(new TextLabel(appTextTheme::labelMedium))
    , m_switch(new ToggleSwitch)
    , m_remove(new AppButton(Icon::remove, {u"删除", u"Delete"})) {
    auto* title = new QHBoxLayout;
    title->setSpacing(6);
    title->addWidget(m_warning);
    title->addWidget(m_name, 1);
    auto* texts = new QVBoxLayout;
    texts->setSpacing(3);
    texts->addStretch();
    texts->addLayout(title);
    texts->addWidget(m_about);
    texts->addWidget(m_facts);
    texts->addStretch();
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(12, 0, 12, 0);
    row->setSpacing(12);
    row->addWidget(new IconLabel(Icon::drag, 18, &AppPalette::textTertiary));
    row->addLayout(texts, 1);
    row->addWidget(m_updated);
    row->addWidget(m_switch);
    row->addWidget(m_remove);
    // The id is read at the click, not when connecting, so the signal names the subscription that
    // the row shows by then.
    connect(m_switch, &ToggleSwitch::clicked, this, [this](bool isOn) { Q_EMIT switched(m_id, isOn); });
    connect(m_remove, &QPushButton::clicked, this, [this] { Q_EMIT removeRequested(m_id); });
}

void RuleSubscriptionRow::show(const RuleSubscription& subscription, CreationSyncState syncState,
                               bool isUpdated) {
    m_id = subscription.id;
    const UiText name = nameOf(subscription);
    setText(name);
    setObjectName(QStringLiteral("sub-") + subscription.id);
    m_name->setText(name);
    m_about->setText(aboutText(subscription, syncState));
    // A local error takes precedence over the last error when both are set; only one of them is
    // put into the facts line.
    const bool isBroken = subscription.localError || subscription.lastError;
    const UiText trouble = subscription.localError  ? troubleText(*subscription.localError)
                           : subscription.lastError ? UiText(*subscription.lastError)
                                                    : UiText();
    m_warning->setVisible(isBroken);
    m_updated->setVisible(isUpdated);
    // Object names hold the id, so they must be set anew on every call, not once in the
    // constructor.
    m_updated->setObjectName(QStringLiteral("rule_updated_") + subscription.id);
    m_facts->setText(isBroken ? factsText(subscription) + QStringLiteral(" · ") + trouble
                              : factsText(subscription));
    m_facts->setColor(isBroken ? &AppPalette::danger : &AppPalette::textSecondary);
    m_switch->setChecked(subscription.isEnabled);
    m_switch->setEnabled(subscription.isToggleable());
    // This takes a plain string, so the name is fixed in the language of this moment until the
    // next show().
    m_switch->setAccessibleName(name.in(this));
    m_switch->setObjectName(QStringLiteral("rule_switch_") + subscription.id);
    m_remove->setVisible(subscription.isDeletable());
    m_remove->setObjectName(QStringLiteral("rule_delete_") + subscription.id);
}

} // namespace vossik

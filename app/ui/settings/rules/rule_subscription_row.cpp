#include "ui/settings/rules/rule_subscription_row.h"

#include "ui/common/app_button.h"
#include "ui/common/count_texts.h"
#include "ui/common/text_label.h"
#include "ui/common/toggle_switch.h"

#include <QHBoxLayout>

namespace vossik {

namespace {

UiText aboutText(const RuleSubscription& subscription, CreationSyncState syncState) {
    if (isLocalRuleFile(subscription.id))
        return syncState == CreationSyncState::syncing
                   ? UiText(u"本地已生效 · 正在同步到云端", u"Active locally · syncing to the cloud")
                   : UiText(u"本地已生效 · 云端暂不支持这些规则，面板升级后会自动同步",
                            u"Active locally · the cloud does not accept these rules yet; it will sync "
                            u"automatically once the panel is upgraded");
    if (!subscription.url.isEmpty())
        return subscription.url;
    return subscription.description.value_or(QStringLiteral("本地规则"));
}

QString factsText(const RuleSubscription& subscription) {
    const std::int64_t count = subscription.localEntryCount.value_or(subscription.entryCount);
    QString text = formatCompactCount(count) + QStringLiteral(" 条");
    if (count != subscription.entryCount)
        text += QStringLiteral("(云端 %1 条)").arg(formatCompactCount(subscription.entryCount));
    return text + QStringLiteral(" · ") +
           formatPreviewBytes(subscription.localEntriesSize.value_or(subscription.size));
}

} // namespace

RuleSubscriptionRow::RuleSubscriptionRow(QWidget* parent)
    : ListRow(parent)
    , m_name(new TextLabel(appTextTheme::titleSmall))
    , m_warning(new IconLabel(Icon::warning, 16, &AppPalette::warning))
    , m_about(new TextLabel(appTextTheme::labelSmall))
    , m_facts(new TextLabel(appTextTheme::labelMedium))
    , m_switch(new ToggleSwitch)
    , m_remove(new AppButton(Icon::remove, QStringLiteral("删除"))) {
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
    row->addWidget(m_switch);
    row->addWidget(m_remove);
    connect(m_switch, &ToggleSwitch::clicked, this, [this](bool isOn) { Q_EMIT switched(m_id, isOn); });
    connect(m_remove, &QPushButton::clicked, this, [this] { Q_EMIT removeRequested(m_id); });
}

void RuleSubscriptionRow::show(const RuleSubscription& subscription, CreationSyncState syncState) {
    m_id = subscription.id;
    const QString name = subscription.name.isEmpty() ? QStringLiteral("(未命名)") : subscription.name;
    setText(name);
    setObjectName(QStringLiteral("sub-") + subscription.id);
    m_name->setText(name);
    m_about->setText(aboutText(subscription, syncState));
    const std::optional<QString>& error =
        subscription.localError ? subscription.localError : subscription.lastError;
    m_warning->setVisible(error.has_value());
    m_facts->setText(factsText(subscription) + (error ? QStringLiteral(" · ") + *error : QString()));
    m_facts->setColor(error ? &AppPalette::danger : &AppPalette::textSecondary);
    m_switch->setChecked(subscription.isEnabled);
    m_switch->setEnabled(subscription.isToggleable());
    m_switch->setAccessibleName(name);
    m_switch->setObjectName(QStringLiteral("rule_switch_") + subscription.id);
    m_remove->setVisible(subscription.isDeletable());
    m_remove->setObjectName(QStringLiteral("rule_delete_") + subscription.id);
}

} // namespace vossik

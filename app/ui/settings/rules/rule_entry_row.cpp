/*
 * Shows one entry and passes the user's wishes on with it. The row decides nothing: it emits the
 * entry it holds, and a changed entry comes back through show(), which may also give the row a
 * different entry.
 */
#include "ui/settings/rules/rule_entry_row.h"

#include "ui/common/app_button.h"
#include "ui/common/layout.h"
#include "ui/common/text_label.h"

#include <QHBoxLayout>

namespace vossik {

RuleEntryRow::RuleEntryRow(QWidget* parent)
    : ListRow(parent)
    , m_host(new TextLabel(appTextTheme::code))
    , m_undelivered(new IconLabel(Icon::warning, 16, &AppPalette::warning))
    , m_action(actionChoice({u"修改动作", u"Change action"}, RuleAction::direct)) {
    setHighlighted(false);
    m_about.set(
        {u"此条目已保存,但服务端不会下发,因此对流量无效。\n目前正则规则(regexp:)属于这一类。",
         u"This entry is saved, but the service does not deliver it, so it has no effect on traffic.\n"
         u"At present this applies to regular expressions (regexp:)."});
    m_action->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    auto* remove = new AppButton(Icon::remove, {u"删除", u"Delete"});
    remove->setObjectName(QStringLiteral("rule_entry_remove"));
    auto* row = new QHBoxLayout(this);
    setRowMargins(*row, 16, 8, 0);
    row->setSpacing(10);
    row->addWidget(m_undelivered);
    row->addWidget(m_host, 1);
    row->addWidget(m_action);
    row->addWidget(remove);
    connect(m_action, &ChoiceGroup::chosen, this, [this](int index) {
        // Without this the row would claim an action that the list may yet refuse.
        m_action->setCurrent(int(m_entry.action)); // until the list has it
        Q_EMIT actionChosen(m_entry, RuleAction(index));
    });
    connect(remove, &QPushButton::clicked, this, [this] { Q_EMIT removeRequested(m_entry); });
}

// Sets each part in both directions, the warning and the colour too, so that nothing is left from
// the entry shown before. The stored copy is what the signals send.
void RuleEntryRow::show(const RuleEntry& entry) {
    m_entry = entry;
    setText(entry.host);
    m_host->setText(entry.host);
    m_host->setColor(entry.deliverable ? &AppPalette::textPrimary : &AppPalette::textTertiary);
    m_undelivered->setVisible(!entry.deliverable);
    m_action->setCurrent(int(entry.action));
}

} // namespace vossik

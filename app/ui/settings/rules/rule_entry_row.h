// One rule in the editor: its text, what becomes of its traffic, and how to get rid of it.
#pragma once

#include "ui/common/list_row.h"
#include "ui/settings/rules/rule_texts.h"

namespace vossik {

class RuleEntryRow : public ListRow {
    Q_OBJECT

public:
    explicit RuleEntryRow(QWidget* parent = nullptr);

    void show(const RuleEntry& entry);

Q_SIGNALS:
    void actionChosen(const RuleEntry& entry, RuleAction action);
    void removeRequested(const RuleEntry& entry);

private:
    RuleEntry m_entry;
    TextLabel* m_host;
    IconLabel* m_undelivered;
    ChoiceGroup* m_action;
    FollowingText m_about{m_undelivered, [this](const QString& text) { m_undelivered->setToolTip(text); }};
};

} // namespace vossik

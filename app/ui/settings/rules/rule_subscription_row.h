// One subscription in the list: what it is, how it stands, its switch, and how to get rid of it.
#pragma once

#include "ui/common/list_row.h"
#include "ui/settings/rules/rule_texts.h"

namespace vossik {

class AppButton;
class StatusChip;
class ToggleSwitch;

class RuleSubscriptionRow : public ListRow {
    Q_OBJECT

public:
    explicit RuleSubscriptionRow(QWidget* parent = nullptr);

    // `isUpdated` marks one that the refresh just made has changed.
    void show(const RuleSubscription& subscription, CreationSyncState syncState, bool isUpdated);

Q_SIGNALS:
    void switched(const QString& id, bool isOn);
    void removeRequested(const QString& id);

private:
    QString m_id;
    TextLabel* m_name;
    IconLabel* m_warning;
    StatusChip* m_updated;
    TextLabel* m_about;
    TextLabel* m_facts;
    ToggleSwitch* m_switch;
    AppButton* m_remove;
};

} // namespace vossik

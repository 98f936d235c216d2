// The groups of rules that the airport gives to all its users: they can be switched off or copied, not
// changed.
#pragma once

#include "ui/common/expandable_card.h"
#include "ui/settings/rules/rule_texts.h"

namespace vossik {

class AirportRulesCard : public ExpandableCard {
    Q_OBJECT

public:
    explicit AirportRulesCard(QWidget* parent = nullptr);

    void show(const RuleSubscriptionList& groups, const QSet<QString>& copying);

Q_SIGNALS:
    void opened(const QString& id);
    void switched(const QString& id, bool isOn);
    void copyRequested(const QString& id);

private:
    QWidget* makeRow(const RuleSubscription& group, bool isCopying);
};

} // namespace vossik

// The rule pages in one place: the list, and on top of it one subscription and its entries.
#pragma once

#include "ui/common/navigation.h"
#include "ui/settings/rules/rule_texts.h"

#include <QStackedWidget>

namespace vossik {

class RulePages : public QStackedWidget {
    Q_OBJECT

public:
    RulePages(RuleScreenServices services, Navigation& navigation, QWidget* parent = nullptr);

    void openDetail(const QString& subscriptionId);
    void openEditor(const RuleSubscription& subscription, std::optional<RuleAction> action);
    // False on the list.
    bool goBack();

private:
    void open(QWidget* page);

    RuleScreenServices m_services;
};

} // namespace vossik

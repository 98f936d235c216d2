// One subscription or group of the airport: where it comes from, what is in it, and what the user can do with
// it.
#pragma once

#include "base/async/scoped_task.h"
#include "ui/common/page_column.h"
#include "ui/settings/rules/rule_texts.h"

namespace vossik {

class AppButton;

class RuleSubDetail : public QWidget {
    Q_OBJECT

public:
    RuleSubDetail(RuleScreenServices services, QString subscriptionId, QWidget* parent = nullptr);

    TaskScope& taskScope() { return m_scope; }

Q_SIGNALS:
    void editRequested(const RuleSubscription& subscription, std::optional<RuleAction> action);
    // The page now is about a copy that has another identifier.
    void replaced(const QString& subscriptionId);
    void closeRequested();

private:
    void showSubscription();
    void addWarnings(PageColumn& page, const RuleSubscription& subscription) const;
    QWidget* makeFacts(const RuleSubscription& subscription) const;
    QWidget* makeActions(const RuleSubscription& subscription);
    QWidget* makeButtons(const RuleSubscription& subscription);
    ScopedTask refreshSource(AppButton* button);
    ScopedTask convertToEditable(AppButton* button);
    ScopedTask remove();

    RuleScreenServices m_services;
    QString m_subscriptionId;
    std::optional<RuleSubscription> m_subscription; // as shown
    QWidget* m_content = nullptr;
    bool m_isBusy = false; // with something that a button shows
    Subscription m_change;
    TaskScope m_scope;
};

} // namespace vossik

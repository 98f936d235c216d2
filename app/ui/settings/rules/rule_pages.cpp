#include "ui/settings/rules/rule_pages.h"

#include "ui/settings/rules/local_rule_editor.h"
#include "ui/settings/rules/rule_sub_detail.h"
#include "ui/settings/rules/rule_sub_list.h"

namespace vossik {

RulePages::RulePages(RuleScreenServices services, Navigation& navigation, QWidget* parent)
    : QStackedWidget(parent)
    , m_services(std::move(services)) {
    auto* list = new RuleSubList(m_services);
    connect(list, &RuleSubList::opened, this, &RulePages::openDetail);
    connect(list, &RuleSubList::editRequested, this,
            [this](const RuleSubscription& subscription) { openEditor(subscription, std::nullopt); });
    addWidget(list);
    navigation.addBackHandler(this, [this] { return goBack(); });
}

void RulePages::open(QWidget* page) {
    setCurrentIndex(addWidget(page));
}

void RulePages::openDetail(const QString& subscriptionId) {
    auto* page = new RuleSubDetail(m_services, subscriptionId);
    connect(page, &RuleSubDetail::editRequested, this, &RulePages::openEditor);
    connect(page, &RuleSubDetail::closeRequested, this, &RulePages::goBack);
    connect(page, &RuleSubDetail::replaced, this, [this](const QString& id) {
        goBack();
        openDetail(id);
    });
    open(page);
}

void RulePages::openEditor(const RuleSubscription& subscription, std::optional<RuleAction> action) {
    open(new LocalRuleEditor(m_services, subscription, action));
}

bool RulePages::goBack() {
    if (currentIndex() == 0)
        return false;
    QWidget* left = currentWidget();
    setCurrentIndex(count() - 2); // first, so that the keyboard comes along
    removeWidget(left);
    left->deleteLater(); // it may be what asks to close
    return true;
}

} // namespace vossik

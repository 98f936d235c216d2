#include "ui/settings/rules/rule_pages.h"

#include "ui/settings/rules/rule_detail_page.h"
#include "ui/settings/rules/rule_editor_page.h"
#include "ui/settings/rules/rule_list_page.h"

namespace vossik {

RulePages::RulePages(RuleScreenServices services, Navigation& navigation, QWidget* parent)
    : QStackedWidget(parent)
    , m_services(std::move(services)) {
    auto* list = new RuleListPage(m_services);
    connect(list, &RuleListPage::opened, this, &RulePages::openDetail);
    connect(list, &RuleListPage::editRequested, this,
            [this](const RuleSubscription& subscription) { openEditor(subscription, std::nullopt); });
    addWidget(list);
    navigation.addBackHandler(this, [this] { return goBack(); });
}

void RulePages::open(QWidget* page) {
    setCurrentIndex(addWidget(page));
}

void RulePages::openDetail(const QString& subscriptionId) {
    auto* page = new RuleDetailPage(m_services, subscriptionId);
    connect(page, &RuleDetailPage::editRequested, this, &RulePages::openEditor);
    connect(page, &RuleDetailPage::closeRequested, this, &RulePages::goBack);
    connect(page, &RuleDetailPage::replaced, this, [this](const QString& id) {
        goBack();
        openDetail(id);
    });
    open(page);
}

void RulePages::openEditor(const RuleSubscription& subscription, std::optional<RuleAction> action) {
    open(new RuleEditorPage(m_services, subscription, action));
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

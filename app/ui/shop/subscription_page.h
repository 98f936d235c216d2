// What the user has: his plan, its traffic and its end; and below it what he can buy.
#pragma once

#include "commerce/plan_record.h"
#include "ui/common/loaded_page.h"
#include "ui/common/usage_summary.h"

namespace vossik {

class CommerceService;
class PageColumn;

class SubscriptionPage : public LoadedPage {
    Q_OBJECT

public:
    struct Actions {
        std::function<Task<UserUsageSummary>()> loadUsage;
        std::function<void(const PlanRecord&)> buy;
        std::function<void()> openOrders;
    };
    SubscriptionPage(CommerceService& commerce, Clock& clock, Actions actions, QWidget* parent = nullptr);

    // What has changed since it was loaded.
    void setUsage(const UserUsageSummary& usage);

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    QWidget* makeContent(const UserUsageSummary& usage);

    CommerceService& m_commerce;
    Clock& m_clock;
    const Actions m_actions;
    QPointer<PageColumn> m_content;
    QPointer<QWidget> m_orders;
};

} // namespace vossik

// The plans on offer, as cards side by side where there is room.
#pragma once

#include "commerce/plan_record.h"
#include "ui/common/loaded_page.h"

namespace vossik {

class CommerceService;

// Loads them itself.
class PlanStore : public LoadedPage {
    Q_OBJECT

public:
    explicit PlanStore(CommerceService& commerce, QWidget* parent = nullptr);

    // The plan that the user has; 0 for none.
    void setCurrentPlan(std::int64_t id);

Q_SIGNALS:
    void chosen(const PlanRecord& plan);

private:
    QWidget* makeGrid(const std::vector<PlanRecord>& plans);

    std::int64_t m_currentPlanId = 0;
};

} // namespace vossik

// The user's own node behind the airport's, as the settings show it.
#pragma once

#include "base/async/scoped_task.h"
#include "nodes/user_subscription_service.h"
#include "ui/common/section_card.h"
#include "ui/settings/core_features.h"

namespace vossik {

class ChainProxySection : public SectionCard {
    Q_OBJECT

public:
    explicit ChainProxySection(UserSubscriptionService& personalNodes, QWidget* parent = nullptr);

    // Without a core that chains nodes there is only a chain to turn off, if one is on.
    void setCoreFeatures(const CoreFeatures& features);

    TaskScope& taskScope() { return m_scope; }

private:
    void showChain();
    ScopedTask editChainProxy();

    UserSubscriptionService& m_personalNodes;
    CoreFeatures m_core;
    SettingRow* m_exit;
    Subscription m_change;
    TaskScope m_scope;
};

} // namespace vossik

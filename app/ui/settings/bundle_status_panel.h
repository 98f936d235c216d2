// What the core has of the service's policies: how old it is, and which policies are active.
#pragma once

#include "base/async/clock.h"
#include "base/async/notifier.h"
#include "ui/common/notices.h"
#include "ui/common/page_column.h"
#include "ui/common/value_row.h"
#include "ui/settings/bundle_status_texts.h"

namespace vossik {

class BundleStatusPanel : public PageColumn {
    Q_OBJECT

public:
    struct Services {
        const Notifier<BundleRuntimeStatus>& status;
        // Reads the status anew, and asks the service in the background.
        std::function<void()> refresh;
        QStringList payloadKinds; // that the core takes: "flow_persona"
        Clock& clock;
    };
    explicit BundleStatusPanel(Services services, QWidget* parent = nullptr);

private:
    // Shows what a new status changes.
    using Part = std::function<void(const BundleRuntimeStatus&)>;

    void addSummary();
    template <class Policy>
    void addPolicies(const char* kind, const char* key, Icon icon, const UiText& title, const UiText& empty,
                     ActivePolicies<Policy> BundleRuntimeStatus::* list,
                     TappableSurface* (*makeRow)(const Policy&, std::int64_t now));
    void showBanner(const BundleRuntimeStatus& status);
    void refresh();

    const Services m_services;
    QWidget* m_bannerPlace;
    std::optional<std::pair<BundleBannerLevel, std::int64_t>> m_banner; // as shown, with the hours in it
    QList<Part> m_parts;
    Subscription m_change;
};

} // namespace vossik

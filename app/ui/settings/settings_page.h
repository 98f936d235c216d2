// The settings of a running client: it shows them as they are, and stores what the user changes.
//
//   auto* page = new SettingsPage({…});
//   page->setCoreFeatures(co_await …);
//   page->add(…); // sections that lead to other pages
#pragma once

#include "ui/common/page_column.h"
#include "ui/settings/appearance_section.h"
#include "ui/settings/behavior_section.h"
#include "ui/settings/chain_proxy_section.h"
#include "ui/settings/local_proxy_section.h"

namespace vossik {

class SettingsPage : public PageColumn {
    Q_OBJECT

public:
    struct Services {
        SettingsService& settings;
        const BrandingStore& branding;
        UserSubscriptionService& personalNodes;
        LocalProxySection::Services localProxy;
        std::function<void(TunnelMode)> changeTunnelMode; // also of a running connection
    };
    explicit SettingsPage(Services services, QWidget* parent = nullptr);

    // Until it is told, what depends on the core is not offered.
    void setCoreFeatures(const CoreFeatures& features);

    TaskScope& taskScope() { return m_scope; }

private:
    QWidget* makeModes();
    QWidget* makeDns();
    void showSettings(const Settings& settings);
    ScopedTask editCustomDnsServers();

    const Services m_services;
    ChoiceGroup* m_modes;
    SettingRow* m_dns;
    BehaviorSection* m_behavior;
    ChainProxySection* m_chain;
    Subscription m_change;
    TaskScope m_scope;
};

} // namespace vossik

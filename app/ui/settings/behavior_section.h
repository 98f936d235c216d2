// What the client does by itself: one switch each.
#pragma once

#include "foundation/settings_service.h"
#include "ui/common/section_card.h"
#include "ui/settings/core_features.h"

namespace vossik {

class BehaviorSection : public SectionCard {
    Q_OBJECT

public:
    explicit BehaviorSection(SettingsService& settings, QWidget* parent = nullptr);

    void setCoreFeatures(const CoreFeatures& features);

private:
    using Setter = Task<bool> (SettingsService::*)(bool isOn);
    SettingRow* addSwitch(const char* key, Icon icon, const UiText& title, const UiText& subtitle,
                          Setter set);
    void showSettings(const Settings& settings);

    SettingsService& m_settings;
    CoreFeatures m_core;
    SettingRow* m_autoConnect;
    SettingRow* m_killSwitch;
    SettingRow* m_notifications;
    SettingRow* m_intranetDns;
    SettingRow* m_switchNodes;
    SettingRow* m_strictUdp;
    Subscription m_change;
};

} // namespace vossik

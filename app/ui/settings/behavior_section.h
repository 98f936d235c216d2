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
                          bool Settings::* setting = nullptr, Setter set = nullptr);
    void showSettings(const Settings& settings);

    SettingsService& m_settings;
    CoreFeatures m_core;
    std::vector<std::pair<SettingRow*, bool Settings::*>> m_switches; // that show a setting as it is
    SettingRow* m_switchNodes;
    SettingRow* m_strictUdp;
    Subscription m_change;
};

} // namespace vossik

// In which language and colours the client is shown.
#pragma once

#include "base/async/scoped_task.h"
#include "foundation/settings_service.h"
#include "ui/common/branding.h"
#include "ui/common/choice_group.h"
#include "ui/common/section_card.h"

namespace vossik {

class AppearanceSection : public SectionCard {
    Q_OBJECT

public:
    AppearanceSection(SettingsService& settings, const BrandingStore& branding, QWidget* parent = nullptr);

    // The scope for selectLanguage, which still uses the section after its wait.
    TaskScope& taskScope() { return m_scope; }

private:
    void showSettings(const Settings& settings);
    ScopedTask selectLanguage(int index);

    SettingsService& m_settings;
    ChoiceGroup* m_languages;
    ChoiceGroup* m_themes;
    // Dropped before the base class deletes the child widgets, so no change can reach a group that
    // is gone.
    Subscription m_change;
    // Declared last and so destroyed first, while the other members still exist.
    TaskScope m_scope;
};

} // namespace vossik

// Asks for the name servers that a connection uses in place of the airport's.
#pragma once

#include "base/async/scoped_task.h"
#include "foundation/settings_service.h"
#include "ui/common/dialogs.h"
#include "ui/common/text_fields.h"

namespace vossik {

class CustomDnsDialog : public DialogSurface {
    Q_OBJECT

public:
    CustomDnsDialog(SettingsService& settings, std::function<void(bool isSaved)> close,
                    QWidget* parent = nullptr);

    TaskScope& taskScope() { return m_scope; }

private:
    ScopedTask save();

    SettingsService& m_settings;
    const std::function<void(bool)> m_close;
    FormTextField* m_first;
    FormTextField* m_second;
    AppButton* m_save;
    TaskScope m_scope;
};

} // namespace vossik

// Asks for the ports on which the client's own proxy listens, and whether it speaks SOCKS5.
#pragma once

#include "base/async/scoped_task.h"
#include "foundation/settings_service.h"
#include "ui/common/dialogs.h"
#include "ui/common/section_card.h"
#include "ui/common/text_fields.h"

namespace vossik {

class LocalPortsDialog : public DialogSurface {
    Q_OBJECT

public:
    enum class Result { cancelled, saved, reset };

    // `apply` brings what was stored to a running connection.
    LocalPortsDialog(SettingsService& settings, std::function<void()> apply,
                     std::function<void(Result)> close, QWidget* parent = nullptr);

    void setBusy(bool isBusy);

    TaskScope& taskScope() { return m_scope; }

private:
    // Says what is wrong with the ports; they can be saved when nothing is.
    void check();
    ScopedTask save();
    ScopedTask reset();

    SettingsService& m_settings;
    const std::function<void()> m_apply;
    const std::function<void(Result)> m_close;
    SettingRow* m_socksSwitch;
    FormTextField* m_socks;
    FormTextField* m_http;
    AppButton* m_reset;
    AppButton* m_save;
    TaskScope m_scope;
};

} // namespace vossik

// Lets other devices in the local network use the client's proxy, and shows them how.
#pragma once

#include "base/async/scoped_task.h"
#include "foundation/settings_service.h"
#include "tunnel/lan_proxy_creds.h"
#include "ui/common/dialogs.h"
#include "ui/common/section_card.h"
#include "ui/common/value_row.h"

namespace vossik {

class LanExposureDialog : public DialogSurface {
    Q_OBJECT

public:
    // `apply` brings what was stored to a running connection.
    LanExposureDialog(SettingsService& settings, LanProxyCreds& store,
                      const std::optional<LanCredentials>& stored, std::function<void()> apply,
                      std::function<void(bool isSaved)> close, QWidget* parent = nullptr);

    TaskScope& taskScope() { return m_scope; }

private:
    QWidget* makeDetails();
    void setExposed(bool isExposed);
    void makeCredentials();
    void showCredentials();
    ScopedTask detectLanAddress();
    ScopedTask save();

    SettingsService& m_settings;
    LanProxyCreds& m_store;
    const std::function<void()> m_apply;
    const std::function<void(bool)> m_close;
    LanCredentials m_credentials;
    bool m_areCredentialsNew = false;
    bool m_isPasswordShown = false;
    std::optional<QString> m_address; // of this computer in the local network

    SettingRow* m_switch;
    ValueRow* m_addressRow;
    ValueRow* m_user;
    ValueRow* m_password;
    AppButton* m_show;
    ValueRow* m_socksUrl;
    ValueRow* m_httpUrl;
    QWidget* m_details;
    AppButton* m_save;
    TaskScope m_scope;
};

} // namespace vossik

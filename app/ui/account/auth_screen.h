// The screen that a user meets before anything else: signs in with a password or a phone, makes an account,
// or sets a new password.
#pragma once

#include "account/auth_api.h"
#include "account/qr_login_flow.h"
#include "account/remembered_credentials.h"
#include "ui/common/page_column.h"
#include "ui/common/text_label.h"

class QSpacerItem;

namespace vossik {

struct SignInServices {
    SignInApi& api;
    QrLogin& qrLogin;
    RememberedCredentialsStore& remembered;
    AirportConfig& airport;
    const Json& capabilities; // those of the session (AccountSession)
    Clock& clock;
    // Such a service has no contract to tell what it takes, and knows no QR codes.
    bool isLegacy = false;
};

class SignInForm;

class AuthScreen : public PageColumn {
    Q_OBJECT

public:
    // The remark stands above the form for as long as the screen does; an empty one takes no room.
    explicit AuthScreen(SignInServices services, const UiText& remark = {}, QWidget* parent = nullptr);

Q_SIGNALS:
    // Once, when the session is open. The screen may be deleted then.
    void signedIn();

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    void showName();
    void showQrLogin();

    const SignInServices m_services;
    QSpacerItem* m_above;
    TextLabel* m_name;
    SignInForm* m_form;
    Subscription m_airportChange;
};

} // namespace vossik

// The card of the sign-in screen: one form for signing in, making an account and setting a new password.
#pragma once

#include "base/async/scoped_task.h"
#include "ui/account/auth_screen.h"
#include "ui/common/actions.h"
#include "ui/common/choice_group.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/form_fields.h"

#include <QCheckBox>

namespace vossik {

enum class AuthFormMode { signIn, registration, resetPassword };

class SignInForm : public HoverLiftCard {
    Q_OBJECT

public:
    explicit SignInForm(const SignInServices& services, QWidget* parent = nullptr);

    TaskScope& taskScope() { return m_scope; }

Q_SIGNALS:
    void signedIn();
    void qrLoginRequested();

protected:
    void showEvent(QShowEvent* event) override;

private:
    QWidget* makeRememberRow();
    void setMode(AuthFormMode mode);
    // What the mode, the airport and its panel ask for.
    void showFields();
    AirportFeatures features() const;
    bool offers(const char* capability, QStringView action) const;
    void focusFirstEmptyField();

    ScopedTask fillIn();
    ScopedTask submit();
    QString account() const;
    Task<bool> send() const;
    // Says what is missing; none when the form can be sent.
    std::optional<UiText> missing() const;
    ScopedTask sendCode();
    void countDown(int seconds);

    void showMessage(const UiText& message, SnackBarKind kind = SnackBarKind::error,
                     const QString& details = {});
    void showFailure(const std::exception_ptr& failure, const UiText& scenario, bool withErrorPrefix = false);
    void clearMessage();

    const SignInServices m_services;
    AuthFormMode m_mode = AuthFormMode::signIn;
    int m_edits = 0; // grows with each change that the user makes
    bool m_isFillingIn = false;
    bool m_isRememberTouched = false;

    ChoiceGroup* m_tabs;
    FormTextField* m_account;
    FormTextField* m_inviteCode;
    VerificationCodeField* m_code;
    PasswordField* m_password;
    PasswordField* m_newPassword;
    QCheckBox* m_remember;
    FollowingText m_rememberText{m_remember, [this](const QString& text) { m_remember->setText(text); }};
    AppButton* m_forgot;
    QWidget* m_rememberRow;
    RemarkBox* m_refusal;
    QVBoxLayout* m_messages;
    PrimaryActionButton* m_submit;
    AppButton* m_qrLogin;
    AppButton* m_back;

    Timer m_countdown;
    Subscription m_airportChange;
    std::optional<Task<>> m_filling;
    TaskScope m_scope;
};

} // namespace vossik

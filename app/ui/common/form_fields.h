// The fields of the account forms, and the groups of them that these forms are made of.
#pragma once

#include "ui/common/localized.h"
#include "ui/common/panel.h"
#include "ui/common/text_fields.h"

#include <QCheckBox>

namespace vossik {

class PasswordField : public Localized<FormTextField> {
    Q_OBJECT

public:
    using LabelText = QString (AppLocalizations::*)() const;

    explicit PasswordField(LabelText label = &AppLocalizations::password, QWidget* parent = nullptr);

protected:
    void retranslate(const AppLocalizations& strings) override;

private:
    LabelText m_labelText;
    AppButton* m_eye;
};

class VerificationCodeField : public Localized<FormTextField> {
    Q_OBJECT

public:
    explicit VerificationCodeField(QWidget* parent = nullptr);

    void setSending(bool isSending);
    // How long the user has to wait for the next code; 0 when there is nothing to wait for.
    void setCountdown(int seconds);

Q_SIGNALS:
    void codeRequested();

protected:
    void retranslate(const AppLocalizations& strings) override;

private:
    void refresh();

    AppButton* m_send;
    bool m_isSending = false;
    int m_countdown = 0;
};

// A box with a remark: what the user should know, or why the form cannot be used.
class RemarkBox : public Panel {
    Q_OBJECT

public:
    RemarkBox(const UiText& text, bool isBlocking, QWidget* parent = nullptr);
};

// Code and new password.
class ResetFields : public QWidget {
    Q_OBJECT

public:
    explicit ResetFields(QWidget* parent = nullptr);

    VerificationCodeField* const code;
    PasswordField* const newPassword;
};

// Password, and whether the client remembers the account.
class SignInFields : public Localized<QWidget> {
    Q_OBJECT

public:
    explicit SignInFields(bool canResetPassword, QWidget* parent = nullptr);

    PasswordField* const password;
    QCheckBox* const remember;

Q_SIGNALS:
    void forgotPassword();

protected:
    void retranslate(const AppLocalizations& strings) override;

private:
    AppButton* m_forgot;
};

struct RegistrationOptions {
    QString blockingNotice; // nobody can register, and why
    bool hasInviteCode = false;
    bool hasVerificationCode = false;
    QString information;
};

class RegistrationFields : public Localized<QWidget> {
    Q_OBJECT

public:
    explicit RegistrationFields(const RegistrationOptions& options, QWidget* parent = nullptr);

    // Those that the options do not ask for are absent.
    FormTextField* inviteCode = nullptr;
    VerificationCodeField* code = nullptr;
    PasswordField* newPassword = nullptr;

protected:
    void retranslate(const AppLocalizations& strings) override;
};

} // namespace vossik

// Text fields with a label and an icon, and the groups of them that the account forms are made of.
#pragma once

#include "ui/common/app_button.h"
#include "ui/common/localized.h"
#include "ui/common/panel.h"
#include "ui/common/text_label.h"

#include <QCheckBox>
#include <QLineEdit>
#include <QVariantAnimation>

class QHBoxLayout;
class QVBoxLayout;

namespace vossik {

// A line of text that can be shown as dots.
class MaskedTextField : public QLineEdit {
    Q_OBJECT

public:
    using QLineEdit::QLineEdit;

    void setObscured(bool isObscured) { setEchoMode(isObscured ? Password : Normal); }
};

// A field whose label moves up as soon as there is something to read below it.
class FormTextField : public QWidget {
    Q_OBJECT

public:
    enum class InputAction { next, done }; // what Enter does: go to the next field, or submit the form

    explicit FormTextField(Icon icon, const QString& label = {}, QWidget* parent = nullptr);

    MaskedTextField& editor() const { return *m_editor; }
    QString text() const { return m_editor->text(); }
    void setText(const QString& text) { m_editor->setText(text); }
    void setLabel(const QString& label);
    void setInputAction(InputAction action) { m_action = action; }
    // Marks the text as refused until it is changed.
    void setWrong(bool isWrong);
    void setTrailing(QWidget* trailing);

    QSize sizeHint() const override { return {280, 62}; }
    QSize minimumSizeHint() const override { return {160, 62}; }

Q_SIGNALS:
    void submitted();

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void floatLabel();

    Icon m_icon;
    QString m_label;
    MaskedTextField* m_editor;
    QHBoxLayout* m_row;
    InputAction m_action = InputAction::next;
    bool m_isWrong = false;
    QVariantAnimation m_float; // 0 the label stands in the field, 1 above the text
};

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
    RemarkBox(const QString& text, bool isBlocking, QWidget* parent = nullptr);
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

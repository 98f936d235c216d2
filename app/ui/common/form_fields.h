// The fields of the account forms.
#pragma once

#include "ui/common/localized.h"
#include "ui/common/panel.h"
#include "ui/common/text_fields.h"

namespace vossik {

class PasswordField : public Localized<FormTextField> {
    Q_OBJECT

public:
    explicit PasswordField(const UiText& label = &AppLocalizations::password, QWidget* parent = nullptr);

    // Shows the password in clear, or as dots.
    void setRevealed(bool isRevealed);

Q_SIGNALS:
    void revealed(bool isRevealed);

protected:
    void retranslate(const AppLocalizations& strings) override;

private:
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

} // namespace vossik

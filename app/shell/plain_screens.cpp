#include "shell/plain_screens.h"

#include "shell/client_services.h"
#include "ui/common/app_button.h"
#include "ui/common/error_display.h"
#include "ui/common/page_column.h"
#include "ui/common/text_fields.h"
#include "ui/common/text_label.h"

namespace vossik {

namespace {

class SignInScreen : public PageColumn {
public:
    SignInScreen(ClientServices& services, AuthGate& gate)
        : m_services(services)
        , m_gate(gate)
        , m_email(new FormTextField(UiText(u"邮箱", u"E-mail")))
        , m_password(new FormTextField(UiText(u"密码", u"Password")))
        , m_submit(new AppButton(ButtonKind::filled, {u"登录", u"Sign in"})) {
        setGreatestWidth(420);
        m_password->editor().setObscured(true);
        m_password->setInputAction(FormTextField::InputAction::done);
        for (QWidget* widget : std::initializer_list<QWidget*>{m_email, m_password, m_submit})
            add(widget);
        connect(m_submit, &AppButton::clicked, this, [this] { submit().detach(); });
        connect(m_password, &FormTextField::submitted, this, [this] { submit().detach(); });
    }
    TaskScope& taskScope() { return m_scope; }

private:
    ScopedTask submit() {
        const Busy busy(m_submit);
        try {
            co_await m_services.auth.login(m_email->text().trimmed(), m_password->text());
            m_gate.completeLogin().detach();
        } catch (const std::exception&) {
            showFailure(this, std::current_exception(), u"sign-in");
        }
    }

    ClientServices& m_services;
    AuthGate& m_gate;
    FormTextField* m_email;
    FormTextField* m_password;
    AppButton* m_submit;
    TaskScope m_scope;
};

} // namespace

QWidget* makeSignInScreen(ClientServices& services, AuthGate& gate) {
    return new SignInScreen(services, gate);
}

QWidget* makeAccountScreen(ClientServices& services, AuthGate& gate) {
    auto* page = new PageColumn;
    page->add(new TextLabel(appTextTheme::titleLarge, services.session.accountId()));
    auto* leave = new AppButton(ButtonKind::outlined, &AppLocalizations::logout);
    QObject::connect(leave, &AppButton::clicked, page, [&gate] { gate.logout().detach(); });
    page->add(leave);
    return page;
}

} // namespace vossik

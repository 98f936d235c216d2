// The sign-in screen in its views, with a service that does nothing.
#include "sheets.h"

#include "base/error.h"
#include "storage_in_memory.h"
#include "tests/support/plain_error_sources.h"
#include "ui/account/auth_screen.h"
#include "ui/common/app_button.h"
#include "ui/common/form_fields.h"

namespace vossik {

namespace {

// Builds the sign-in screen for the gallery in several states, one function per state, each
// returning a widget ready to show. An Example owns the services, hands them to the screen it
// makes, and goes when that screen is destroyed. States past the opening one are reached by
// filling the screen's own fields and clicking its own buttons, found by object name. The api and
// the QR login answer from fixed values.
class EmptyApi : public SignInApi {
public:
    Task<Json> login(QString, QString) override {
        // The co_return below is never reached, but it makes this a coroutine, so the error goes
        // to the task's promise instead of out of the call itself.
        throw StateError(QStringLiteral("The account or the password is wrong"));
        co_return Json();
    }
    Task<Json> registerAccount(Registration) override { co_return Json::object(); }
    Task<> sendVerifyCode(QString) override { co_return; }
    Task<> forgotPassword(QString, QString, QString) override { co_return; }
};

class StillQrLogin : public QrLogin {
public:
    // The callback is dropped, so nothing here ever reports a finished login; the state is set
    // before begin() returns.
    void begin(std::function<void()>) override { generate(); }
    void generate() override {
        m_state.set(
            {.content = QStringLiteral("tolvenarx://confirm-desktop?sid=7kQ2m9XcV4tB8nLrW3yZ6pHd1sFgJ0aE"
                                       "&airport=PGJCUXD_22SA3222G822&name=DESK&platform=windows"),
             .remainingSeconds = 172});
    }
    void cancel() override { m_state.set({}); }
    // Changes a copy of the current state, so the content from generate() stays while time and
    // outcome change.
    void expire() {
        QrLoginState state = m_state.value();
        state.remainingSeconds = 0;
        state.outcome = DesktopQrLoginStatusKind::expired;
        m_state.set(state);
    }
};

// Lives as long as its screen.
class Example : public QObject, private StorageInMemory {
public:
    Example() {
        AirportProfile profile;
        profile.branding.appName = QStringLiteral("Northwind");
        profile.features.isEmailVerificationRequired = true;
        m_airport.setConfig(profile);
    }

    AuthScreen* makeScreen(QWidget* window, const UiText& remark = {}) {
        auto* screen = new AuthScreen({.api = m_api,
                                       .qrLogin = qrLogin,
                                       .remembered = m_remembered,
                                       .airport = m_airport,
                                       .capabilities = m_capabilities,
                                       .clock = m_clock},
                                      remark, window);
        setErrorDisplay(*screen, m_errors);
        // The example has no parent, so this connection is what frees it. The signal is sent while
        // the screen's child widgets still exist, hence deleteLater and not an immediate delete.
        connect(screen, &QObject::destroyed, this, &QObject::deleteLater); // its parts go after that
        return screen;
    }

    StillQrLogin qrLogin;

private:
    // Both arguments belong to the base class, which is built before these members and destroyed
    // after them.
    RememberedCredentialsStore m_remembered{m_preferences, m_storage};
    AirportConfig m_airport;
    const Json m_capabilities{{"send_verify", true}, {"forget_password", true}};
    EmptyApi m_api;
    PlainErrorSources m_errorSources;
    ErrorDisplay m_errors{m_errorSources, m_clock, m_random};
};

// The named button must already exist, since the search result is used unchecked. Slots connected
// directly have run by the time this returns.
void press(QWidget* screen, const char16_t* name) {
    screen->findChild<QPushButton*>(QString::fromUtf16(name))->click();
}

} // namespace

QWidget* signInSheet(QWidget* window) {
    return (new Example)->makeScreen(window);
}

QWidget* signInAgainSheet(QWidget* window) {
    return (new Example)->makeScreen(window, &AppLocalizations::loggedInElsewhere);
}

QWidget* refusedSignInSheet(QWidget* window) {
    QWidget* screen = signInSheet(window);
    screen->findChild<FormTextField*>(QStringLiteral("auth_email_field"))
        ->setText(QStringLiteral("someone@example.com"));
    screen->findChild<FormTextField*>(QStringLiteral("auth_password_field"))
        ->setText(QStringLiteral("secret"));
    press(screen, u"auth_submit_button");
    return screen;
}

QWidget* registrationSheet(QWidget* window) {
    QWidget* screen = signInSheet(window);
    press(screen, u"auth_tab_register");
    return screen;
}

QWidget* resetPasswordSheet(QWidget* window) {
    QWidget* screen = signInSheet(window);
    press(screen, u"auth_forgot_password_button");
    return screen;
}

QWidget* qrLoginSheet(QWidget* window) {
    QWidget* screen = signInSheet(window);
    press(screen, u"auth_desktop_qr_button");
    return screen;
}

// Keeps the example at hand to reach its qrLogin. The order matters: a begin() or generate() after
// expire() would put back 172 seconds and a fresh state.
QWidget* expiredQrLoginSheet(QWidget* window) {
    auto* example = new Example;
    QWidget* screen = example->makeScreen(window);
    press(screen, u"auth_desktop_qr_button");
    example->qrLogin.expire();
    return screen;
}

} // namespace vossik

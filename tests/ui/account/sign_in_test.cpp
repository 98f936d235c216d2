/*
 * Tests the sign-in screen from its fields and buttons down to what it sends. open() starts a
 * client and puts a new AuthScreen on it, which talks either to the test service or to a
 * RecordingApi that notes the calls as text. A test then fills in fields, runs submit() and looks
 * at message(), signedIn or sent. A remembered account passes from one open() to the next through
 * what the clients store, so the order of the steps within a test matters.
 */
#include "base/files.h"
#include "tests/account/live_client.h"
#include "tests/support/refused_file.h"
#include "ui/account/auth_screen.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/form_fields.h"
#include "ui/common/notices.h"

#include <QCheckBox>

namespace vossik {

using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

// Notes what goes out, and takes it.
class RecordingApi final : public SignInApi {
public:
    Task<Json> login(QString account, QString password) override {
        sent += QStringLiteral("login %1|%2").arg(account, password);
        co_return Json::object();
    }
    Task<Json> registerAccount(Registration data) override {
        sent += QStringLiteral("register %1|%2|%3|%4")
                    .arg(data.email, data.password, data.emailCode, data.inviteCode);
        co_return Json::object();
    }
    Task<> sendVerifyCode(QString email) override {
        sent += QStringLiteral("code ") + email;
        co_return;
    }
    Task<> forgotPassword(QString email, QString emailCode, QString newPassword) override {
        sent += QStringLiteral("forgot %1|%2|%3").arg(email, emailCode, newPassword);
        co_return;
    }

    QStringList sent;
};

class NoQrLogin final : public QrLogin {
    void begin(std::function<void()>) override {}
    void generate() override {}
    void cancel() override {}
};

struct AuthScreenTest : LiveTest {
    // The screen of a client that has just started. Without `api` it talks to the service.
    void open(SignInApi* api = nullptr) {
        // The old screen works with the old client, so it must be gone, with what it left pending,
        // before start() puts a new client in its place.
        screen.reset();
        settle();
        client = start();
        // A RecordingApi comes with the fixture's clock, which stands until a test advances it;
        // against the service time runs by itself.
        screen = std::make_unique<AuthScreen>(
            SignInServices{.api = api ? *api : client->auth,
                           .qrLogin = qrLogin,
                           .remembered = remembered.emplace(client->preferences, client->storage),
                           .airport = client->airport,
                           .capabilities = client->session.capabilities(),
                           .clock = api ? static_cast<Clock&>(clock) : systemClock});
        QObject::connect(screen.get(), &AuthScreen::signedIn, [this] { ++signedIn; });
        showInLocale(*screen, {QStringLiteral("en"), {}});
        screen->show();
    }
    template <class T = FormTextField>
    T& part(const char16_t* name) {
        return *screen->findChild<T*>(QString::fromUtf16(name));
    }
    QCheckBox& remember() { return *screen->findChild<QCheckBox*>(); }
    VerificationCodeField& code() { return *screen->findChild<VerificationCodeField*>(); }
    void press(const char16_t* name) { part<QPushButton>(name).click(); }
    // Settles before moving the clock, so that a timer started by the press is there to be
    // advanced by the 100 ms. The wait for the busy state to end is for the service, which answers
    // in its own time.
    void submit() {
        press(u"auth_submit_button");
        settle();
        clock.advance(100ms);
        runUntil([this] { return !part<TappableSurface>(u"auth_submit_button").isBusy(); });
        settle();
    }
    // Asks isHidden() and not isVisible(), so a banner counts even while a parent of it is out of
    // sight. Without a banner the text is empty.
    QString message() {
        for (const Banner* banner : screen->findChildren<Banner*>())
            if (!banner->isHidden())
                return banner->findChild<TextLabel*>()->text();
        return {};
    }
    // Replaces the whole set: a feature the caller does not name falls back to its default. The
    // client must have a profile already, as current() is dereferenced.
    void setFeatures(AirportFeatures features) {
        AirportProfile profile = *client->airport.current();
        profile.features = features;
        client->airport.setConfig(profile);
    }

    SystemClock systemClock;
    NoQrLogin qrLogin;
    std::unique_ptr<LiveClient> client;
    std::optional<RememberedCredentialsStore> remembered;
    std::unique_ptr<AuthScreen> screen;
    int signedIn = 0;
};

} // namespace

TEST_F(AuthScreenTest, SignsInAndRemembersTheAccountInSecret) {
    open();
    settle();
    part(u"auth_email_field").setText(QStringLiteral(" first@example.com "));
    part(u"auth_password_field").setText(QStringLiteral("pass word 2"));
    remember().click();
    submit();
    EXPECT_EQ(signedIn, 0);
    EXPECT_TRUE(message().startsWith(QStringLiteral("Login refused."))) << message().toStdString();
    service.control({{"fault", "lost"}, {"for", "auth.login"}});
    submit();
    EXPECT_EQ(message(), QStringLiteral("The service did not answer. Try again."));

    part(u"auth_password_field").setText(QStringLiteral("pass word 1"));
    submit();
    EXPECT_EQ(signedIn, 1) << message().toStdString();
    EXPECT_FALSE(readFile(folder.filePath(QStringLiteral("preferences.json"))).contains("pass word 1"));

    open();
    settle();
    EXPECT_EQ(part(u"auth_email_field").text(), QStringLiteral("first@example.com"));
    EXPECT_EQ(part(u"auth_password_field").text(), QStringLiteral("pass word 1"));
    EXPECT_TRUE(remember().isChecked());

    open();
    // Typed before settle(), thus before the remembered account is filled in. That must then stay
    // away as a whole, password and check mark included.
    part(u"auth_email_field").setText(QStringLiteral("second@example.com"));
    settle();
    EXPECT_EQ(part(u"auth_email_field").text(), QStringLiteral("second@example.com"));
    EXPECT_EQ(part(u"auth_password_field").text(), QString());
    EXPECT_FALSE(remember().isChecked());

    part(u"auth_password_field").setText(QStringLiteral("pass word 1"));
    submit();
    EXPECT_EQ(signedIn, 2);
    // The last sign-in was without the check mark, so it has to wipe what the first one stored.
    open();
    settle();
    EXPECT_EQ(part(u"auth_email_field").text(), QString()) << "it was not asked to remember any more";
}

TEST_F(AuthScreenTest, LetsTheUserInAlthoughTheDiskDoesNotRememberHim) {
    RecordingApi api;
    open(&api);
    settle();
    part(u"auth_email_field").setText(QStringLiteral("a"));
    part(u"auth_password_field").setText(QStringLiteral("b"));
    remember().click();
    ASSERT_TRUE(refuseFile(folder.filePath(QStringLiteral("preferences.json"))));
    submit();
    EXPECT_EQ(signedIn, 1);
    EXPECT_NE(screen->findChild<FeedbackToast*>(), nullptr);
}

TEST_F(AuthScreenTest, DropsAPressThatAnEditFollowed) {
    RecordingApi api;
    open(&api);
    part(u"auth_email_field").setText(QStringLiteral("a"));
    part(u"auth_password_field").setText(QStringLiteral("b"));
    press(u"auth_submit_button");
    part(u"auth_password_field").setText(QStringLiteral("bc"));
    // The attempt begun with "b" runs out here and finds the form changed, and the press made by
    // submit() itself sends nothing either. The next submit() sends the password as it now reads,
    // "bc".
    submit();
    EXPECT_THAT(api.sent, ElementsAre());
    submit();
    EXPECT_THAT(api.sent, ElementsAre(QStringLiteral("login a|bc")));
}

TEST_F(AuthScreenTest, RegistersWithWhatTheAirportAsksFor) {
    RecordingApi api;
    open(&api);
    settle();
    press(u"auth_tab_register");
    // Marks for the writing direction, as a copied address may carry them, go together with the
    // spaces. The spaces of the password stay, for they may be part of it.
    part(u"auth_email_field").setText(QStringLiteral("\u202a a@b.c\u202c "));
    part(u"auth_password_field").setText(QStringLiteral(" secret "));
    submit();
    EXPECT_THAT(api.sent, ElementsAre(QStringLiteral("register a@b.c| secret ||")));

    setFeatures({.isEmailVerificationRequired = true});
    submit();
    EXPECT_EQ(message(), QStringLiteral("Please enter the verification code sent to your email."));
    // The first digit is the Arabic-Indic one, which has to go out as a plain 1.
    code().setText(QStringLiteral(" ١23456"));
    submit();
    EXPECT_EQ(api.sent.last(), QStringLiteral("register a@b.c| secret |123456|"));

    setFeatures({.isRecaptchaEnabled = true, .recaptchaSiteKey = QStringLiteral("key")});
    submit();
    // Still the two registrations from before: with reCAPTCHA on, this form sends nothing and
    // gives way.
    EXPECT_EQ(api.sent.size(), 2);
    EXPECT_FALSE(part(u"auth_password_field").isVisible());

    setFeatures({.isRegistrationEnabled = false});
    EXPECT_EQ(part<QPushButton>(u"auth_submit_button").text(), QStringLiteral("Login"));
}

TEST_F(AuthScreenTest, SetsANewPasswordWithACodeFromTheMail) {
    RecordingApi api;
    open(&api);
    settle();
    press(u"auth_forgot_password_button");
    part(u"auth_email_field").setText(QStringLiteral(" a@b.c "));
    QPushButton& send = *code().findChild<QPushButton*>();
    send.click();
    settle();
    EXPECT_EQ(send.text(), QStringLiteral("60s"));
    clock.advance(59s);
    // A click during the countdown sends nothing, as the single entry in sent proves further down.
    send.click();
    EXPECT_EQ(send.text(), QStringLiteral("1s"));
    clock.advance(1s);
    EXPECT_TRUE(send.isEnabled());

    submit();
    EXPECT_EQ(api.sent.size(), 1) << "the service would take it for a wish to get a code";
    code().setText(QStringLiteral("123456"));
    for (PasswordField* field : screen->findChildren<PasswordField*>())
        if (field->isVisible())
            field->setText(QStringLiteral("new secret"));
    submit();
    EXPECT_THAT(api.sent,
                ElementsAre(QStringLiteral("code a@b.c"), QStringLiteral("forgot a@b.c|123456|new secret")));
    EXPECT_TRUE(part(u"auth_password_field").isVisible());
    EXPECT_EQ(message(), QStringLiteral("Password reset. Log in with your new password."));

    client->session.setCapabilities({{"forget_password", true}}); // and no codes
    press(u"auth_forgot_password_button");
    // Without codes the address alone is sent, so the code and the password stay empty.
    submit();
    EXPECT_EQ(api.sent.last(), QStringLiteral("forgot a@b.c||"));
    EXPECT_EQ(message(), QStringLiteral("Check your e-mail for how to set a new password."));
}

} // namespace vossik

/*
 * Drives a DesktopQrPanel with a fake login and compares what the user can see with a table of
 * states. Each case sets a state, lets the event loop settle, gathers the visible labels of the QR
 * section and checks whether refreshing is possible. At the end come a press on refresh and the
 * end of the panel, which has to cancel the login.
 */
#include "ui/account/desktop_qr_panel.h"

#include "l10n/localization.h"
#include "tests/support/async.h"

#include <gmock/gmock.h>

namespace vossik {

namespace {

class FakeQrLogin final : public QrLogin {
public:
    // Opening a login counts as asking for a code, so codes holds the first code as well as those
    // from refreshing.
    void begin(std::function<void()>) override { generate(); }
    void generate() override { ++codes; }
    void cancel() override { isCancelled = true; }
    void set(QrLoginState state) { m_state.set(std::move(state)); }

    int codes = 0;
    bool isCancelled = false;
};

} // namespace

TEST(DesktopQrPanel, SaysWhatBecomesOfTheCode) {
    QWidget window;
    showInLocale(window, {QStringLiteral("en"), {}});
    FakeQrLogin login;
    auto* panel = new DesktopQrPanel(login, &window);
    window.show();
    auto* refresh = panel->findChild<QPushButton*>(QStringLiteral("auth_qr_refresh_button"));
    const QString content = QStringLiteral("code");
    const auto failure = std::make_exception_ptr(
        QrLoginFailure(QrLoginFailure::Kind::other, QStringLiteral("失败"), QStringLiteral("It failed.")));
    const struct {
        QrLoginState state;
        QStringList texts;
        // Taken by the cases that name no value; just generating and confirming lock the button.
        bool canRefresh = true;
    } cases[] = {
        {{.isGenerating = true}, {}, false},
        {{.content = content, .remainingSeconds = 9}, {QStringLiteral("QR valid for 9s")}},
        {{.content = content, .remainingSeconds = 8, .failure = failure},
         {QStringLiteral("QR valid for 8s"), QStringLiteral("It failed.")}},
        {{.content = content, .remainingSeconds = 7, .isConfirming = true},
         {QStringLiteral("QR valid for 7s"), QStringLiteral("Scanned — finishing login…")},
         false},
        {{.content = content, .outcome = DesktopQrLoginStatusKind::expired},
         {QStringLiteral("QR valid for 0s"), QStringLiteral("QR code expired — please refresh.")}},
    };
    for (const auto& c : cases) {
        login.set(c.state);
        settle();
        QStringList texts;
        for (const auto* label :
             panel->findChild<QWidget*>(QStringLiteral("auth_qr_section"))->findChildren<TextLabel*>())
            if (label->isVisible())
                texts += label->text();
        EXPECT_EQ(texts, c.texts) << texts.join(u'|').toStdString();
        EXPECT_EQ(refresh->isEnabled(), c.canRefresh);
    }
    refresh->click();
    EXPECT_EQ(login.codes, 2);
    // window was made before login and so ends after it. Left to its parent, the panel would still
    // be there when login is gone.
    delete panel;
    EXPECT_TRUE(login.isCancelled);
}

} // namespace vossik

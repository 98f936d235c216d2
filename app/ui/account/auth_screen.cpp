/*
 * Stacks the name of the app, an optional remark and the sign-in form in one column, and swaps the
 * form for a QR panel on request. Either of the two may finish the login, and both report it
 * through the same signedIn signal.
 */
#include "ui/account/auth_screen.h"

#include "base/text.h"
#include "ui/account/desktop_qr_panel.h"
#include "ui/account/sign_in_form.h"
#include "ui/common/form_fields.h"

#include <QVBoxLayout>

namespace vossik {

AuthScreen::AuthScreen(SignInServices services, const UiText& remark, QWidget* parent)
    : PageColumn(parent)
    , m_services(services)
    , m_above(new QSpacerItem(0, 0))
    , m_name(new TextLabel(appTextTheme::displayLarge))
    , m_form(new SignInForm(services))
    , m_airportChange(services.airport.listen([this](const AirportProfile&) { showName(); })) {
    m_name->setObjectName(QStringLiteral("auth_app_title"));
    m_name->setAlignment(Qt::AlignCenter);
    m_name->setMaximumLines(2);
    showName();
    setGreatestWidth(480);
    content().insertItem(0, m_above);
    add(m_name);
    if (!remark.isEmpty())
        add(new RemarkBox(remark, true));
    add(m_form);
    connect(m_form, &SignInForm::signedIn, this, &AuthScreen::signedIn);
    connect(m_form, &SignInForm::qrLoginRequested, this, &AuthScreen::showQrLogin);
}

// Above the middle, and where it stands it stays: a message that makes it taller has room below.
void AuthScreen::resizeEvent(QResizeEvent* event) {
    // A third of the spare height goes above the name: at a height of 860 that is (860 - 560) / 3
    // = 100, and at 560 or less it is 0.
    constexpr int usualHeight = 560;
    m_above->changeSize(0, std::max(0, (height() - usualHeight) / 3));
    PageColumn::resizeEvent(event);
}

void AuthScreen::showName() {
    const auto& profile = m_services.airport.current();
    // A missing profile and a name of nothing but blanks both end in the built-in name.
    const QString name = profile ? trimmed(profile->branding.appName) : QString();
    m_name->setText(name.isEmpty() ? QStringLiteral("vossik") : name);
}

void AuthScreen::showQrLogin() {
    auto* panel = new DesktopQrPanel(m_services.qrLogin);
    // The form is hidden, not deleted, so going back shows the same form again. The panel is made
    // anew at each request.
    m_form->hide();
    add(panel);
    panel->setFocus();
    connect(panel, &DesktopQrPanel::signedIn, this, &AuthScreen::signedIn);
    connect(panel, &DesktopQrPanel::backRequested, this, [this, panel] {
        panel->hide();
        // Deferred, because the panel is still sending the signal that led here. Until it is gone,
        // hide() keeps it out of sight.
        panel->deleteLater();
        m_form->show();
    });
}

} // namespace vossik

/*
 * Draws the state of a QR login: the code, how long it is valid, and what went wrong. The panel
 * keeps no login state of its own; QrLogin reports each change to showState(), which sets all the
 * widgets anew and leaves the line for problems to showProblem(). The constructor builds the
 * widgets, draws the present state and then begins the login. The destructor first stops listening
 * and then cancels.
 */
#include "ui/account/desktop_qr_panel.h"

#include "ui/common/error_display.h"

#include <QGraphicsOpacityEffect>
#include <QHBoxLayout>
#include <QVBoxLayout>

namespace vossik {

constexpr int boxSize = 220;
// Centred in the box, the code leaves (220 - 212) / 2 = 4 pixels free on each side.
constexpr int codeSize = 212;

DesktopQrPanel::DesktopQrPanel(QrLogin& login, QWidget* parent)
    : HoverLiftCard(18, parent)
    , m_login(login)
    , m_refresh(new AppButton(Icon::refresh, &AppLocalizations::refreshQrCode))
    , m_code(new QrCode(codeSize))
    , m_fading(new QGraphicsOpacityEffect(this))
    , m_noCode(new IconLabel(Icon::qrCode, 88, &AppPalette::textTertiary))
    , m_ring(new ProgressRing(36, 3))
    , m_validity(centredText(appTextTheme::labelMedium, {}))
    , m_confirming(centredText(appTextTheme::titleSmall, &AppLocalizations::qrScannedFinishingLogin))
    , m_problem(centredText({14, 500, 1.45, &AppPalette::danger}, {}))
    , m_change(login.observe([this](const QrLoginState& state) { showState(state); })) {
    setObjectName(QStringLiteral("auth_desktop_qr_panel"));
    setGlowing(false);
    auto* back = new AppButton(Icon::back, &AppLocalizations::backToLogin);
    back->setObjectName(QStringLiteral("auth_qr_back_button"));
    m_refresh->setObjectName(QStringLiteral("auth_qr_refresh_button"));
    m_validity->setObjectName(QStringLiteral("auth_qr_validity"));
    m_problem->setSelectable();
    m_fading->setOpacity(0.25);
    m_code->setGraphicsEffect(m_fading);
    // Focus given to the panel lands on the back button, so the keyboard can leave at once.
    // AuthScreen relies on this when it opens the panel.
    setFocusProxy(back);

    auto* header = new QHBoxLayout;
    header->setSpacing(8);
    header->addWidget(back);
    auto* title = centredText(appTextTheme::appBarTitle, &AppLocalizations::loginViaPhoneQr);
    title->setAlignment(Qt::AlignCenter);
    header->addWidget(title, 1);
    header->addWidget(m_refresh);

    auto* prompt = centredText(appTextTheme::dialogContent, &AppLocalizations::qrLoginInstructions);
    prompt->setObjectName(QStringLiteral("auth_qr_prompt"));
    prompt->setContentsMargins(12, 0, 12, 0);

    auto* box = new Panel([](const AppPalette& palette) {
        return Surface{.background = palette.raisedSurface, .border = palette.border, .radius = 16};
    });
    box->setObjectName(QStringLiteral("auth_qr_code_box"));
    box->setFixedSize(boxSize, boxSize);
    auto* boxLayout = new QVBoxLayout(box);
    boxLayout->setContentsMargins({});
    // The three share the middle of the box, and showState() lets exactly one of them be seen: the
    // ring while a code is generated, otherwise the code if there is one, or else the icon.
    for (QWidget* widget : std::initializer_list<QWidget*>{m_code, m_noCode, m_ring})
        boxLayout->addWidget(widget, 0, Qt::AlignCenter);

    auto* section = new QWidget;
    section->setObjectName(QStringLiteral("auth_qr_section"));
    auto* sectionLayout = new QVBoxLayout(section);
    sectionLayout->setContentsMargins({});
    sectionLayout->setSpacing(12);
    sectionLayout->addWidget(box, 0, Qt::AlignHCenter);
    for (QWidget* widget : {m_validity, m_confirming, m_problem})
        sectionLayout->addWidget(widget);

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(16, 16, 16, 24);
    column->setSpacing(16);
    column->addLayout(header);
    column->addWidget(prompt);
    column->addWidget(section);

    connect(back, &QPushButton::clicked, this, &DesktopQrPanel::backRequested);
    connect(m_refresh, &QPushButton::clicked, this, [this] { m_login.generate(); });
    // Draws the present state before the login begins, so the panel is right even if no change has
    // been reported yet.
    showState(m_login.state());
    m_login.begin([this] { Q_EMIT signedIn(); });
}

DesktopQrPanel::~DesktopQrPanel() {
    // The order matters: a change of state that cancel() sets off must not reach showState() while
    // the panel is being taken down.
    m_change = {};
    m_login.cancel();
}

void DesktopQrPanel::showState(const QrLoginState& state) {
    const bool hasCode = !state.content.isEmpty();
    // No new code can be asked for while one is on its way, or while a scanned one is being
    // confirmed.
    m_refresh->setEnabled(!state.isGenerating && !state.isConfirming);
    m_ring->setVisible(state.isGenerating);
    m_code->setVisible(hasCode && !state.isGenerating);
    m_noCode->setVisible(!hasCode && !state.isGenerating);
    m_code->setText(state.content);
    // The effect draws the code at a quarter of its opacity while enabled. Disabled, it leaves the
    // code at full strength.
    m_fading->setEnabled(state.outcome != DesktopQrLoginStatusKind::pending); // nobody need scan it any more
    m_validity->setVisible(hasCode);
    // The seconds are copied into the function, which turns them into words for the strings it is
    // given. It must not refer to the state, which belongs to the caller.
    m_validity->setText([seconds = state.remainingSeconds](const AppLocalizations& strings) {
        return strings.qrValidSeconds(seconds);
    });
    m_confirming->setVisible(state.isConfirming);
    showProblem(state);
}

// A failure goes before the outcome: as long as there is one, its message stands and the outcome
// is not looked at.
void DesktopQrPanel::showProblem(const QrLoginState& state) {
    if (state.failure) {
        // A poll that fails again for the same reason is told once.
        const QString failure = errorText(state.failure);
        // Compares the plain error text, because the shown message may carry a trace identifier
        // that differs from poll to poll. If three polls fail for the same reason, the first sets
        // the message and the other two leave it alone. A different reason replaces it.
        if (failure != std::exchange(m_shownFailure, failure))
            m_problem->setText(failureMessage(state));
        m_problem->show();
        return;
    }
    // Forgotten once a state comes without failure, so the same reason is told again if it returns
    // later.
    m_shownFailure.clear();
    m_problem->setVisible(state.outcome != DesktopQrLoginStatusKind::pending);
    switch (state.outcome) {
    case DesktopQrLoginStatusKind::pending:
    case DesktopQrLoginStatusKind::confirmed:
        m_problem->setText({});
        break;
    case DesktopQrLoginStatusKind::expired:
        m_problem->setText(&AppLocalizations::qrCodeExpired);
        break;
    case DesktopQrLoginStatusKind::consumed:
        m_problem->setText(&AppLocalizations::qrCodeAlreadyUsed);
        break;
    case DesktopQrLoginStatusKind::unknown:
        m_problem->setText(&AppLocalizations::qrLoginSessionInvalid);
        break;
    case DesktopQrLoginStatusKind::notFound:
        m_problem->setText(&AppLocalizations::qrLoginSessionNotFound);
        break;
    }
}

// Needs a state with a failure, since a null pointer must not be rethrown; showProblem() tests
// that before it calls. Rethrowing is how the type of the failure is found. A QrLoginFailure
// brings its own wording in both languages, while others are told after the step that failed.
QString DesktopQrPanel::failureMessage(const QrLoginState& state) const {
    constexpr QStringView scenario = u"desktop-qr-login";
    try {
        std::rethrow_exception(state.failure);
    } catch (const QrLoginFailure& failure) {
        return failureText(this, state.failure, scenario, UiText(failure.message(), failure.english));
    } catch (const std::exception&) {
        // Told by its own text, after what was tried.
    }
    const bool isGenerating = state.failedStep == QrLoginState::Step::generating;
    // A failure in the generating step reads "Couldn't generate the QR code: " followed by the
    // error text. Any other step counts as a failed login.
    const UiText tried = isGenerating ? UiText(u"生成登录二维码失败：", u"Couldn't generate the QR code: ")
                                      : UiText(u"桌面扫码登录失败：", u"QR login failed: ");
    return tried.in(this) + failureText(this, state.failure, scenario);
}

} // namespace vossik

/*
 * Asks for an account in one of three modes, signing in, registration or a new password, and sends
 * it. The fields are made once; showFields shows those that the mode, the airport's features and
 * the service's capabilities call for. submit waits for fillIn, which brings the remembered
 * account, then lets missing check the fields and send choose the request. m_edits counts what the
 * user changes, so that submit can tell whether the form is still what he confirmed. Answers and
 * failures end in showMessage, which keeps one box at a time, and a session ends in signedIn.
 */
#include "ui/account/sign_in_form.h"

#include "api/provider_selection.h"
#include "base/error_as.h"
#include "base/text.h"
#include "foundation/failures.h"
#include "ui/common/error_display.h"
#include "ui/common/latin_digits.h"
#include "ui/common/notices.h"

#include <QAccessible>
#include <QApplication>
#include <QClipboard>
#include <QVBoxLayout>

namespace vossik {

using namespace std::chrono_literals;

namespace {

const UiText recaptchaRefusal(
    u"此机场的注册需要 reCAPTCHA 验证，当前平台暂不支持，请使用 Android 或 macOS 客户端注册",
    u"Registration on this airport requires reCAPTCHA verification, which isn't supported on this platform. "
    u"Please register via the Android or macOS app.");

// These go on although the screen closes, and give false when the disk does not remember what it should.
Task<bool> signInAndRemember(SignInServices services, QString account, QString password, bool isRemembered) {
    // Stands outside the try, so a refused login reaches submit as a failure, while a failed save
    // merely turns the answer to false. The arguments are taken by value, as the form and its
    // fields may be gone before this ends.
    co_await services.api.login(account, password);
    try {
        co_await services.remembered.save(account, password, isRemembered);
        co_return true;
    } catch (const std::exception&) {
        // The user is signed in all the same.
    }
    co_return false;
}

// Stores nothing, so there is nothing to report as not remembered. The true lets submit treat it
// like a login: it emits signedIn next.
Task<bool> registerAccount(SignInServices services, SignInApi::Registration registration) {
    co_await services.api.registerAccount(registration);
    co_return true;
}

Task<bool> resetPassword(SignInServices services, QString account, QString code, QString newPassword) {
    co_await services.api.forgotPassword(account, code, newPassword);
    co_return true;
}

// What a failure means to somebody who signs in: he has no session yet that could have ended, and may try
// again as often as he likes.
std::optional<UiText> signInFailure(const std::exception_ptr& failure) {
    constexpr int notAuthenticated = 2002;
    // Here it is not known whether the request arrived, and trying again is harmless for a login.
    if (errorAs<HttpOutcomeUnknown>(failure) || errorAs<ApiRealityRequestUncertain>(failure))
        return UiText(u"服务器没有应答，请重试", u"The service did not answer. Try again.");
    const auto* refusal = errorAs<EncryptedHttpException>(failure);
    // Other refusals give nothing, and showFailure then keeps the general description.
    if (!refusal || refusal->code() != notAuthenticated)
        return std::nullopt;
    // The Chinese text is the service's own message; the English one is a fixed sentence.
    return UiText(QStringView(refusal->message()),
                  u"Login refused. Check your e-mail address and your password.");
}

AppButton* linkButton(const UiText& text) {
    auto* button = new AppButton(
        [](const AppTheme& theme) {
            ButtonStyle style = appButtonStyle(theme, ButtonKind::text);
            style.foreground = readableOnCard(theme.palette);
            style.padding = {8, 14};
            return style;
        },
        text);
    return button;
}

} // namespace

// makeRememberRow already uses m_remember, m_rememberText and m_forgot. C++ initializes members in
// the order in which the class declares them, so those three have to be declared before
// m_rememberRow.
SignInForm::SignInForm(const SignInServices& services, QWidget* parent)
    : HoverLiftCard(18, parent)
    , m_services(services)
    , m_tabs(new ChoiceGroup(ChoiceLook::segments))
    , m_account(new FormTextField(Icon::mail, &AppLocalizations::email))
    , m_inviteCode(new FormTextField(Icon::gift,
                                     [](const AppLocalizations& strings) {
                                         return strings.inviteCode() + QStringLiteral(" (") +
                                                strings.optional() + u')';
                                     }))
    , m_code(new VerificationCodeField)
    , m_password(new PasswordField)
    , m_newPassword(new PasswordField(&AppLocalizations::newPassword))
    , m_remember(new QCheckBox)
    , m_forgot(linkButton(&AppLocalizations::forgotPassword))
    , m_rememberRow(makeRememberRow())
    , m_refusal(new RemarkBox(recaptchaRefusal, true))
    , m_messages(new QVBoxLayout)
    , m_submit(new PrimaryActionButton(&AppLocalizations::login))
    , m_qrLogin(new AppButton(ButtonKind::outlined, &AppLocalizations::desktopQrLogin))
    , m_back(linkButton(&AppLocalizations::backToLogin))
    , m_airportChange(services.airport.listen([this](const AirportProfile&) { showFields(); })) {
    setObjectName(QStringLiteral("auth_card"));
    setGlowing(false);
    m_account->setObjectName(QStringLiteral("auth_email_field"));
    m_account->editor().setInputMethodHints(Qt::ImhEmailCharactersOnly | Qt::ImhNoAutoUppercase |
                                            Qt::ImhNoPredictiveText);
    m_password->setObjectName(QStringLiteral("auth_password_field"));
    m_submit->setObjectName(QStringLiteral("auth_submit_button"));
    m_qrLogin->setObjectName(QStringLiteral("auth_desktop_qr_button"));
    m_qrLogin->setIcon(Icon::qrCode, 18);

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(20, 20, 20, 20);
    column->setSpacing(12);
    for (QWidget* widget : std::initializer_list<QWidget*>{m_tabs, m_account, m_inviteCode, m_code})
        column->addWidget(widget);
    auto* passwords = new QVBoxLayout;
    passwords->setSpacing(2);
    for (QWidget* widget : std::initializer_list<QWidget*>{m_password, m_newPassword, m_rememberRow})
        passwords->addWidget(widget);
    column->addLayout(passwords);
    column->addWidget(m_refusal);
    column->addLayout(m_messages);
    for (QWidget* widget : std::initializer_list<QWidget*>{m_submit, m_qrLogin, m_back})
        column->addWidget(widget);
    // All the fields exist by now, and this gives them their first visibility.
    showFields();

    connect(m_tabs, &ChoiceGroup::chosen, this, [this](int tab) {
        setMode(tab == 0 ? AuthFormMode::signIn : AuthFormMode::registration);
        // Who walks the tabs by keyboard stays there.
        if (!window()->testAttribute(Qt::WA_KeyboardFocusChange))
            focusFirstEmptyField();
    });
    // What fillIn writes does not count, as it is not the user's doing. submit compares the count
    // from before its wait with the one after it.
    const auto edited = [this] { m_edits += m_isFillingIn ? 0 : 1; };
    connect(&m_account->editor(), &QLineEdit::textChanged, this, edited);
    connect(&m_password->editor(), &QLineEdit::textChanged, this, edited);
    // clicked comes from the user alone; setChecked in fillIn does not emit it. With toggled,
    // filling in would pass for a choice of the user.
    connect(m_remember, &QCheckBox::clicked, this, [this] {
        m_isRememberTouched = true;
        ++m_edits;
    });
    // The two fields follow each other, so a password that was made readable stays so when the
    // mode changes the field.
    connect(m_password, &PasswordField::revealed, m_newPassword, &PasswordField::setRevealed);
    connect(m_newPassword, &PasswordField::revealed, m_password, &PasswordField::setRevealed);
    for (FormTextField* field : std::initializer_list<FormTextField*>{m_account, m_password, m_newPassword})
        connect(field, &FormTextField::submitted, this, &SignInForm::submit);
    connect(m_submit, &QPushButton::clicked, this, &SignInForm::submit);
    connect(m_code, &VerificationCodeField::codeRequested, this, &SignInForm::sendCode);
    connect(m_qrLogin, &QPushButton::clicked, this, &SignInForm::qrLoginRequested);
    // The mode goes first, because it decides which fields are visible and so where the focus can
    // go.
    connect(m_forgot, &QPushButton::clicked, this, [this] {
        setMode(AuthFormMode::resetPassword);
        focusFirstEmptyField();
    });
    connect(m_back, &QPushButton::clicked, this, [this] {
        setMode(AuthFormMode::signIn);
        focusFirstEmptyField();
    });
    // Kept in a member, so that submit can wait for its end.
    m_filling = fillIn();
}

// Runs within the constructor's initializer list, before the body has set up anything.
QWidget* SignInForm::makeRememberRow() {
    m_forgot->setObjectName(QStringLiteral("auth_forgot_password_button"));
    m_remember->setMinimumHeight(48);
    m_remember->setCursor(Qt::PointingHandCursor);
    m_rememberText.set(&AppLocalizations::rememberAccount);
    auto* row = new QWidget;
    row->setObjectName(QStringLiteral("auth_remember_row"));
    auto* layout = new QHBoxLayout(row);
    layout->setContentsMargins({});
    layout->addWidget(m_remember);
    layout->addStretch();
    layout->addWidget(m_forgot);
    return row;
}

void SignInForm::showEvent(QShowEvent* event) {
    HoverLiftCard::showEvent(event);
    focusFirstEmptyField();
}

// --- What the form asks for ---

AirportFeatures SignInForm::features() const {
    // Until a profile is known, the defaults of AirportFeatures decide what is shown.
    const auto& profile = m_services.airport.current();
    return profile ? profile->features : AirportFeatures();
}

bool SignInForm::offers(const char* capability, QStringView action) const {
    // A list that is there decides alone: a capability that it does not name is not offered.
    // Without one, a legacy service is taken to offer everything, and any other is judged by what
    // its profile advertises.
    if (!m_services.capabilities.empty())
        return boolOf(member(m_services.capabilities, capability)).value_or(false);
    if (m_services.isLegacy)
        return true;
    // Nobody has signed in yet, so the panel has told nothing; the service's contract says what it takes.
    const auto& profile = m_services.airport.current();
    return profile && profile->providerApiSelection &&
           isIdentityMutationAdvertised(*profile->providerApiSelection, action);
}

void SignInForm::setMode(AuthFormMode mode) {
    if (mode == AuthFormMode::registration && !features().isRegistrationEnabled)
        return;
    // A change of mode counts as an edit, so a submit that is still waiting for fillIn sends
    // nothing. Setting the same mode again does not count, though it clears the message.
    m_edits += mode != m_mode ? 1 : 0;
    m_mode = mode;
    clearMessage();
    showFields();
}

void SignInForm::showFields() {
    const AirportFeatures features = this->features();
    // The profile may change while registration is open. setMode then calls this function again
    // with the sign-in mode, which does not meet the condition, so it ends there.
    if (m_mode == AuthFormMode::registration && !features.isRegistrationEnabled)
        return setMode(AuthFormMode::signIn);
    const bool isSignIn = m_mode == AuthFormMode::signIn;
    const bool isReset = m_mode == AuthFormMode::resetPassword;
    // Registration with reCAPTCHA leaves the address, the remark and a button that takes no press;
    // the other fields go.
    const bool isRefused = m_mode == AuthFormMode::registration && features.isRecaptchaEnabled;
    const bool isRegistration = m_mode == AuthFormMode::registration && !isRefused;
    // A reset has two forms. With a code by mail, the user enters the code and a new password
    // here. Without one, he gives just the address, and the mail tells him how to go on.
    const bool hasMailCode = isReset && offers("send_verify", u"auth.send_verify");

    const int tabs = features.isRegistrationEnabled ? 2 : 1;
    // The choices are set anew just when their number changes, since this runs at each change of
    // the mode or the profile. Without registration, first(1) leaves the login tab.
    if (m_tabs->count() != tabs) {
        QList<Choice> choices{
            {.title = &AppLocalizations::login, .key = QStringLiteral("auth_tab_login")},
            {.title = &AppLocalizations::register_, .key = QStringLiteral("auth_tab_register")}};
        m_tabs->setChoices(choices.first(tabs));
    }
    // A reset marks no tab. For the other two the mode's number is the tab's, so signIn has to
    // stay 0 and registration 1, as the handler of the tabs also expects.
    m_tabs->setCurrent(isReset ? -1 : int(m_mode));
    // The address is the last field in a reset without a code, so the keyboard offers to finish
    // there instead of going on.
    m_account->setInputAction(isReset && !hasMailCode ? FormTextField::InputAction::done
                                                      : FormTextField::InputAction::next);
    m_inviteCode->setVisible(isRegistration && features.isInvitationEnabled);
    m_code->setVisible(hasMailCode || (isRegistration && features.isEmailVerificationRequired));
    m_password->setVisible(isSignIn || isRegistration);
    m_newPassword->setVisible(hasMailCode);
    m_rememberRow->setVisible(isSignIn);
    // It sits in the row above it here, so outside the sign-in mode it is hidden whatever the
    // service offers.
    m_forgot->setVisible(offers("forget_password", u"auth.forget"));
    m_refusal->setVisible(isRefused);
    m_submit->setText(isSignIn  ? UiText(&AppLocalizations::login)
                      : isReset ? UiText(&AppLocalizations::resetPassword)
                                : UiText(&AppLocalizations::register_));
    m_submit->setEnabled(!isRefused);
    m_qrLogin->setVisible(isSignIn && !m_services.isLegacy);
    m_back->setVisible(isReset);
}

// Tries the fields from top to bottom and ends at the button when none is empty. The invite code
// is passed over, being optional. isVisibleTo asks about the form alone, so it also works while
// the window is not shown yet.
void SignInForm::focusFirstEmptyField() {
    for (FormTextField* field :
         std::initializer_list<FormTextField*>{m_account, m_code, m_password, m_newPassword})
        if (field->isVisibleTo(this) && field->text().isEmpty())
            return field->setFocus(Qt::OtherFocusReason);
    m_submit->setFocus(Qt::OtherFocusReason);
}

ScopedTask SignInForm::fillIn() {
    const auto known = co_await m_services.remembered.load();
    const QString typed = m_account->text();
    // The user may have typed during the load. Another address than the remembered one stops the
    // filling, so that a stored password is not put beside somebody else's account.
    if (!known || (!typed.isEmpty() && typed != known->account))
        co_return;
    // textChanged is emitted within setText, and there is no wait before the flag is taken back,
    // so it covers these changes and none of the user's.
    m_isFillingIn = true;
    // A box that the user has already clicked keeps his choice.
    if (!m_isRememberTouched)
        m_remember->setChecked(true);
    if (typed.isEmpty())
        m_account->setText(known->account);
    // A password typed in the meantime is kept. Where just the account was remembered, the field
    // stays empty.
    if (m_password->text().isEmpty())
        m_password->setText(known->password.value_or(QString()));
    m_isFillingIn = false;
    // Moves on from the address field, which has just been filled. If the user has gone elsewhere
    // or typed the address himself, the focus is left alone.
    if (m_account->editor().hasFocus() && typed.isEmpty())
        focusFirstEmptyField();
}

// --- What it sends ---

std::optional<UiText> SignInForm::missing() const {
    const AirportFeatures features = this->features();
    const bool isRegistration = m_mode == AuthFormMode::registration;
    // isHidden tells what showFields has set, even while the window around the form is not shown.
    // The field is there just for a reset with a code, so this also tells the two forms of the
    // reset apart.
    const bool setsPassword = !m_newPassword->isHidden();
    const bool needsCode = setsPassword || (isRegistration && features.isEmailVerificationRequired);
    if (account().isEmpty())
        return &AppLocalizations::enterEmailFirst;
    if (needsCode && trimmed(m_code->text()).isEmpty())
        return &AppLocalizations::enterEmailVerificationCode;
    // Comes before the question for a password, whose field is hidden in this case.
    if (isRegistration && features.isRecaptchaEnabled)
        return trimmed(features.recaptchaSiteKey).isEmpty()
                   ? UiText(&AppLocalizations::recaptchaConfigMissing)
                   : recaptchaRefusal;
    // A reset without a code needs the address and nothing else.
    const bool needsPassword = m_mode != AuthFormMode::resetPassword || setsPassword;
    if (needsPassword && (setsPassword ? m_newPassword : m_password)->text().isEmpty())
        return &AppLocalizations::enterPassword;
    return std::nullopt;
}

// Without the marks of its direction that an address may bring along when it is copied, and that nobody sees.
QString SignInForm::account() const {
    // The marks go first. A blank between a mark and the address is at the edge by then, and
    // trimming takes it too.
    return trimmed(m_account->text().removeIf([](QChar c) { return c.category() == QChar::Other_Format; }));
}

// Reads the fields when it is called and passes their values on, so later typing does not change
// the request. submit has let missing check them before.
Task<bool> SignInForm::send() const {
    const QString account = this->account();
    const QString code = withLatinDigits(trimmed(m_code->text()));
    switch (m_mode) {
    case AuthFormMode::signIn:
        return signInAndRemember(m_services, account, m_password->text(), m_remember->isChecked());
    case AuthFormMode::registration:
        // The code is sent just where the airport asks for it. Its field may still hold one from a
        // reset, though it is hidden now.
        return registerAccount(m_services,
                               {.email = account,
                                .password = m_password->text(),
                                .emailCode = features().isEmailVerificationRequired ? code : QString(),
                                .inviteCode = trimmed(m_inviteCode->text())});
    case AuthFormMode::resetPassword:
        break;
    }
    return resetPassword(m_services, account, code, m_newPassword->text());
}

ScopedTask SignInForm::submit() {
    // Return in a field gets here without the button, so the button's state is asked for: it is
    // off while registration is refused.
    if (!m_submit->isEnabled())
        co_return;
    // Lives until the coroutine ends, and so covers each of the early returns below.
    const Busy busy(m_submit);
    // Noted before the wait. If it was 3 and the user changes the tab while the stored account
    // loads, it is 4 afterwards and nothing goes out.
    const int edits = m_edits;
    co_await m_filling->end();
    // What would go out now is not what the user saw when he pressed.
    if (edits != m_edits)
        co_return;
    if (const auto text = missing()) {
        showMessage(*text);
        focusFirstEmptyField();
        co_return;
    }
    // Both are noted before the request, because the user can change the mode while it runs. The
    // answer has to be read as that of the mode it was sent in.
    const AuthFormMode mode = m_mode;
    const bool setsPassword = !m_newPassword->isHidden();
    clearMessage();
    // Keeps a second way of signing in from being started while this one runs.
    m_qrLogin->setEnabled(false);
    // The task is kept, as it is asked twice: first for its failure, which comes as a value
    // instead of being thrown, and after a success for its result.
    const Task<bool> sending = send();
    const std::exception_ptr failure = co_await sending.failure();
    m_qrLogin->setEnabled(true);
    if (failure) {
        showFailure(failure, mode == AuthFormMode::signIn         ? &AppLocalizations::login
                             : mode == AuthFormMode::registration ? &AppLocalizations::register_
                                                                  : &AppLocalizations::resetPassword);
    } else if (mode == AuthFormMode::resetPassword) {
        for (FormTextField* field : std::initializer_list<FormTextField*>{m_code, m_password, m_newPassword})
            field->setText({}); // also the password that is no longer good
        // Has to come before the message, because setMode clears whatever is shown. The fields are
        // emptied before, so the focus can go to the password afterwards.
        setMode(AuthFormMode::signIn);
        showMessage(setsPassword ? UiText(u"密码已重置，请使用新密码登录",
                                          u"Password reset. Log in with your new password.")
                                 : UiText(u"请求已发送，请按邮件中的说明设置新密码",
                                          u"Check your e-mail for how to set a new password."),
                    SnackBarKind::success);
        focusFirstEmptyField();
    } else {
        // False means that the session stands but was not stored. The user is told, and goes on
        // all the same.
        if (!co_await sending)
            showAppSnackBar(this,
                            {u"已登录，但账号和密码未能保存",
                             u"You are signed in, but your account and password could not be saved."},
                            SnackBarKind::warning);
        co_await m_services.clock.sleep(100ms);
        Q_EMIT signedIn();
    }
}

ScopedTask SignInForm::sendCode() {
    const QString account = this->account();
    // Writes the address back as it will be sent, so that what the user sees is what gets the
    // code. If this changes the text, it counts as an edit.
    m_account->setText(account);
    if (account.isEmpty()) {
        showMessage(&AppLocalizations::enterEmailFirst);
        m_account->setFocus();
        co_return;
    }
    clearMessage();
    m_code->setFocus(); // its button takes no press for a while
    m_code->setSending(true);
    // The failure is taken as a value, so the field leaves its sending state either way.
    const std::exception_ptr failure = co_await m_services.api.sendVerifyCode(account).failure();
    m_code->setSending(false);
    if (failure) {
        showFailure(failure, &AppLocalizations::sendVerificationCodeAlt, true);
        co_return;
    }
    // Starts after a success alone; a failed request can be repeated at once.
    countDown(60);
    showMessage(&AppLocalizations::verificationCodeSent, SnackBarKind::success);
}

// Each call shows its number and sets the timer for the next: 60, 59 and so on down to 0, which
// leaves an empty timer. Starting again replaces the timer that is running.
void SignInForm::countDown(int seconds) {
    m_code->setCountdown(seconds);
    m_countdown =
        seconds > 0 ? m_services.clock.after(1s, [this, seconds] { countDown(seconds - 1); }) : Timer();
}

// --- What it says ---

void SignInForm::clearMessage() {
    // takeAt hands over the item but not its widget, so each is deleted on its own. Items here
    // hold a widget, as showMessage adds nothing else. The widget goes later, since one of its
    // buttons may be what led here.
    while (QLayoutItem* item = m_messages->takeAt(0)) {
        item->widget()->hide();
        item->widget()->deleteLater();
        delete item;
    }
}

void SignInForm::showMessage(const UiText& message, SnackBarKind kind, const QString& details) {
    clearMessage();
    const QString text = message.in(this);
    const auto traceId = extractTraceId(text);
    // A message with a trace id is split: the id becomes the heading and the rest stands below it.
    // This text is fixed in the language of the moment, while a message without an id goes in as
    // it came.
    auto* box = traceId
                    ? new Banner(colorOf(kind), iconOf(kind),
                                 traceIdLabel(this) + QStringLiteral(": ") + *traceId, withoutTraceId(text))
                    : new Banner(colorOf(kind), iconOf(kind), message);
    AppButton* copy = nullptr;
    // Details of nothing but blanks get no button.
    if (!details.trimmed().isEmpty()) {
        copy = box->addAction({});
        copy->setIcon(Icon::copy, 18);
        copy->setName(&AppLocalizations::copyDiagnostics);
        connect(copy, &QPushButton::clicked, this, [this, details] {
            QGuiApplication::clipboard()->setText(details);
            showAppSnackBar(this, &AppLocalizations::copiedToClipboard, SnackBarKind::success);
        });
    }
    m_messages->addWidget(box);
    if (copy)
        setTabOrder(m_forgot, copy); // which is the last before the box
    // Sent when the box is in its place, so that a screen reader tells of it although the focus
    // stays where it was.
    QAccessibleEvent alert(box, QAccessible::Alert);
    QAccessible::updateAccessibility(&alert);
}

void SignInForm::showFailure(const std::exception_ptr& failure, const UiText& scenario,
                             bool withErrorPrefix) {
    UserVisibleError error = describeFailure(this, failure, scenario.in(this), withErrorPrefix);
    // While the form is signing in, the text for this case replaces the general one. That text has
    // no trace id of its own, so the id is added on a line below. The details for copying stay as
    // described.
    if (const auto text = m_mode == AuthFormMode::signIn ? signInFailure(failure) : std::nullopt)
        error.message = error.traceId.isEmpty() ? text->in(this)
                                                : text->in(this) + u'\n' + traceIdLabel(this) +
                                                      QStringLiteral(": ") + error.traceId;
    showMessage(error.message, SnackBarKind::error, error.details);
}

} // namespace vossik

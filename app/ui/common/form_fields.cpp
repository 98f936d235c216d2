/*
 * Provides a password field, a field for a verification code and a box for remarks. Both fields
 * put a button at their end and set its texts in retranslate, which they also call themselves when
 * their state changes. The code field only asks for a code through its signal; whoever handles
 * that reports progress back with setSending and setCountdown.
 */
#include "ui/common/form_fields.h"

#include <QHBoxLayout>

namespace vossik {

PasswordField::PasswordField(const UiText& label, QWidget* parent)
    : Localized(Icon::lock, label, parent)
    , m_eye(new AppButton(Icon::show, {})) {
    editor().setObscured(true);
    editor().setInputMethodHints(Qt::ImhHiddenText | Qt::ImhNoAutoUppercase | Qt::ImhNoPredictiveText);
    setInputAction(InputAction::done);
    setTrailing(m_eye);
    // The editor's echo mode is the only record of whether the password is shown, so there is no
    // second flag to keep in step.
    connect(m_eye, &QPushButton::clicked, this,
            [this] { setRevealed(editor().echoMode() != QLineEdit::Normal); });
}

void PasswordField::setRevealed(bool isRevealed) {
    // Without a change there is no signal either.
    if (isRevealed == (editor().echoMode() == QLineEdit::Normal))
        return;
    editor().setObscured(!isRevealed);
    // The strings may not be available yet, in which case the button's texts are left alone here.
    if (const AppLocalizations* strings = appStringsOf(this))
        retranslate(*strings);
    Q_EMIT revealed(isRevealed);
}

void PasswordField::retranslate(const AppLocalizations&) {
    const bool isVisible = editor().echoMode() == QLineEdit::Normal;
    // Icon and name tell what a press will do, not the present state: a visible password offers
    // hiding.
    m_eye->setIcon(isVisible ? Icon::hide : Icon::show);
    m_eye->setName(isVisible ? pickZhEn(this, QStringLiteral("隐藏密码"), QStringLiteral("Hide password"))
                             : pickZhEn(this, QStringLiteral("显示密码"), QStringLiteral("Show password")));
}

VerificationCodeField::VerificationCodeField(QWidget* parent)
    : Localized(Icon::code, QString(), parent)
    , m_send(new AppButton([](const AppTheme& theme) {
        ButtonStyle style = appButtonStyle(theme, ButtonKind::text);
        style.foreground = readableOnRaisedSurface(theme.palette);
        style.padding = {12, 12};
        style.fontWeight = 600;
        return style;
    })) {
    editor().setInputMethodHints(Qt::ImhNoAutoUppercase | Qt::ImhNoPredictiveText);
    setTrailing(m_send);
    connect(m_send, &QPushButton::clicked, this, &VerificationCodeField::codeRequested);
}

void VerificationCodeField::setSending(bool isSending) {
    m_isSending = isSending;
    refresh();
}

// There is no timer here, so the caller passes the remaining seconds each time they change. At 0
// or less the button can be pressed again.
void VerificationCodeField::setCountdown(int seconds) {
    m_countdown = seconds;
    refresh();
}

void VerificationCodeField::refresh() {
    if (const AppLocalizations* strings = appStringsOf(this))
        retranslate(*strings);
}

void VerificationCodeField::retranslate(const AppLocalizations& strings) {
    setLabel(strings.verificationCode());
    // Sending takes precedence over the countdown, and 42 seconds left show as "42s". The button
    // is enabled only when neither applies.
    m_send->setText(m_isSending       ? strings.sending()
                    : m_countdown > 0 ? QString::number(m_countdown) + u's'
                                      : strings.sendCode());
    m_send->setEnabled(!m_isSending && m_countdown <= 0);
    // The texts differ in width, so the layout has to ask for the button's size again.
    m_send->updateGeometry();
}

// A blocking remark is tinted with the danger colour and has the error icon, any other looks
// neutral.
RemarkBox::RemarkBox(const UiText& text, bool isBlocking, QWidget* parent)
    : Panel(
          [isBlocking](const AppPalette& palette) {
              return Surface{.background =
                                 isBlocking ? colorWithAlpha(palette.danger, 0.08) : palette.raisedSurface,
                             .border = isBlocking ? colorWithAlpha(palette.danger, 0.24) : palette.border,
                             .radius = 12};
          },
          parent) {
    const PaletteColor color = isBlocking ? PaletteColor(&AppPalette::danger) : readableOnRaisedSurface;
    auto* label = new TextLabel({13, 400, 1.4, &AppPalette::textSecondary}, text);
    label->setMaximumLines(0);
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(14, 14, 14, 14);
    row->setSpacing(10);
    // Aligned to the top, so that the icon stays beside the first line when the text wraps.
    row->addWidget(new IconLabel(isBlocking ? Icon::error : Icon::info, 18, color), 0, Qt::AlignTop);
    row->addWidget(label, 1);
}

} // namespace vossik

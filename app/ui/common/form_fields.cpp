#include "ui/common/form_fields.h"

#include <QVBoxLayout>

namespace vossik {

PasswordField::PasswordField(LabelText label, QWidget* parent)
    : Localized(Icon::lock, QString(), parent)
    , m_labelText(label)
    , m_eye(new AppButton(Icon::show, {})) {
    editor().setObscured(true);
    editor().setInputMethodHints(Qt::ImhHiddenText | Qt::ImhNoAutoUppercase | Qt::ImhNoPredictiveText);
    setInputAction(InputAction::done);
    setTrailing(m_eye);
    connect(m_eye, &QPushButton::clicked, this, [this] {
        editor().setObscured(editor().echoMode() == QLineEdit::Normal);
        if (const AppLocalizations* strings = appStringsOf(this))
            retranslate(*strings);
    });
}

void PasswordField::retranslate(const AppLocalizations& strings) {
    setLabel((strings.*m_labelText)());
    const bool isVisible = editor().echoMode() == QLineEdit::Normal;
    m_eye->setIcon(isVisible ? Icon::hide : Icon::show);
    m_eye->setName(isVisible ? pickZhEn(this, QStringLiteral("隐藏密码"), QStringLiteral("Hide password"))
                             : pickZhEn(this, QStringLiteral("显示密码"), QStringLiteral("Show password")));
}

VerificationCodeField::VerificationCodeField(QWidget* parent)
    : Localized(Icon::code, QString(), parent)
    , m_send(new AppButton([](const AppTheme& theme) {
        ButtonStyle style = buttonStyle(theme, ButtonKind::text);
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
    m_send->setText(m_isSending       ? strings.sending()
                    : m_countdown > 0 ? QString::number(m_countdown) + u's'
                                      : strings.sendCode());
    m_send->setEnabled(!m_isSending && m_countdown <= 0);
    m_send->updateGeometry();
}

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
    row->addWidget(new IconLabel(isBlocking ? Icon::error : Icon::info, 18, color), 0, Qt::AlignTop);
    row->addWidget(label, 1);
}

static QVBoxLayout* fieldColumn(QWidget* parent) {
    auto* column = new QVBoxLayout(parent);
    column->setContentsMargins({});
    column->setSpacing(16);
    return column;
}

ResetFields::ResetFields(QWidget* parent)
    : QWidget(parent)
    , code(new VerificationCodeField)
    , newPassword(new PasswordField(&AppLocalizations::newPassword)) {
    QVBoxLayout* column = fieldColumn(this);
    column->addWidget(code);
    column->addWidget(newPassword);
}

SignInFields::SignInFields(bool canResetPassword, QWidget* parent)
    : Localized(parent)
    , password(new PasswordField)
    , remember(new QCheckBox)
    , m_forgot(new AppButton([](const AppTheme& theme) {
        ButtonStyle style = buttonStyle(theme, ButtonKind::text);
        style.foreground = readableOnCard(theme.palette);
        style.padding = {8, 14};
        return style;
    })) {
    password->setObjectName(QStringLiteral("auth_password_field"));
    remember->setMinimumHeight(48);
    remember->setCursor(Qt::PointingHandCursor);
    m_forgot->setObjectName(QStringLiteral("auth_forgot_password_button"));
    connect(m_forgot, &QPushButton::clicked, this, &SignInFields::forgotPassword);

    auto* row = new QWidget;
    row->setObjectName(QStringLiteral("auth_remember_row"));
    auto* rowLayout = new QHBoxLayout(row);
    rowLayout->setContentsMargins({});
    rowLayout->addWidget(remember);
    rowLayout->addStretch();
    rowLayout->addWidget(m_forgot);
    m_forgot->setVisible(canResetPassword);
    QVBoxLayout* column = fieldColumn(this);
    column->addWidget(password);
    column->addWidget(row);
}

void SignInFields::retranslate(const AppLocalizations& strings) {
    remember->setText(strings.rememberAccount());
    m_forgot->setText(strings.forgotPassword());
}

RegistrationFields::RegistrationFields(const RegistrationOptions& options, QWidget* parent)
    : Localized(parent) {
    QVBoxLayout* column = fieldColumn(this);
    if (!options.blockingNotice.isEmpty()) {
        column->addWidget(new RemarkBox(options.blockingNotice, true));
        return;
    }
    if (options.hasInviteCode)
        column->addWidget(inviteCode = new FormTextField(Icon::gift));
    if (options.hasVerificationCode)
        column->addWidget(code = new VerificationCodeField);
    if (!options.information.isEmpty())
        column->addWidget(new RemarkBox(options.information, false));
    column->addWidget(newPassword = new PasswordField(&AppLocalizations::newPassword));
}

void RegistrationFields::retranslate(const AppLocalizations& strings) {
    if (inviteCode)
        inviteCode->setLabel(strings.inviteCode() + QStringLiteral(" (") + strings.optional() + u')');
}

} // namespace vossik

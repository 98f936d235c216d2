#include "ui/settings/debug_access_dialog.h"

#include "base/text.h"
#include "foundation/failures.h"
#include "ui/common/latin_digits.h"
#include "ui/common/text_label.h"

#include <QVBoxLayout>

namespace vossik {

UiText debugErrorText(const std::exception_ptr& failure) {
    QString text;
    try {
        std::rethrow_exception(failure);
    } catch (const ArgumentError&) {
        return {u"请输入 6 位验证码", u"Enter the 6-digit code."};
    } catch (const RequestScopeChanged&) {
        return {u"账户或机场已切换，请重新验证", u"Account or airport changed; verify again."};
    } catch (const EncryptedHttpException& refusal) {
        text = refusal.message();
        for (const QString& prefix :
             {QStringLiteral("Invalid parameters: "), QStringLiteral("EncryptedHttpException: ")})
            if (text.startsWith(prefix))
                text = trimmed(text.mid(prefix.size()));
    } catch (const std::exception&) {
        text = errorText(failure);
    }
    return text.isEmpty() ? UiText(u"2FA 验证失败", u"2FA verification failed.") : UiText(text);
}

DebugAccessDialog::DebugAccessDialog(Verify verify, std::function<void(Result)> close, QWidget* parent)
    : DialogSurface(parent)
    , m_verifyCode(std::move(verify))
    , m_close(std::move(close))
    , m_code(new FormTextField(Icon::code, {u"6 位验证码", u"6-digit code"}))
    , m_cancel(new DialogButton(&AppLocalizations::cancel))
    , m_verify(new DialogButton({u"验证", u"Verify"}, true)) {
    setObjectName(QStringLiteral("debug_access_dialog"));
    m_code->setObjectName(QStringLiteral("debug_access_code"));
    m_code->editor().setInputMethodHints(Qt::ImhDigitsOnly);
    m_code->setInputAction(FormTextField::InputAction::done);
    m_verify->setObjectName(QStringLiteral("debug_access_verify"));
    auto* about = new TextLabel(
        appTextTheme::dialogContent,
        {u"请输入当前 2FA 验证码以开启调试面板。", u"Enter the current 2FA code to unlock the debug panel."});
    about->setMaximumLines(0);

    QVBoxLayout& column = content();
    column.setSpacing(12);
    column.addWidget(new TextLabel(appTextTheme::dialogTitle, {u"验证调试权限", u"Verify debug access"}));
    column.addWidget(about);
    column.addWidget(m_code);
    setButtons({m_cancel, m_verify});
    connect(&m_code->editor(), &QLineEdit::textEdited, this, [this](const QString& text) {
        // A code that is pasted may come as "123 456".
        const QString digits = withLatinDigits(text).removeIf([](QChar c) { return !c.isDigit(); }).left(6);
        if (digits != text)
            m_code->setText(digits);
    });
    connect(m_code, &FormTextField::submitted, this, &DebugAccessDialog::submit);
    connect(m_verify, &QPushButton::clicked, this, &DebugAccessDialog::submit);
    connect(m_cancel, &QPushButton::clicked, this, [this] { m_close(std::nullopt); });
}

ScopedTask DebugAccessDialog::submit() {
    if (m_verify->isBusy())
        co_return;
    const Busy busy(m_verify), noWayOut(m_cancel);
    UiText refusal(u"验证码错误或已过期", u"The code is invalid or expired.");
    try {
        if (const Result grant = co_await m_verifyCode(m_code->text())) {
            m_close(grant);
            co_return;
        }
    } catch (const std::exception&) {
        refusal = debugErrorText(std::current_exception());
    }
    m_code->setMessage(refusal, true);
}

} // namespace vossik

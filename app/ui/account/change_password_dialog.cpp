/*
 * Asks for the current password and twice for the new one, and has the given function carry out
 * the change. submit() checks the fields, waits for the change and either asks to be closed or
 * shows a banner and stays open for another try. openPasswordChange() wraps the function in
 * changeAndTell(), which reports success in a notice. The flag isClosed, shared by those two,
 * decides where a failure is told: in the dialog while it is open, in a notice or not at all
 * afterwards.
 */
#include "ui/account/change_password_dialog.h"

#include "foundation/refusals.h"
#include "ui/common/error_display.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/form_fields.h"
#include "ui/common/notices.h"

#include <QAbstractScrollArea>
#include <QVBoxLayout>

namespace vossik {

// Compared with QString::size(), which counts UTF-16 units: a character outside the basic plane
// counts as two.
constexpr int shortestPassword = 6;

static const UiText title(u"修改密码", u"Change Password");

// Empty when the service has told that the password stays. It carries out the same change only once; an older
// one refuses it the second time, since the former password is no longer good.
static UiText unansweredChange(const std::exception_ptr& failure) {
    if (isUncertainOutcome(failure))
        return {u"服务器没有应答，密码可能已经修改。请用相同的密码再次确认；若提示当前密码错误，新密码可能已"
                u"经生效",
                u"The service did not answer, so your password may have changed already. Confirm the "
                u"same change again. If your current password is refused then, the new one may hold."};
    return {};
}

ChangePasswordDialog::ChangePasswordDialog(Change change, QWidget* parent)
    : DialogSurface(parent)
    , m_change(std::move(change))
    , m_current(new PasswordField({u"当前密码", u"Current Password"}))
    , m_next(new PasswordField(&AppLocalizations::newPassword))
    , m_confirmed(new PasswordField(&AppLocalizations::confirmPassword))
    , m_submit(new DialogButton(&AppLocalizations::confirm, true)) {
    setObjectName(QStringLiteral("change_password_dialog_surface"));
    // Relies on DialogSurface having made its scroll area by now, since the result is used without
    // a test.
    findChild<QAbstractScrollArea*>()->setObjectName(QStringLiteral("change_password_scroll"));
    auto* header = new DialogHeader(title);
    connect(header, &DialogHeader::closeRequested, this, [this] { Q_EMIT closeRequested(false); });
    auto* cancel = new DialogButton(&AppLocalizations::cancel);
    cancel->setObjectName(QStringLiteral("change_password_cancel"));
    connect(cancel, &QPushButton::clicked, this, [this] { Q_EMIT closeRequested(false); });
    m_submit->setObjectName(QStringLiteral("change_password_submit"));
    connect(m_submit, &QPushButton::clicked, this, &ChangePasswordDialog::submit);

    content().setSpacing(12);
    content().addWidget(header);
    for (PasswordField* field : {m_current, m_next, m_confirmed}) {
        content().addWidget(field);
        connect(field, &PasswordField::submitted, this, &ChangePasswordDialog::submit);
    }
    m_current->setInputAction(FormTextField::InputAction::next);
    m_next->setInputAction(FormTextField::InputAction::next);
    setButtons({cancel, m_submit});
}

// Goes through all the checks instead of stopping at the first, so the user sees what is wrong in
// every field at once. The later two skip empty fields, which keep the request to enter a
// password. With "abc" as the new password and "abd" as its repetition, one field is told that it
// is too short and the other that the two differ.
bool ChangePasswordDialog::check() {
    bool isValid = true;
    const auto refuse = [&isValid](PasswordField* field, const UiText& reason) {
        field->setMessage(reason, true);
        isValid = false;
    };
    for (PasswordField* field : {m_current, m_next, m_confirmed})
        if (field->text().isEmpty())
            refuse(field, &AppLocalizations::enterPassword);
    if (!m_next->text().isEmpty() && m_next->text().size() < shortestPassword)
        refuse(m_next, &AppLocalizations::passwordTooShort);
    if (!m_confirmed->text().isEmpty() && m_confirmed->text() != m_next->text())
        refuse(m_confirmed, &AppLocalizations::passwordsDoNotMatch);
    return isValid;
}

ScopedTask ChangePasswordDialog::submit() {
    // The fields can submit as well as the button, so a second request has to be stopped here
    // while the first one runs. The busy test comes first, and the messages of the fields stay as
    // they are then.
    if (m_submit->isBusy() || !check())
        co_return;
    const Busy busy(m_submit);
    // Takes away the banner of the last try and clears the pointer in one step, so that it never
    // points to a deleted banner. On the first try it is null, and deleting null does nothing.
    delete std::exchange(m_error, nullptr);
    // The failure comes back as a value instead of being thrown, and null means that the password
    // was changed.
    const std::exception_ptr failure = co_await m_change(m_current->text(), m_next->text()).failure();
    if (!failure) {
        Q_EMIT closeRequested(true);
        co_return;
    }
    m_error = new Banner(&AppPalette::danger, Icon::error,
                         failureText(this, failure, u"change-password", unansweredChange(failure)));
    // Index 0 is the header, so the banner stands between it and the first field.
    content().insertWidget(1, m_error);
}

// The user may have closed the dialog meanwhile, and must know which password holds.
static Task<> changeAndTell(QPointer<const QWidget> context, std::shared_ptr<const bool> isClosed,
                            ChangePasswordDialog::Change change, QString current, QString next) {
    try {
        co_await change(current, next);
    } catch (const std::exception&) {
        // While the dialog is open the failure goes on to submit(), which shows it in the banner.
        // Once it is closed, a notice is shown for an uncertain outcome alone; after a definite
        // refusal the old password still holds, and nothing is said.
        if (!*isClosed)
            throw;
        // He may be signed out by now, where he cannot confirm it again.
        if (context && isUncertainOutcome(std::current_exception()))
            showAppSnackBar(context,
                            {u"密码可能已经修改。若原密码无法登录，请使用新密码",
                             u"Your password may have changed. If the old one is refused, use the new one."},
                            SnackBarKind::warning);
        co_return;
    }
    if (context)
        showAppSnackBar(context, {u"密码已修改", u"Password changed"}, SnackBarKind::success);
}

Task<> openPasswordChange(const QWidget* context, ChangePasswordDialog::Change change) {
    // Shared, because a change may still be running when this function has ended, and
    // changeAndTell() reads the flag after its wait. It turns true once the dialog is done,
    // whether the user cancelled or the change succeeded.
    const auto isClosed = std::make_shared<bool>(false);
    co_await showAppDialog<bool>(context, [&](const std::function<void(bool)>& close) {
        // Notices are tied to the window instead of the widget that opened the dialog, which may
        // go earlier. The QPointer turns null when the window is deleted, and changeAndTell() then
        // shows nothing.
        auto* dialog = new ChangePasswordDialog([shown = QPointer<const QWidget>(context->window()), isClosed,
                                                 change](QString current, QString next) {
            return changeAndTell(shown, isClosed, change, std::move(current), std::move(next));
        });
        dialog->setAccessibleName(title.in(context));
        QObject::connect(dialog, &ChangePasswordDialog::closeRequested, dialog, close);
        return dialog;
    });
    *isClosed = true;
}

} // namespace vossik

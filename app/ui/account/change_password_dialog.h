// Changes the password of the account that is signed in.
#pragma once

#include "base/async/scoped_task.h"
#include "ui/common/app_button.h"
#include "ui/common/dialogs.h"

namespace vossik {

class Banner;
class PasswordField;

class ChangePasswordDialog : public DialogSurface {
    Q_OBJECT

public:
    // Ends when the service has the new password, or fails.
    using Change = std::function<Task<>(QString current, QString next)>;

    explicit ChangePasswordDialog(Change change, QWidget* parent = nullptr);

    TaskScope& taskScope() { return m_scope; }

Q_SIGNALS:
    void closeRequested(bool isChanged);

private:
    bool check();
    ScopedTask submit();

    const Change m_change;
    Banner* m_error = nullptr;
    PasswordField* m_current;
    PasswordField* m_next;
    PasswordField* m_confirmed;
    DialogButton* m_submit;
    TaskScope m_scope;
};

// Opens the dialog, and tells when the password was changed.
Task<> openPasswordChange(const QWidget* context, ChangePasswordDialog::Change change);

} // namespace vossik

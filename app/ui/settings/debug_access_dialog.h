// Asks for the code with which the service lets the user see the client's log.
#pragma once

#include "base/async/scoped_task.h"
#include "diagnostics/debug_access.h"
#include "ui/common/dialogs.h"
#include "ui/common/text_fields.h"

namespace vossik {

class DebugAccessDialog : public DialogSurface {
    Q_OBJECT

public:
    using Result = std::optional<DebugAccessGrant>;
    using Verify = std::function<Task<Result>(QString code)>;

    DebugAccessDialog(Verify verify, std::function<void(Result)> close, QWidget* parent = nullptr);

    TaskScope& taskScope() { return m_scope; }

private:
    ScopedTask submit();

    const Verify m_verifyCode;
    const std::function<void(Result)> m_close;
    FormTextField* m_code;
    AppButton* m_cancel;
    AppButton* m_verify;
    TaskScope m_scope;
};

// Why the service or the client refused.
UiText debugErrorText(const std::exception_ptr& failure);

} // namespace vossik

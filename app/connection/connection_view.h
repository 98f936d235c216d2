// What the connection needs of the window that shows it. The main page provides it for as long as it stands.
#pragma once

#include "base/async/task.h"
#include "l10n/ui_text.h"

namespace vossik {

class ConnectionView {
public:
    virtual ~ConnectionView() = default;

    enum class Notice { info, warning, error };
    // For a moment, above whatever page is open.
    virtual void showNotice(Notice kind, UiText text) = 0;

    struct Question {
        UiText title;
        UiText message;
        UiText confirmLabel;
        UiText cancelLabel;
    };
    // Whether the user confirms; without an answer it is a no.
    virtual Task<bool> askToConfirm(Question question) = 0;

    // The connection has ended: what the account has used is another number now.
    virtual void reloadUserData() = 0;
    // He may not connect as far as the client knows, but may have renewed his plan since. Asks the service,
    // and ends when it has answered or cannot be reached.
    virtual Task<> refreshAccess() = 0;
};

} // namespace vossik

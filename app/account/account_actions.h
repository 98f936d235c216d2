// The actions by which a session begins and ends.
#pragma once

#include "base/async/task.h"
#include "base/json.h"

namespace vossik {

class AccountActions {
public:
    virtual ~AccountActions() = default;

    // "auth.login", "auth.register", "auth.token_login" or "auth.logout", for the session generation in which
    // the caller began. Gives the data of the answer once the client has stored what it changes.
    virtual Task<Json> runIdentityAction(QString action, Json parameters, std::uint64_t generation) = 0;
};

} // namespace vossik

// What holds something of the signed-in account: nodes, rules, caches, pending reports.
#pragma once

#include "base/async/task.h"

namespace vossik {

class AccountBound {
public:
    virtual ~AccountBound() = default;
    // Forgets it, in memory and on the disk. Called when the user signs out or the airport changes.
    virtual Task<> leaveAccount() = 0;
};

} // namespace vossik

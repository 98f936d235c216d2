// What holds something of the signed-in account: nodes, rules, caches, a chat. It stands in one list, over
// which a sign-out goes, so that nobody finds the data of the account before.
#pragma once

#include "base/async/task.h"

#include <vector>

namespace vossik {

class AccountBound;

class AccountBoundList {
public:
    // Lets all of them forget the account, the newest first, also when one of them fails. Fails then with the
    // first failure.
    Task<> leaveAccount();

private:
    friend AccountBound;
    std::vector<AccountBound*> m_all;
};

class AccountBound {
public:
    AccountBound(const AccountBound&) = delete;
    AccountBound& operator=(const AccountBound&) = delete;
    // Forgets it, in memory and on the disk. Called when the user signs out, and before another one signs in.
    virtual Task<> leaveAccount() = 0;

protected:
    explicit AccountBound(AccountBoundList& all);
    virtual ~AccountBound();

private:
    AccountBoundList& m_list;
};

} // namespace vossik

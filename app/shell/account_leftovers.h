// What is kept of an account goes with it, also when the client ends in the middle of that.
#pragma once

#include "base/async/task.h"

namespace vossik {

struct ClientServices;

// Before the session goes: from then on each start looks whether something is left.
Task<> beginLeavingAccount(ClientServices* services);
bool isAccountDataLeft(const ClientServices& services);
// Fails as AccountBoundList does; then something may still be left.
Task<> clearAccountData(ClientServices* services);
// Somebody is signed in: what is stored from now on is his, also when not all could be cleared before.
Task<> endLeavingAccount(ClientServices* services);

} // namespace vossik

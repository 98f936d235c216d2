// Turns the encrypted log on for a user whom the service lets do so.
#pragma once

#include "foundation/debug_log.h"
#include "foundation/service_calls.h"
#include "identity/request_scope.h"

namespace vossik {

// What the service grants for a code, to the account and at the airport of that moment.
struct DebugAccessGrant {
    RequestScope scope;
    QString token;
    std::chrono::milliseconds duration;
};

// None when the code is wrong or has expired. Fails as `ServiceCalls` does, and with an ArgumentError for
// what is no code.
Task<std::optional<DebugAccessGrant>> verifyDebugCode(ServiceCalls& service, RequestScope scope,
                                                      QString code);
// Fails with a StateError when the grant does not hold any more.
void openDebugLog(DebugLog& log, const Clock& clock, const DebugAccessGrant& grant);

} // namespace vossik

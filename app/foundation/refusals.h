// What the failure of a call says about the session, and about what was asked.
#pragma once

#include "foundation/failures.h"

namespace vossik {

// The service itself refused, in an answer that it sealed. Anybody on the way can make every other failure.
bool isSealedRefusal(const EncryptedHttpException& error);

// The service no longer takes this session or this device.
bool endsSession(const EncryptedHttpException& error);

// Whether a change that failed like this may have been carried out all the same, or still be. All else that
// fails has not left this machine, or is the service's refusal.
bool isUncertainOutcome(const std::exception_ptr& failure);

// The account or the airport changed meanwhile, so that nobody waits for the result any more.
bool isCancellation(const std::exception_ptr& failure);

// What the service said when it ended the session.
struct SessionEnd {
    std::int64_t code = 0;
    QString message;

    // The device was removed, or another one has taken its place.
    bool isDeviceRefused() const { return code == deviceRefused; }
    static constexpr std::int64_t deviceRefused = 3002;
};
// None when the session goes on.
std::optional<SessionEnd> sessionEndIn(const EncryptedHttpException& error);

} // namespace vossik

#include "foundation/refusals.h"

namespace vossik {

bool isSealedRefusal(const EncryptedHttpException& error) {
    return error.isBusinessError && !error.isClockFailure && !error.isIntegrityFailure;
}

bool endsSession(const EncryptedHttpException& error) {
    return isSealedRefusal(error) &&
           (error.code() == 2002 || error.code() == SessionEnd::deviceRefused || error.code() == 3003);
}

std::optional<SessionEnd> sessionEndIn(const EncryptedHttpException& error) {
    return endsSession(error) ? std::optional(SessionEnd{error.code(), error.message()}) : std::nullopt;
}

} // namespace vossik

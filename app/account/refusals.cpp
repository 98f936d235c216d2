/*
 * Judges a failure by its flags before its code: the three session-ending codes count only in a
 * sealed refusal.
 */
#include "account/refusals.h"

namespace vossik {

bool isSealedRefusal(const EncryptedHttpException& error) {
    return error.isBusinessError && !error.isClockFailure && !error.isIntegrityFailure;
}

bool endsSession(const EncryptedHttpException& error) {
    return isSealedRefusal(error) && (error.code() == 2002 || error.code() == 3002 || error.code() == 3003);
}

} // namespace vossik

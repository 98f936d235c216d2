#include "foundation/refusals.h"

#include "base/error_as.h"

namespace vossik {

bool isSealedRefusal(const EncryptedHttpException& error) {
    return error.isBusinessError && !error.isClockFailure && !error.isIntegrityFailure;
}

bool endsSession(const EncryptedHttpException& error) {
    return isSealedRefusal(error) &&
           (error.code() == 2002 || error.code() == SessionEnd::deviceRefused || error.code() == 3003);
}

bool isOutcomeUnknown(const std::exception_ptr& failure) {
    constexpr int stillAtWork = 4091;
    if (const auto* refusal = errorAs<EncryptedHttpException>(failure))
        return refusal->httpStatus.value_or(0) >= 500 || refusal->code() == stillAtWork ||
               refusal->isIntegrityFailure || refusal->isClockFailure;
    return errorAs<HttpOutcomeUnknown>(failure) || errorAs<ApiRealityRequestUncertain>(failure) ||
           errorAs<RequestScopeChanged>(failure) || errorAs<SessionGenerationChanged>(failure);
}

std::optional<SessionEnd> sessionEndIn(const EncryptedHttpException& error) {
    return endsSession(error) ? std::optional(SessionEnd{error.code(), error.message()}) : std::nullopt;
}

} // namespace vossik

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

bool isUncertainOutcome(const std::exception_ptr& failure) {
    const QString text = errorText(failure);
    if (text.contains(u"操作结果未知") || text.contains(u"请勿重复提交"))
        return true;
    // A status comes from a gateway, which may have passed the request on. An answer without a code, which
    // counts as a negative one, says nothing.
    if (const auto* refusal = errorAs<EncryptedHttpException>(failure))
        return refusal->httpStatus || refusal->code() == EncryptedHttpException::stillAtWork ||
               refusal->code() < 0 || refusal->isIntegrityFailure || refusal->isClockFailure;
    // The core also refuses answers, to what has been carried out.
    if (const auto* refusal = errorAs<ProviderV3ContractIncompatibility>(failure))
        return refusal->message() != u"client_v3_action_unsupported";
    return errorAs<HttpOutcomeUnknown>(failure) || errorAs<ApiRealityRequestUncertain>(failure) ||
           isCancellation(failure);
}

bool isCancellation(const std::exception_ptr& failure) {
    return errorAs<RequestScopeChanged>(failure) || errorAs<SessionGenerationChanged>(failure);
}

std::optional<SessionEnd> sessionEndIn(const EncryptedHttpException& error) {
    return endsSession(error) ? std::optional(SessionEnd{error.code(), error.message()}) : std::nullopt;
}

} // namespace vossik

/*
 * Sends a sign-in or sign-out to the service and commits the outcome to the client's identity only
 * once the request has returned. The session generation is checked first, so a caller from an
 * earlier session is turned away with nothing sent, and if the request throws, neither commit
 * runs.
 */
#include "account/legacy_account_actions.h"

#include "base/text.h"
#include "foundation/failures.h"
#include "identity/account_identifier.h"

namespace vossik {

static SignedInAccount accountIn(const Json& data) {
    const QString token = trimmed(textOf(member(data, "s")).value_or(QString()));
    if (token.isEmpty())
        throw FormatError(QStringLiteral("authentication response did not contain a session token"));
    const Json* user = member(data, "u");
    if (!user || !user->is_object())
        throw FormatError(QStringLiteral("authentication response did not contain user information"));
    const QString owner = accountIdOf(*user);
    if (owner.isEmpty())
        throw FormatError(QStringLiteral("authentication response did not contain a stable user identity"));
    // A blank credential counts as none; any other is kept untrimmed, unlike the token.
    std::optional<QString> credential = textOf(member(data, "refresh_credential"));
    if (credential && trimmedView(*credential).isEmpty())
        credential.reset();
    return {owner, token, credential};
}

Task<Json> LegacyAccountActions::runIdentityAction(QString action, Json parameters,
                                                   std::uint64_t generation) {
    const RequestScope current(m_session, m_airport);
    if (current.sessionGeneration() != generation)
        throw SessionGenerationChanged();
    const bool isLogout = action == u"auth.logout";
    // With no token there is no session to end, so the answer is an empty object without a
    // request.
    if (isLogout && !co_await m_identity.readSessionToken())
        co_return Json::object();
    const Json data = co_await m_calls.request(action, parameters);
    if (isLogout)
        co_await m_identity.commitSignOut(current);
    else
        co_await m_identity.commitSignIn(current, accountIn(data));
    co_return data;
}

} // namespace vossik

/*
 * Carries out sign-ins and sign-outs so that an attempt cut short can be taken up again. Each is
 * written down as a journal entry before it is sent, and the entry's id and time go with the
 * request, so a repeat bears the same ones. The result is committed together with that id, and
 * only afterwards is the entry removed. An entry found later is therefore either settled, still
 * open, or made for something else. A sign-out that did not reach the service stays behind as such
 * an entry and is sent before the next sign-in.
 */
#include "account/identity_actions.h"

#include "api/encrypted_http_client.h"
#include "foundation/crypto.h"
#include "foundation/identifiers.h"
#include "foundation/refusals.h"
#include "identity/account_identifier.h"

#include <algorithm>
#include <array>

namespace vossik {

namespace {

const QString logoutAction = QStringLiteral("auth.logout");

// After these a repeat cannot succeed.
bool isFinal(const EncryptedHttpException& error) {
    constexpr std::array<std::int64_t, 5> codes = {2001, 2002, 4001, 4003, 4100};
    // The same number outside a sealed refusal does not count as final.
    return isSealedRefusal(error) && std::ranges::find(codes, error.code()) != codes.end();
}

SignedInAccount accountIn(const Json& data) {
    constexpr qsizetype longestToken = 4096;
    const QString token = textOf(member(data, "s")).value_or(QString());
    const std::optional<QString> credential = textOf(member(data, "refresh_credential"));
    const Json* user = member(data, "u");
    // isRefreshCredential() gets the optional itself and so decides about a missing credential
    // too.
    if (token.isEmpty() || token.size() > longestToken || !isRefreshCredential(credential) || !user ||
        !user->is_object())
        throw FormatError(QStringLiteral("incomplete V3 authentication credentials"));
    const QString owner = accountIdOf(*user);
    // Like the error above, this is thrown before the sign-in is committed. perform() does not
    // catch it, so the journal entry stays and the same request would go out again under its id.
    if (owner.isEmpty())
        throw FormatError(QStringLiteral("authentication response did not contain a stable user identity"));
    return {owner, token, credential};
}

} // namespace

IdentityActions::IdentityActions(ClientIdentity& identity, IdentityStorage& storage, SealedQuery& service,
                                 const SessionGeneration& session, const AirportConfig& airport, Clock& clock,
                                 RandomSource& random, LogLine log)
    : m_identity(identity)
    , m_storage(storage)
    , m_service(service)
    , m_session(session)
    , m_airport(airport)
    , m_clock(clock)
    , m_random(random)
    , m_log(std::move(log)) {}

Task<Json> IdentityActions::runIdentityAction(QString action, Json parameters, std::uint64_t generation) {
    const ActionDescriptor* descriptor = actionDescriptor(key(action));
    if (!descriptor || descriptor->effectClass != EffectClass::signIn)
        throw ArgumentError(QStringLiteral("unsupported identity action"));
    co_return co_await m_actions.add(
        [this, action, parameters, generation] { return runNow(action, parameters, generation); });
}

Task<Json> IdentityActions::runNow(QString action, Json parameters, std::uint64_t generation) {
    const RequestScope current(m_session, m_airport);
    // The generation is the caller's, and the session may have changed before the action got its
    // turn.
    if (current.sessionGeneration() != generation)
        throw SessionGenerationChanged();
    if (!m_airport.serviceOrigin())
        throw StateError(QStringLiteral("V3 identity scope unavailable"));
    // A sign-out is written down before perform() asks for a key, which may fail. Any other action
    // first delivers a sign-out that was left over.
    if (action == logoutAction)
        co_await noteLogout(current);
    else
        co_await finishLogout(current);
    co_return co_await perform(action, parameters, current);
}

Task<> IdentityActions::finishLogout() {
    // The scope is made when the lambda runs, so it belongs to the session of that moment and not
    // to that of the call.
    return m_actions.add([this] { return finishLogout(RequestScope(m_session, m_airport)); });
}

// Written down under the key that there is: a new one may not be had, and the session must end all the same.
Task<> IdentityActions::noteLogout(RequestScope current) {
    const std::optional<KeyBundle> bundle = co_await m_identity.readSessionBundle();
    if (!bundle || !bundle->sessionToken)
        co_return;
    const Attempt attempt{.action = logoutAction,
                          .parameters = Json::object(),
                          .session = *bundle->sessionToken,
                          .owner = bundle->accountOwner,
                          .key = bundle->key};
    const DeviceScope scope = co_await m_identity.deviceScope();
    current.ensureCurrent();
    // Called for its clearing, not for its answer: an entry left by another request would make
    // journal() throw.
    co_await findStoredAnswer(attempt, bundle, scope);
    // perform() meets this entry again. If key and parameters are the same, the fingerprint
    // matches and the id written here is the one sent.
    co_await journal(attempt, scope);
}

// The user signed out while the service could not be told.
Task<> IdentityActions::finishLogout(RequestScope current) {
    const std::optional<KeyBundle> bundle = co_await m_identity.readSessionBundle();
    const std::optional<Json> entry = co_await m_storage.readScopedIdentityEntry(
        IdentitySlot::authOperations, co_await m_identity.deviceScope());
    current.ensureCurrent();
    // A token in the bundle means that the account is still signed in here, so there is no
    // sign-out to make up for. The owner has to match as well, even if the entry is a sign-out.
    if (!bundle || bundle->sessionToken || !entry || textOf(member(*entry, "action")) != logoutAction ||
        textOf(member(*entry, "owner")) != bundle->accountOwner)
        co_return;
    // A sealed refusal gives the entry up at once. Any other EncryptedHttpException is thrown on
    // the first time, which holds up the sign-in; the second time in a row m_hasLogoutFailed is
    // already set, and the entry is given up too.
    try {
        co_await perform(logoutAction, Json::object(), current);
        m_hasLogoutFailed = false;
        co_return;
    } catch (const EncryptedHttpException& error) {
        // Whatever is out of order there may pass until the user tries again.
        if (!isSealedRefusal(error) && !std::exchange(m_hasLogoutFailed, true))
            throw;
    }
    m_hasLogoutFailed = false;
    // Whatever the service has against it, it must not keep the user from signing in.
    co_await forget(co_await m_identity.deviceScope(), *entry);
}

Task<Json> IdentityActions::perform(QString action, Json parameters, RequestScope current) {
    // Two rounds at most: the second comes only after the service refused the key and another one
    // was obtained.
    for (bool isRepeat = false;; isRepeat = true) {
        Attempt attempt{
            .action = action, .parameters = parameters, .key = co_await m_identity.ensureIdentityKey()};
        const DeviceScope scope = co_await m_identity.deviceScope();
        const std::optional<KeyBundle> bundle = co_await m_identity.readSessionBundle();
        std::optional<Json> entry =
            co_await m_storage.readScopedIdentityEntry(IdentitySlot::authOperations, scope);
        current.ensureCurrent();
        attempt.owner = bundle ? bundle->accountOwner : QString();
        if (action == logoutAction) {
            // While signed in, the session is that of the bundle; after a local sign-out it
            // survives only in the entry. With neither there is nothing to end, and the answer is
            // an empty object.
            if (bundle && bundle->sessionToken)
                attempt.session = *bundle->sessionToken;
            else if (entry && textOf(member(*entry, "action")) == logoutAction)
                attempt.session = entry->value("session", Json());
            else
                co_return Json::object();
        }
        // Must follow the lines that take the session from the entry. Under a new key this call
        // drops the old entry, and journal() then writes one with the session saved above.
        if (const std::optional<Json> answer = co_await findStoredAnswer(attempt, bundle, scope))
            co_return *answer;
        // This may be the entry of an earlier try, whose id and time are then used instead of new
        // ones.
        entry = co_await journal(attempt, scope);
        current.ensureCurrent();

        // A handler may not contain co_await, so the refusal is carried out of it and dealt with
        // below.
        std::optional<EncryptedHttpException> refusal;
        try {
            const Json data = co_await send(attempt, *entry);
            current.ensureCurrent();
            // Commit first, then forget. If the client ends between the two, findStoredAnswer()
            // recognises the id in the bundle and returns the stored data; the other way round,
            // the answer would be lost.
            co_await store(attempt, *entry, data, current);
            co_await forget(scope, *entry);
            co_return data;
        } catch (const EncryptedHttpException& error) {
            refusal = error;
        }
        current.ensureCurrent();
        if (refusesKey(refusal->code()) && !isRepeat) {
            // Another round only makes sense with another key. If the id is still the same, the
            // refusal goes to the caller.
            if (co_await replaceKey() && (co_await m_identity.ensureIdentityKey()).id != attempt.key.id)
                continue;
        } else if (isFinal(*refusal) ||
                   refusal->settles(*textOf(member(*entry, "id")), *intOf(member(*entry, "created_at")))) {
            // Nothing is open any more, so the next try gets a new id. After other refusals the
            // entry stays, and a repeat of the same request bears its id.
            co_await forget(scope, *entry);
        }
        throw EncryptedHttpException(*refusal);
    }
}

Task<bool> IdentityActions::replaceKey() {
    const DeviceScope scope = co_await m_identity.deviceScope();
    // The entry names the key it was made with and could not match under a new one.
    co_await m_storage.change(IdentitySlot::authOperations, scope, [](std::optional<Json>& entry) {
        // A session that the service must still end can be ended under any key.
        if (entry && textOf(member(*entry, "action")) != logoutAction)
            entry.reset();
    });
    try {
        co_await m_identity.ensureIdentityKey(true);
        co_return true;
    } catch (const Error& error) {
        // Only logged, so that the caller of perform() gets the service's refusal and not this
        // error.
        m_log(QStringLiteral("[KeyManager] Failed to refresh key: ") + error.text());
    }
    co_return false;
}

Task<> IdentityActions::revoke(QString sessionToken) {
    const Attempt attempt{.action = logoutAction,
                          .parameters = Json::object(),
                          .session = sessionToken,
                          .key = co_await m_identity.ensureIdentityKey()};
    // Goes past the journal: id and time are made for this one sending, an open entry is left
    // alone, and a failure goes to the caller without being noted for later.
    co_await send(attempt, {{"id", randomUuid(m_random)}, {"created_at", unixSeconds(m_clock.now())}});
}

QString IdentityActions::Attempt::fingerprint() const {
    // The entry holds this keyed digest and not the parameters themselves. Another action,
    // parameter, session or key gives another digest; the owner is not part of it and is compared
    // separately.
    const QByteArray text = jsonBytes(Json::array({action, parameters, session}));
    return QString::fromLatin1(CryptoService::hmacSha256(text, key.bytes).toHex());
}

// What the client stored before it could forget the attempt. Removes an entry that is settled or was made for
// something else.
Task<std::optional<Json>> IdentityActions::findStoredAnswer(Attempt attempt, std::optional<KeyBundle> bundle,
                                                            DeviceScope scope) {
    const std::optional<Json> entry =
        co_await m_storage.readScopedIdentityEntry(IdentitySlot::authOperations, scope);
    if (!entry)
        co_return std::nullopt;
    const bool hasOwner = textOf(member(*entry, "owner")) == attempt.owner;
    const bool hasAction = textOf(member(*entry, "action")) == attempt.action;
    const bool hasKey = textOf(member(*entry, "key_id")) == attempt.key.id;
    const bool isSame = hasAction && hasKey && textOf(member(*entry, "fingerprint")) == attempt.fingerprint();

    // The bundle names this very id as completed: the result was committed, but the entry was not
    // removed afterwards.
    if (bundle && bundle->completedAuthOperation &&
        textOf(member(*entry, "id")) == bundle->completedAuthOperation) {
        co_await forget(scope, *entry);
        // The stored data answers only the same request. For a sign-in its token must also still
        // be the bundle's, or the caller would get a session that has since been replaced.
        const bool isUsable = isSame && bundle->completedAuthData &&
                              (attempt.action == logoutAction ||
                               textOf(member(*bundle->completedAuthData, "s")) == bundle->sessionToken);
        co_return isUsable ? bundle->completedAuthData : std::nullopt;
    }
    // An open entry of the same owner and request is left in place for journal() to take up.
    if (!hasOwner || !isSame) {
        const auto flag = [](bool is) { return is ? QStringLiteral("true") : QStringLiteral("false"); };
        m_log(QStringLiteral(
                  "[ClientAuthLifecycle] dropping unresolved %1 operation that no longer matches this "
                  "request (owner=%2 action=%3 key=%4)")
                  .arg(textOf(member(*entry, "action")).value_or(QString()), flag(hasOwner), flag(hasAction),
                       flag(hasKey)));
        co_await forget(scope, *entry);
    }
    co_return std::nullopt;
}

Task<Json> IdentityActions::journal(Attempt attempt, DeviceScope scope) {
    const Json made = {{"id", randomUuid(m_random)},
                       {"created_at", unixSeconds(m_clock.now())},
                       {"airport", scope.airportId},
                       {"device", scope.deviceId},
                       {"owner", attempt.owner},
                       {"action", attempt.action},
                       {"key_id", attempt.key.id},
                       {"session", attempt.session},
                       {"fingerprint", attempt.fingerprint()}};
    // Written only where there is no entry yet, then read back: an earlier id wins over the one
    // just made.
    co_await m_storage.change(IdentitySlot::authOperations, scope, [made](std::optional<Json>& entry) {
        if (!entry)
            entry = made;
    });
    const Json entry =
        (co_await m_storage.readScopedIdentityEntry(IdentitySlot::authOperations, scope)).value_or(Json());
    // Another request still holds the place. Going on would send this one under a foreign id.
    if (textOf(member(entry, "fingerprint")) != attempt.fingerprint())
        throw StateError(
            QStringLiteral("an unresolved authentication operation requires its original account and input"));
    // perform() and send() dereference both values without looking, and rely on this check.
    if (!textOf(member(entry, "id")) || intOf(member(entry, "created_at")).value_or(0) < 1)
        throw StateError(QStringLiteral("identity operation malformed"));
    co_return entry;
}

Task<Json> IdentityActions::send(Attempt attempt, Json entry) {
    const QString id = *textOf(member(entry, "id"));
    const std::int64_t createdAt = *intOf(member(entry, "created_at"));
    // "t" is the time of this sending, while "created_at" stays that of the first try. Id and
    // creation time go into the body and the headers alike.
    const Json request = {{"v", 2},
                          {"a", attempt.action},
                          {"p", attempt.parameters},
                          {"s", attempt.session},
                          {"t", unixSeconds(m_clock.now())},
                          {"o", {{"id", id}, {"created_at", createdAt}}}};
    const Json answer = co_await m_service.query(
        QString::fromLatin1(actionDescriptor(key(attempt.action))->path()), request,
        {{QStringLiteral("idempotency-key"), id},
         {QStringLiteral("x-client-operation-created-at"), QString::number(createdAt)}},
        attempt.key);
    if (intOf(member(answer, "v")) != 2 || !intOf(member(answer, "c")) || !textOf(member(answer, "m")))
        throw FormatError(QStringLiteral("invalid V3 authentication response"));
    co_return EncryptedHttpClient::dataOf(answer);
}

Task<> IdentityActions::store(Attempt attempt, Json entry, Json data, RequestScope current) {
    // Handed over with the commit so that the bundle can later show this id as settled;
    // findStoredAnswer() depends on it.
    const CompletedAuthOperation operation{*textOf(member(entry, "id")), data, attempt.key.id};
    if (attempt.action == logoutAction)
        return m_identity.commitSignOut(current, operation);
    return m_identity.commitSignIn(current, accountIn(data), operation);
}

Task<> IdentityActions::forget(DeviceScope scope, Json entry) {
    return m_storage.change(IdentitySlot::authOperations, scope, [entry](std::optional<Json>& stored) {
        // Compares the whole entry, so that one written since by another attempt is not removed.
        if (stored == entry)
            stored.reset();
    });
}

} // namespace vossik

#include "identity/scoped_identity.h"

#include "foundation/failures.h"
#include "identity/key_operations.h"

namespace vossik {

ScopedIdentity::ScopedIdentity(IdentityStorage& identityStorage, SecureStorageService& storage,
                               InstallationIdentifier& device, const AirportConfig& airport,
                               const SessionGeneration& session, KeyServer& server, Clock& clock,
                               RandomSource& random, LogLine log)
    : ClientIdentity(device, airport)
    , m_identityStorage(identityStorage)
    , m_storage(storage)
    , m_airport(airport)
    , m_session(session)
    , m_clock(clock)
    , m_log(log)
    , m_operations(std::make_unique<KeyOperations>(identityStorage, server, clock, random, std::move(log))) {}

ScopedIdentity::~ScopedIdentity() = default;

// --- The key ---

Task<IdentityKey> ScopedIdentity::ensureIdentityKey(bool force) {
    const QString refusedId = m_givenId;
    const Lock::Guard guard = co_await m_lock.acquire();
    // Somebody may have replaced the refused key while this call waited.
    const IdentityKey key = co_await ensureKey(force && refusedId == m_givenId);
    m_givenId = key.id;
    co_return key;
}

Task<IdentityKey> ScopedIdentity::ensureKey(bool force) {
    if (!m_airport.serviceOrigin())
        throw StateError(QStringLiteral("V3 bootstrap unavailable"));
    const RequestScope current(m_session, m_airport);
    const DeviceScope scope = co_await deviceScope();
    const std::optional<PendingKeyOperation> pending = co_await m_operations->pending(scope);
    const std::optional<KeyBundle> bundle = co_await readSessionBundle(scope);
    current.ensureCurrent();

    const bool hasLanded = pending && bundle && pending->id == bundle->completedOperation;
    if (hasLanded)
        co_await m_operations->clearIfSame(*pending);
    const bool isOpen = pending && !hasLanded;
    if (!isOpen && !force && bundle && bundle->key.expiresAt > unixSeconds(m_clock.now()))
        co_return bundle->key;

    co_await settleAuthOperation(scope, bundle, force);
    current.ensureCurrent();
    co_await operateKey(scope, bundle, current);
    const std::optional<KeyBundle> renewed = co_await readSessionBundle(scope);
    current.ensureCurrent();
    if (!renewed)
        throw StateError(QStringLiteral("client identity scope changed"));
    co_return renewed->key;
}

// An operation that was sealed with the present key can only be repeated while this key lives.
Task<> ScopedIdentity::settleAuthOperation(DeviceScope scope, std::optional<KeyBundle> bundle,
                                           bool isKeyRefused) {
    const std::optional<Json> operation =
        co_await m_identityStorage.readScopedIdentityEntry(IdentitySlot::authOperations, scope);
    if (!operation)
        co_return;
    const std::optional<QString> id = textOf(member(*operation, "id"));
    const std::optional<QString> keyId = textOf(member(*operation, "key_id"));
    if (!id || !keyId)
        throw StateError(QStringLiteral("identity journal malformed"));
    // A sign-out is repeated under whatever key there is.
    if ((bundle && id == bundle->completedAuthOperation) ||
        textOf(member(*operation, "action")) == QStringLiteral("auth.logout"))
        co_return;
    if (!isKeyRefused && bundle && keyId == bundle->key.id &&
        bundle->key.expiresAt > unixSeconds(m_clock.now()))
        throw StateError(QStringLiteral("authentication operation must settle before key rotation"));
    co_await m_identityStorage.change(IdentitySlot::authOperations, scope,
                                      [operation](std::optional<Json>& entry) {
                                          if (entry == operation)
                                              entry.reset();
                                      });
}

Task<> ScopedIdentity::operateKey(DeviceScope scope, std::optional<KeyBundle> bundle, RequestScope current) {
    KeyOperationRequest request;
    request.scope = scope;
    request.accountOwner = bundle ? bundle->accountOwner : QString();
    request.sessionGeneration = current.sessionGeneration();
    request.qrToken = currentQrToken();
    request.refreshCredential = bundle ? bundle->refreshCredential : std::nullopt;
    if (bundle) {
        request.kind = ClientIdentityOperationKind::refreshKey;
        request.currentKey = bundle->key.id;
    }
    if (const std::optional<PendingKeyOperation> pending = co_await m_operations->pending(scope)) {
        if (pending->request.accountOwner != request.accountOwner)
            throw StateError(QStringLiteral("unresolved identity operation belongs to another account"));
        request.kind = pending->request.kind;
        if (request.kind == ClientIdentityOperationKind::refreshKey &&
            pending->request.currentKey != request.currentKey)
            throw StateError(QStringLiteral("pending refresh proof unavailable"));
    }

    bool wasOutOfTime = false;
    bool wasUsedUp = false;
    bool hadWrongCredential = false;
    while (true) {
        if (request.kind == ClientIdentityOperationKind::registerKey)
            request.currentKey.clear();
        std::optional<KeyOperationRejected> rejection;
        try {
            co_await m_operations->run(request, bundle, current);
            co_return;
        } catch (const KeyOperationRejected& error) {
            rejection = error;
        } catch (const KeyOperationOutOfTime&) {
            // A new operation is so at once when this computer's clock is wrong.
            if (std::exchange(wasOutOfTime, true)) {
                EncryptedHttpException wrongClock(0, QStringLiteral("请求时间戳无效"));
                wrongClock.isClockFailure = true;
                throw wrongClock;
            }
        }
        current.ensureCurrent();
        if (!rejection)
            continue;
        // The service takes this operation no more, but another one of the same kind.
        const bool isUsedUp = rejection->code() == 4090 || rejection->code() == 4100;
        if (isUsedUp && !std::exchange(wasUsedUp, true))
            continue;
        const bool isRefresh = request.kind == ClientIdentityOperationKind::refreshKey;
        if (isRefresh && rejection->isFinal()) { // so would be each further refresh under this key
            m_log(QStringLiteral(
                "[KeyManager] V3 refresh proof rejected (1001); registering a replacement device key"));
            request.kind = ClientIdentityOperationKind::registerKey;
        } else if (!isRefresh && rejection->code() == 4007 && !std::exchange(hadWrongCredential, true)) {
            // It would be refused each time, and nobody could sign in on this device again.
            co_await dropRefreshCredential(scope);
            request.refreshCredential.reset();
        } else {
            throw KeyOperationRejected(*rejection);
        }
    }
}

Task<> ScopedIdentity::dropRefreshCredential(DeviceScope scope) {
    return m_identityStorage.change(IdentitySlot::keyBundle, scope, [](std::optional<Json>& entry) {
        if (entry)
            (*entry)["refresh_credential"] = nullptr;
    });
}

// --- The session ---

Task<std::optional<KeyBundle>> ScopedIdentity::readSessionBundle(DeviceScope scope) {
    const std::optional<Json> entry =
        co_await m_identityStorage.readScopedIdentityEntry(IdentitySlot::keyBundle, scope);
    if (!entry)
        co_return std::nullopt;
    co_return KeyBundle::fromJson(*entry);
}

Task<std::optional<KeyBundle>> ScopedIdentity::readSessionBundle() {
    const DeviceScope scope = co_await deviceScope();
    std::optional<KeyBundle> bundle = co_await readSessionBundle(scope);
    if (scope.airportId != m_airport.effectiveAirportId())
        bundle.reset();
    co_return bundle;
}

Task<RequestAuthority> ScopedIdentity::identityRequestContext(bool isForSession) {
    RequestAuthority authority{.key = co_await ensureIdentityKey()};
    if (!isForSession)
        co_return authority;
    const std::optional<KeyBundle> bundle = co_await readSessionBundle();
    if (bundle && bundle->sessionToken)
        authority.sessionToken = *bundle->sessionToken;
    else
        authority.sessionToken = (co_await m_storage.read(storedNames::authApiToken)).value_or(QString());
    if (bundle && !bundle->accountOwner.isEmpty())
        authority.accountOwner = bundle->accountOwner;
    else
        authority.accountOwner = (co_await m_storage.read(storedNames::userId)).value_or(QString());
    co_return authority;
}

Task<> ScopedIdentity::changeBundle(std::function<void(KeyBundle&)> change) {
    const DeviceScope scope = co_await deviceScope();
    co_await m_identityStorage.change(IdentitySlot::keyBundle, scope, [change](std::optional<Json>& entry) {
        if (!entry)
            throw StateError(QStringLiteral("scoped key bundle unavailable for authentication"));
        KeyBundle bundle = KeyBundle::fromJson(*entry);
        change(bundle);
        entry = bundle.toJson();
    });
}

Task<> ScopedIdentity::commitSignIn(RequestScope current, SignedInAccount account,
                                    std::optional<CompletedAuthOperation> operation) {
    if (account.owner.isEmpty() || account.sessionToken.isEmpty())
        throw StateError(QStringLiteral("authenticated identity missing"));
    const Lock::Guard guard = co_await m_lock.acquire();
    if (co_await m_operations->pending(co_await deviceScope()))
        throw StateError(QStringLiteral("key operation must settle before authentication"));
    co_await changeBundle([current, account, operation](KeyBundle& bundle) {
        current.ensureCurrent();
        if (operation && operation->keyId != bundle.key.id)
            throw StateError(QStringLiteral("authentication response key was superseded"));
        bundle.accountOwner = account.owner;
        bundle.sessionToken = account.sessionToken;
        if (account.refreshCredential)
            bundle.refreshCredential = account.refreshCredential;
        bundle.completedAuthOperation = operation ? std::optional(operation->id) : std::nullopt;
        bundle.completedAuthData = operation ? std::optional(operation->data) : std::nullopt;
    });
}

// Does not wait for a key operation that is under way: its answer no longer counts.
Task<> ScopedIdentity::commitSignOut(RequestScope current, std::optional<CompletedAuthOperation> operation) {
    if (!co_await readSessionBundle())
        co_return;
    co_await changeBundle([current, operation](KeyBundle& bundle) {
        current.ensureCurrent();
        bundle.sessionToken.reset();
        bundle.refreshCredential.reset();
        bundle.completedAuthOperation = operation ? std::optional(operation->id) : std::nullopt;
        bundle.completedAuthData = operation ? std::optional(operation->data) : std::nullopt;
    });
}

// --- After damage ---

Task<> ScopedIdentity::clearTheWay() {
    const Lock::Guard guard = co_await m_lock.acquire();
    // What fails here is no matter of a single record.
    co_await m_storage.ensureInitialized();
    const DeviceScope scope = co_await deviceScope();
    for (const IdentitySlot slot :
         {IdentitySlot::keyBundle, IdentitySlot::pendingOperation, IdentitySlot::authOperations,
          IdentitySlot::desktopQrLogin, IdentitySlot::mutationOperations})
        if (!co_await isReadable(slot, scope))
            co_await m_identityStorage.setAside(slot);

    const std::optional<PendingKeyOperation> pending = co_await m_operations->pending(scope);
    if (!pending)
        co_return;
    const KeyBundle bundle = (co_await readSessionBundle(scope)).value_or(KeyBundle());
    const bool lacksProof = pending->request.kind == ClientIdentityOperationKind::refreshKey &&
                            pending->request.currentKey != bundle.key.id &&
                            pending->id != bundle.completedOperation;
    // A sign-in and a key operation that both wait for an answer would each wait for the other to end.
    const bool isBlocked =
        (co_await m_identityStorage.readScopedIdentityEntry(IdentitySlot::authOperations, scope)).has_value();
    if (pending->request.accountOwner != bundle.accountOwner || lacksProof || isBlocked) {
        m_log(QStringLiteral("[KeyManager] Dropping a key operation that can no longer be finished"));
        co_await m_operations->clearIfSame(*pending);
    }
}

Task<bool> ScopedIdentity::isReadable(IdentitySlot slot, DeviceScope scope) {
    try {
        if (slot == IdentitySlot::keyBundle)
            co_await readSessionBundle(scope);
        else if (slot == IdentitySlot::pendingOperation)
            co_await m_operations->pending(scope);
        else
            co_await m_identityStorage.readScopedIdentityEntry(slot, scope);
        co_return true;
    } catch (const StateError&) {
    } catch (const FormatError&) {
    }
    co_return false;
}

} // namespace vossik

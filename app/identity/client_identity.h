// Who this client is for the service: the device, the key that the service gave it, and whose session it
// holds.
#pragma once

#include "base/link_token.h"
#include "identity/identity_storage.h"
#include "identity/installation_identifier.h"
#include "identity/request_scope.h"

namespace vossik {

// The key that seals and proves the client's requests.
struct IdentityKey {
    QString id;
    QByteArray bytes;           // 32
    std::int64_t expiresAt = 0; // Unix seconds
};

// The road of key operations to the service. They go out as plain JSON over TLS, since they bring the key
// that seals all else.
class KeyServer {
public:
    struct Answer {
        int status = 0;
        QByteArray body;
    };
    using Headers = std::vector<std::pair<QString, QString>>;

    virtual ~KeyServer() = default;
    // Posts to this path of the airport's service ("/api/v3/client/key/register"), for at most 20 s, and
    // never twice by itself.
    virtual Task<Answer> post(QString path, Headers headers, QByteArray body) = 0;
};

// With whose rights a request goes out.
struct RequestAuthority {
    IdentityKey key;
    QString sessionToken; // both empty for a request without a session
    QString accountOwner;
};

// What a sign-in brings.
struct SignedInAccount {
    QString owner; // the account's stable identifier
    QString sessionToken;
    std::optional<QString> refreshCredential; // none: the one that the client has stays
};

// An operation whose outcome is stored together with what it changed, so that a repeat finds it.
struct CompletedAuthOperation {
    QString id;
    Json data;
    QString keyId; // it was proven with
};

class KeyOperations;
struct KeyBundle;

class ClientIdentity {
public:
    ClientIdentity(IdentityStorage& identityStorage, SecureStorageService& storage,
                   InstallationIdentifier& device, const AirportConfig& airport,
                   const SessionGeneration& session, KeyServer& server, Clock& clock, RandomSource& random,
                   LogLine log);
    ~ClientIdentity();

    // Never empty.
    Task<QString> deviceId() { return m_device.get(); }
    Task<DeviceScope> deviceScope();

    // A key that has not expired; asks the service for one when there is none. `force` asks for a new one:
    // the service refused the present one. Callers side by side share one key operation.
    Task<IdentityKey> ensureIdentityKey(bool force = false);
    // Key operations begun inside the function tell the service with which QR code the client signs in.
    template <class F>
    auto withQrToken(QString token, F&& function) const {
        return m_qrToken.runWithLinkToken(std::forward<F>(function), token);
    }

    // None when nobody is signed in.
    Task<std::optional<QString>> readSessionToken();
    // The stable identifier of the account that is signed in, or was last.
    Task<std::optional<QString>> readAccountOwner();
    Task<RequestAuthority> requestAuthority(bool isForSession);
    Task<std::optional<KeyBundle>> readBundle();

    // These two change whose session the client holds, unless somebody signed in or out since `current`.
    Task<> commitSignIn(RequestScope current, SignedInAccount account,
                        std::optional<CompletedAuthOperation> operation = {});
    Task<> commitSignOut(RequestScope current, std::optional<CompletedAuthOperation> operation = {});

    // For a sign-in that the user asks for: records that can no longer be read or used would keep the user
    // out for good, so they are set aside, and the client begins anew.
    Task<> clearTheWay();

private:
    Task<IdentityKey> ensureKey(bool force);
    Task<> settleAuthOperation(DeviceScope scope, std::optional<KeyBundle> bundle);
    Task<> operateKey(DeviceScope scope, std::optional<KeyBundle> bundle, RequestScope current);
    Task<> dropRefreshCredential(DeviceScope scope);
    Task<std::optional<KeyBundle>> readBundle(DeviceScope scope);
    Task<> changeBundle(std::function<void(KeyBundle&)> change);
    Task<bool> isReadable(IdentitySlot slot, DeviceScope scope);

    IdentityStorage& m_identityStorage;
    SecureStorageService& m_storage;
    InstallationIdentifier& m_device;
    const AirportConfig& m_airport;
    const SessionGeneration& m_session;
    Clock& m_clock;
    const LogLine m_log;
    const std::unique_ptr<KeyOperations> m_operations;
    const LinkTokenScope m_qrToken;
    Lock m_lock;       // of the key
    QString m_givenId; // of the key that was given last
};

} // namespace vossik

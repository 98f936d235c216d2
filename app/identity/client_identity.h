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

struct KeyBundle;

class ClientIdentity {
public:
    ClientIdentity(InstallationIdentifier& device, const AirportConfig& airport)
        : m_device(device)
        , m_airport(airport) {}
    virtual ~ClientIdentity() = default;

    // Never empty.
    Task<QString> deviceId() { return m_device.get(); }
    Task<DeviceScope> deviceScope();

    // A key that has not expired; asks the service for one when there is none. `force` asks for a new one:
    // the service refused the present one. Callers side by side share one key operation.
    virtual Task<IdentityKey> ensureIdentityKey(bool force = false) = 0;
    // Key operations begun inside the function tell the service with which QR code the client signs in.
    template <class F>
    auto withQrToken(QString token, F&& function) const {
        return m_qrToken.runWithLinkToken(std::forward<F>(function), token);
    }

    // None when nobody is signed in.
    Task<std::optional<QString>> readSessionToken();
    // The stable identifier of the account that is signed in, or was last.
    Task<std::optional<QString>> readAccountOwner();
    virtual Task<RequestAuthority> identityRequestContext(bool isForSession);
    virtual Task<std::optional<KeyBundle>> readSessionBundle() = 0;

    // These two change whose session the client holds, unless somebody signed in or out since `current`.
    virtual Task<> commitSignIn(RequestScope current, SignedInAccount account,
                                std::optional<CompletedAuthOperation> operation = {}) = 0;
    virtual Task<> commitSignOut(RequestScope current,
                                 std::optional<CompletedAuthOperation> operation = {}) = 0;

    // For a sign-in that the user asks for: records that can no longer be read or used would keep the user
    // out for good, so they are set aside, and the client begins anew.
    virtual Task<> clearTheWay() = 0;

protected:
    std::optional<QString> currentQrToken() const { return m_qrToken.linkTokenInScope(); }

private:
    InstallationIdentifier& m_device;
    const AirportConfig& m_airport;
    const LinkTokenScope m_qrToken;
};

} // namespace vossik

// Who this client is for the service: the device, the key that the service gave it, and whose session it
// holds.
#pragma once

#include "base/async/task_local.h"
#include "identity/device_identifier.h"
#include "identity/identity_storage.h"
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

class ClientIdentity {
public:
    ClientIdentity(IdentityStorage& identityStorage, SecureStorageService& storage, DeviceIdentifier& device,
                   const AirportConfig& airport, const SessionGeneration& session, KeyServer& server,
                   Clock& clock, RandomSource& random, LogLine log);

    // Never empty.
    Task<QString> deviceId() { return m_device.get(); }

    // A key that has not expired; asks the service for one when there is none. `force` asks for a new one:
    // the service refused the present one. Callers side by side share one key operation.
    Task<IdentityKey> ensureIdentityKey(bool force = false);

    // None when nobody is signed in.
    Task<std::optional<QString>> readSessionToken();
    // The stable identifier of the account that is signed in, or was last.
    Task<std::optional<QString>> readAccountOwner();
    Task<RequestAuthority> requestAuthority(bool isForSession);

private:
    IdentityStorage& m_identityStorage;
    SecureStorageService& m_storage;
    DeviceIdentifier& m_device;
    const AirportConfig& m_airport;
    const SessionGeneration& m_session;
    KeyServer& m_server;
    Clock& m_clock;
    RandomSource& m_random;
    const LogLine m_log;
};

} // namespace vossik

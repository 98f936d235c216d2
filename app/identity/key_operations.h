// Gets a key for this client from the service, once however often it has to be asked.
#pragma once

#include "base/error.h"
#include "identity/key_bundle.h"
#include "identity/pending_key_operation.h"

namespace vossik {

// The service refused a key operation.
class KeyOperationRejected : public StateError {
public:
    KeyOperationRejected(std::optional<std::int64_t> code, bool isFinal);
    // None when the service told no number.
    std::optional<std::int64_t> code() const { return m_code; }
    // Whether the same operation can never succeed.
    bool isFinal() const { return m_isFinal; }

private:
    std::optional<std::int64_t> m_code;
    bool m_isFinal;
};

// The service refused the time, or answered with a key that has expired since: the operation was sent long
// ago, or the clock of this computer is wrong.
class KeyOperationOutOfTime : public StateError {
public:
    KeyOperationOutOfTime();
};

class KeyOperations {
public:
    KeyOperations(IdentityStorage& storage, KeyServer& server, Clock& clock, RandomSource& random,
                  LogLine log);

    // None when no operation is open. Fails with a FormatError when it cannot be read.
    Task<std::optional<PendingKeyOperation>> pending(DeviceScope scope);
    // Ends the operation unless another one has taken its place.
    Task<> clearIfSame(PendingKeyOperation operation);

    // Sends the open operation, or else a new one, and stores the key that it brings. `held` is the key that
    // a refresh replaces.
    Task<> run(KeyOperationRequest request, std::optional<KeyBundle> held, RequestScope current);

private:
    struct Received {
        IdentityKey key;
        std::optional<QString> refreshCredential;
    };

    Task<PendingKeyOperation> preparePendingKeyOperation(KeyOperationRequest request);
    Task<Json> send(PendingKeyOperation operation, std::optional<KeyBundle> held);
    Received read(const Json& data, const PendingKeyOperation& operation) const;
    Task<> store(Received received, PendingKeyOperation operation, RequestScope current);

    IdentityStorage& m_storage;
    KeyServer& m_server;
    Clock& m_clock;
    RandomSource& m_random;
    CryptoService m_crypto;
};

// What a refresh signs: that this client had the former key and asks for this very operation.
QByteArray keyRefreshTranscript(const PendingKeyOperation& operation, std::int64_t timestamp);

} // namespace vossik

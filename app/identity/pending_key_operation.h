// A key operation that was written down before it was sent, so that a repeat is the same operation with the
// same key pair.
#pragma once

#include "foundation/crypto.h"
#include "identity/identity_storage.h"

namespace vossik {

enum class ClientIdentityOperationKind { registerKey, refreshKey };

// What a key operation is made for.
struct KeyOperationRequest {
    ClientIdentityOperationKind kind = ClientIdentityOperationKind::registerKey;
    DeviceScope scope;
    QString accountOwner;
    std::uint64_t sessionGeneration = 0;
    QString currentKey;             // of a refresh
    std::optional<QString> qrToken; // these two of a register
    std::optional<QString> refreshCredential;
};

struct PendingKeyOperation {
    KeyOperationRequest request; // without the last two members, which stand in the body
    QString id;
    std::int64_t createdAt = 0; // Unix seconds
    QString publicKey;          // base64, as the service takes it
    RsaPrivateKey privateKey;
    Json body; // as first built, without what differs from one sending to the next

    // Makes the operation that this request asks for, with a new key pair.
    static Task<PendingKeyOperation> make(KeyOperationRequest request, Clock& clock, RandomSource& random);

    // Fails with a FormatError for anything but a whole operation.
    static PendingKeyOperation fromJson(const Json& entry);
    Json toJson() const;
};

} // namespace vossik

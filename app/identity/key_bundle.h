// What the client keeps of itself at one airport: its key, and whose session it holds.
#pragma once

#include "identity/client_identity.h"

namespace vossik {

struct KeyBundle {
    DeviceScope scope;
    QString accountOwner; // stays after a sign-out; empty before the first sign-in
    IdentityKey key;
    std::int64_t keyCreatedAt = 0; // Unix seconds
    std::optional<QString> refreshCredential;
    QString completedOperation; // the key operation that brought the key
    std::optional<QString> sessionToken;
    std::optional<QString> completedAuthOperation; // the last one whose outcome is stored here
    std::optional<Json> completedAuthData;

    // Fails with a StateError that tells which part is wrong.
    static KeyBundle fromJson(const Json& entry);
    Json toJson() const;

    // Proves to the service that the client had the key.
    QByteArray keyHash() const;
};

// Whether the text has the form of the service's refresh credentials.
bool isRefreshCredential(const std::optional<QString>& text);

} // namespace vossik

// The road of sign-in and of signing in by QR code: sealed like every other request, but with the headers and
// the key of an operation that is repeated until its outcome is known.
#pragma once

#include "identity/client_identity.h"

namespace vossik {

class SealedQuery {
public:
    virtual ~SealedQuery() = default;

    // Posts the request ({"v", "a", "p", "s", "t", "o"}) to this path of the airport's service
    // ("/api/v3/client/pre-auth/query"), sealed under this key, with these headers besides the usual ones.
    // Gives the whole opened answer. Fails with what foundation/failures.h lists for the service's API: also
    // when it refuses the key, for which the sender has a remedy of its own, so that no other is tried here.
    virtual Task<Json> query(QString path, Json request, KeyServer::Headers headers, IdentityKey key) = 0;
};

} // namespace vossik

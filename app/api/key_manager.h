// Holds the key that seals the client's requests, and replaces it when the service no longer takes it.
#pragma once

#include "base/async/flow.h"
#include "base/log_line.h"
#include "identity/client_identity.h"

namespace vossik {

class KeyManager {
public:
    // Gives a key that has not expired; with true a new one in any case.
    using EnsureKey = std::function<Task<IdentityKey>(bool isForced)>;

    KeyManager(EnsureKey ensureKey, Clock& clock, LogLine log);

    // Waits while the key is being replaced. Fails with an ArgumentError for a key that is not 32 bytes long.
    Task<IdentityKey> getMasterKey();
    // Whether another key than the refused one is there. Callers side by side share one run of at most 30 s.
    Task<bool> refreshKey(QString refusedKeyId);

private:
    Task<bool> replaceNow(QString refusedKeyId);

    const EnsureKey m_ensureKey;
    Clock& m_clock;
    const LogLine m_log;
    SingleFlight<bool> m_replacing;
    std::chrono::nanoseconds m_minuteBegan{};
    int m_replacements = 0; // since then
};

} // namespace vossik

// The account that other machines in the local network need to use the client's proxy.
#pragma once

#include "base/random.h"
#include "foundation/secure_storage.h"
#include "proxy_config/proxy_config.h"

namespace vossik {

class LanProxyCreds {
public:
    LanProxyCreds(SecureStorageService& storage, RandomSource& random, LogLine log);

    // None unless both are stored. Never fails.
    Task<std::optional<LanCredentials>> read();
    // What the dialog proposes; nothing is stored by that.
    Task<LanCredentials> readOrDefault();
    LanCredentials defaults();
    // Without blanks at either end. An ArgumentError tells what is wrong with them.
    Task<> save(QString user, QString password);
    // Grows with each change.
    std::uint64_t edition() const { return m_edition; }

private:
    SecureStorageService& m_storage;
    RandomSource& m_random;
    const LogLine m_log;
    std::uint64_t m_edition = 0;
};

} // namespace vossik

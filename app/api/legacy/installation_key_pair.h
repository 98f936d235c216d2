// The RSA key pair of this installation, under which a service that does not speak the new contract yet sends
// the key of its messages.
#pragma once

#include "foundation/crypto.h"
#include "foundation/secure_storage.h"

namespace vossik {

class InstallationKeyPair {
public:
    InstallationKeyPair(SecureStorageService& storage, const PreferencesStore& preferences, LogLine log);

    // Made when there is none that can be used.
    Task<RsaKeyPair> get();
    // The first releases left keys of another form, which go with all that was made under them.
    Task<> dropOldForm();

private:
    Task<RsaKeyPair> readOrMake();
    Task<std::optional<RsaKeyPair>> read();
    Task<> store(RsaPrivateKey key);
    Task<> migrate(RsaPrivateKey key);
    RsaPrivateKey decode(const QByteArray& blob) const;
    QByteArray integrityTag(QByteArrayView content) const;
    void log(const QString& line) const { m_log(QStringLiteral("[KeyManager] ") + line); }

    SecureStorageService& m_storage;
    const PreferencesStore& m_preferences;
    const LogLine m_log;
    std::optional<RsaKeyPair> m_pair;
    SingleFlight<RsaKeyPair> m_reading;
};

} // namespace vossik

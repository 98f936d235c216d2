// Keeps the account and the password that the user wants to find in the sign-in screen again. The password
// lies in secure storage alone.
#pragma once

#include "foundation/secure_storage.h"

namespace vossik {

struct RememberedCredentials {
    QString account;
    std::optional<QString> password;
};

class RememberedCredentialsStore {
public:
    RememberedCredentialsStore(PreferencesStore& preferences, SecureStorageService& storage);

    // Never fails: what cannot be read is not remembered.
    Task<std::optional<RememberedCredentials>> load();
    // Without `isRemembered` it forgets what was stored. Ends when the disk has it, or fails with a
    // StateError and remembers nothing.
    Task<> save(QString account, QString password, bool isRemembered);
    // For a password that is no longer valid; the account stays. Does nothing when `isWanted` no longer holds
    // once it is its turn. Never fails: what cannot be forgotten is not shown any more.
    Task<> forgetPassword(std::function<bool()> isWanted);

private:
    Task<std::optional<RememberedCredentials>> loadNow();
    Task<std::optional<QString>> readPassword();
    Task<> saveNow(QString account, QString password, bool isRemembered);
    Task<> keep(QString account, QString password);
    Task<> forget();
    Task<> forgetPasswordNow();
    Task<bool> hidePassword();
    Task<> writeFlag(QString name, bool value);
    Task<bool> clearRememberFlag();

    PreferencesStore& m_preferences;
    SecureStorageService& m_storage;
    bool m_isUnavailable = false; // what is stored may be half of one sign-in and half of another
    Serial m_queue;
};

} // namespace vossik

// A key of 32 bytes in secure storage, made when it is first needed.
#pragma once

#include "foundation/secure_storage.h"

namespace vossik {

// All who use the same stored key share one object: two of them would each make a key, and one would be lost.
class StoredKey {
public:
    // Calls `made` when it has made and stored a new key.
    StoredKey(
        SecureStorageService& storage, RandomSource& random, StoredName name,
        std::function<void()> made = [] {});

    // Fails when secure storage does; a key is given only once it is stored.
    Task<QByteArray> get();

private:
    Task<QByteArray> readOrMake();

    SecureStorageService& m_storage;
    RandomSource& m_random;
    const StoredName m_name;
    const std::function<void()> m_made;
    QByteArray m_key;
    SingleFlight<QByteArray> m_reading;
};

} // namespace vossik

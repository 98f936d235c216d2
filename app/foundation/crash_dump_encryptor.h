// Turns the plain crash files of the native core into encrypted ones.
#pragma once

#include "foundation/stored_key.h"

namespace vossik {

class CrashDumpEncryptor {
public:
    CrashDumpEncryptor(SecureStorageService& storage, RandomSource& random, LogLine log);

    // The path of the encrypted file, "….enc" in place of "….txt". The plain file is wiped and deleted once
    // the disk has the other. None when there is nothing to encrypt or it failed; then the plain file stays.
    Task<std::optional<QString>> encryptDump(QString path);
    // The text of an encrypted file; none when it cannot be opened with the key and never will be. Fails when
    // the file or the key cannot be read now.
    Task<std::optional<QString>> decryptDump(QString path);

private:
    RandomSource& m_random;
    const LogLine m_log;
    StoredKey m_key;
};

} // namespace vossik

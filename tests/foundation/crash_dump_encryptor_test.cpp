/*
 * Follows one crash file through encryption, a repeat after an interrupted run, decryption and
 * damage. The plain file must vanish each time, while the encrypted one stays readable until the
 * test itself cuts it short.
 */
#include "foundation/crash_dump_encryptor.h"

#include "base/files.h"
#include "tests/foundation/test_client.h"

#include <QDir>
#include <QFileInfo>
#include <gtest/gtest.h>

using namespace vossik;

TEST(CrashDumpEncryptor, LeavesOnlyTheEncryptedFile) {
    const QTemporaryDir folder;
    TestClient client(folder);
    // A key of 16 bytes is not taken: the log shows that a new one was made, and once in spite of
    // the later calls.
    await(client.storage.writeBytes(storedNames::crashDumpKey, QByteArray(16, 'k')));
    CrashDumpEncryptor encryptor(client.storage, client.random, client.log);
    const QString plain = folder.filePath(QStringLiteral("rust-panic-1.txt"));
    const QString encrypted = folder.filePath(QStringLiteral("rust-panic-1.enc"));
    writeFileDurably(plain, "panicked at é");
    EXPECT_EQ(await(encryptor.encryptDump(plain)), encrypted);
    EXPECT_FALSE(QFileInfo::exists(plain));
    // The client ended after it had wiped the plain file.
    writeFileDurably(plain, QByteArray(14, '\0'));
    EXPECT_EQ(await(encryptor.encryptDump(plain)), std::nullopt);
    EXPECT_FALSE(QFileInfo::exists(plain));
    QByteArray content = readFile(encrypted);
    EXPECT_EQ(content.size(), 28 + 14);
    EXPECT_EQ(await(encryptor.decryptDump(encrypted)), QStringLiteral("panicked at é"));
    EXPECT_EQ(client.lines.filter(QStringLiteral("generated new crash-dump key")).size(), 1);

    // 28 bytes come on top of the content, as 42 - 14 shows. With 29 one byte is left to decrypt,
    // which fails; with 28 nothing is left.
    for (const auto& [length, line] : {std::pair(29, "decrypt failed"), std::pair(28, "too short")}) {
        writeFileDurably(encrypted, content.first(length));
        EXPECT_EQ(await(encryptor.decryptDump(encrypted)), std::nullopt);
        EXPECT_TRUE(client.lines.last().contains(QLatin1StringView(line))) << length;
    }
    EXPECT_EQ(await(encryptor.encryptDump(plain)), std::nullopt);

    // With the key out of reach nobody can say that the file is worthless.
    writeFileDurably(encrypted, content);
    const QTemporaryDir closed;
    // A folder in the place of the storage's file keeps the key from being read.
    QDir(closed.path()).mkdir(QStringLiteral("p.json"));
    TestClient other(closed);
    CrashDumpEncryptor keyless(other.storage, other.random, other.log);
    EXPECT_THROW(await(keyless.decryptDump(encrypted)), std::exception);
}

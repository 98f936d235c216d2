/*
 * Encrypts plain crash files with AES-GCM under one stored key, and opens them again for sending.
 * File work runs on a worker, while the key and the nonce are fetched outside it. The encrypted
 * file is written before the plain one is overwritten and removed, so a failure in between leaves
 * the text readable.
 */
#include "foundation/crash_dump_encryptor.h"

#include "base/async/worker.h"
#include "base/error.h"
#include "base/files.h"
#include "base/text.h"
#include "foundation/crypto.h"

#include <QFile>

namespace vossik {

namespace {

// The file is the nonce, the tag and the ciphertext.
void encryptFile(const QString& path, const QByteArray& plaintext, const QByteArray& key,
                 const QByteArray& nonce) {
    const QByteArray sealed = sealAesGcm(key, nonce, plaintext);
    // sealAesGcm puts the tag behind the ciphertext; here it moves in front, and decryptDump moves
    // it back.
    writeFileDurably(path, nonce + sealed.last(gcmTagSize) + sealed.chopped(gcmTagSize));
}

// Deleting alone would leave the text on the disk. What fails here costs nothing that was promised.
void wipeFile(const QString& path) {
    QFile file(path);
    try {
        if (file.open(QIODevice::ReadWrite)) {
            // As many zeros as the file has bytes, flushed before the removal; otherwise they
            // might never leave the cache.
            file.write(QByteArray(file.size(), '\0'));
            flushToDisk(file);
        }
    } catch (const SystemError&) {
    }
    file.remove();
}

} // namespace

CrashDumpEncryptor::CrashDumpEncryptor(SecureStorageService& storage, RandomSource& random, LogLine log)
    : m_random(random)
    , m_log(log)
    , m_key(storage, random, storedNames::crashDumpKey,
            [log] { log(QStringLiteral("[CrashDumpEnc] generated new crash-dump key")); }) {}

Task<std::optional<QString>> CrashDumpEncryptor::encryptDump(QString path) {
    if (!QFile::exists(path))
        co_return std::nullopt;
    // "a.txt" becomes "a.enc"; a path with another ending keeps it and gets ".enc" added.
    const QString encrypted = (path.endsWith(u".txt") ? path.chopped(4) : path) + QStringLiteral(".enc");
    try {
        const QByteArray plaintext = co_await onWorker([path] { return readFile(path); });
        // One of zeros was encrypted before, and wiped when the client ended.
        if (plaintext.count('\0') == plaintext.size()) {
            // An empty file ends here too: its count of zeros and its size are both 0.
            QFile::remove(path);
            co_return std::nullopt;
        }
        const QByteArray key = co_await m_key.get();
        // Each dump gets a new nonce, because GCM must not use one twice with the same key. If
        // encryptFile throws, wipeFile is not reached.
        co_await onWorker([path, encrypted, plaintext, key, nonce = m_random.bytes(gcmNonceSize)] {
            encryptFile(encrypted, plaintext, key, nonce);
            wipeFile(path);
        });
    } catch (const std::exception&) {
        m_log(QStringLiteral("[CrashDumpEnc] encrypt failed for %1: %2")
                  .arg(path, errorText(std::current_exception())));
        co_return std::nullopt;
    }
    m_log(QStringLiteral("[CrashDumpEnc] encrypted %1 -> %2").arg(path, encrypted));
    co_return encrypted;
}

Task<std::optional<QString>> CrashDumpEncryptor::decryptDump(QString path) {
    // Exceptions pass to the caller on purpose of the contract: uploadDump deletes the file when
    // the result is none, and must not do so after a mere read failure.
    const QByteArray content = co_await onWorker([path] { return readFile(path); });
    if (content.size() <= gcmNonceSize + gcmTagSize) {
        m_log(QStringLiteral("[CrashDumpEnc] %1 too short to be a valid dump").arg(path));
        co_return std::nullopt;
    }
    const QByteArray key = co_await m_key.get();
    const std::optional<QByteArray> plaintext =
        openAesGcm(key, content.first(gcmNonceSize),
                   content.sliced(gcmNonceSize + gcmTagSize) + content.sliced(gcmNonceSize, gcmTagSize));
    if (!plaintext) {
        m_log(QStringLiteral("[CrashDumpEnc] decrypt failed for %1: the content was changed, or sealed with "
                             "another key")
                  .arg(path));
        co_return std::nullopt;
    }
    // A crash may have cut a character short; the rest is worth reading.
    co_return QString::fromUtf8(*plaintext);
}

} // namespace vossik

/*
 * Seals error lines with the key from StoredKey and appends them to one file, whose end readTail
 * opens on a worker.
 */
#include "foundation/error_journal.h"

#include "base/async/worker.h"
#include "foundation/crypto.h"
#include "foundation/encrypted_log.h"

namespace vossik {

ErrorJournal::ErrorJournal(Clock& clock, RandomSource& random, StoredKey& key, const QString& folder)
    : m_clock(clock)
    , m_random(random)
    , m_key(key)
    , m_file(folder + QStringLiteral("/error-journal.log.enc")) {}

void ErrorJournal::journalError(const QString& category, const QString& message) {
    // The time is taken now, not when the key arrives.
    append(timedLine(m_clock.now(), QStringLiteral("[%1] %2").arg(category, message))).ignoreFailure();
}

Task<QString> ErrorJournal::readTail() {
    const QByteArray key = co_await m_key.get();
    co_return co_await onWorker([key, file = m_file] { return readLogTail(file, key, 128 << 10); });
}

Task<> ErrorJournal::append(QString line) {
    constexpr qint64 longestFile = 1 << 20;
    const QByteArray key = co_await m_key.get();
    // Many records share the key, so each gets new random bytes as its nonce.
    appendToLog(m_file, longestFile, sealRecord(key, m_random.bytes(gcmNonceSize), line.toUtf8()));
}

} // namespace vossik

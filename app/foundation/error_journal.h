// Keeps the errors that users saw, encrypted, whether or not anybody logs.
#pragma once

#include "base/async/clock.h"
#include "foundation/stored_key.h"

namespace vossik {

class ErrorJournal {
public:
    // `key` is storedNames::errorJournalKey.
    ErrorJournal(Clock& clock, RandomSource& random, StoredKey& key, const QString& folder);

    // Adds "[<time>] [<category>] <message>". Returns at once; a line that cannot be written is lost.
    void journalError(const QString& category, const QString& message);

    // The last errors, at most 128 KiB of the file.
    Task<QString> readTail();

    Task<QByteArray> journalKey() { return m_key.get(); }
    const QString& journalFile() const { return m_file; }

private:
    Task<> append(QString line);

    Clock& m_clock;
    RandomSource& m_random;
    StoredKey& m_key;
    const QString m_file;
};

} // namespace vossik

// The parts of a client that keep its secrets, put together as for one run on one machine.
#pragma once

#include "foundation/error_journal.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/seeded_random.h"

#include <QTemporaryDir>

namespace vossik {

// The facts come by value, so the coroutine's frame owns them and nothing dangles once the caller
// has gone on.
inline Task<MachineFacts> given(MachineFacts facts) {
    co_return facts;
}

// Members are built in the order of their declaration, so each stands below what its constructor
// uses: preferences above storage, storage above journalKey, journalKey above journal.
struct TestClient {
    explicit TestClient(const QTemporaryDir& place,
                        const MachineFacts& facts = {.hostName = QStringLiteral("A")})
        : folder(place.path())
        , preferences(folder + QStringLiteral("/p.json"), log)
        , storage(
              preferences, random, [facts] { return given(facts); }, log,
              [this](const QString& category, const QString& message) {
                  // The journal is declared after the storage, so a failure may be reported only
                  // once construction is over.
                  journalled += category + u' ' + message;
                  journal.journalError(category, message);
              })
        , journalKey(storage, random, storedNames::errorJournalKey)
        , journal(clock, random, journalKey, folder) {}
    // Runs while the members still exist, so work left open can end before they go.
    ~TestClient() { settle(); }

    std::optional<QString> read(const StoredName& name) { return await(storage.read(name)); }
    // Gives the entry as it lies in the preferences, without opening it.
    std::optional<QString> stored(const QString& entry) { return preferences.readText(entry); }

    const QString folder;
    QStringList lines;
    QStringList journalled;
    const LogLine log = [this](const QString& line) { lines += line; };
    FakeClock clock;
    SeededRandom random{1};
    PreferencesStore preferences;
    SecureStorageService storage;
    StoredKey journalKey;
    ErrorJournal journal;
};

} // namespace vossik

// Saves the client from a damaged preferences file, which would otherwise stop every start.
#pragma once

#include "base/async/clock.h"
#include "foundation/preferences_store.h"

namespace vossik {

class PreferencesRecovery {
public:
    // `supportFolder` is the folder that holds the store's file. `print` writes to the console: this runs
    // before there can be a log.
    PreferencesRecovery(PreferencesStore& store, QString supportFolder, Clock& clock, LogLine print);

    // Opens the store. When its file is damaged, moves that aside and opens the store empty, giving the path
    // where the file lies now. On a disk that only reads, the store is empty and in memory alone. Runs once,
    // unless it fails.
    Task<std::optional<QString>> recoverPreferences();

private:
    Task<std::optional<QString>> recover();
    QStringList candidates() const;
    // Empty when it could not be moved aside, none when there is none.
    std::optional<QString> quarantineDamagedFile() const;
    bool isDamaged(const QString& path) const;
    std::optional<QString> quarantine(const QString& path) const;

    PreferencesStore& m_store;
    const QString m_supportFolder;
    Clock& m_clock;
    const LogLine m_print;
    SingleFlight<std::optional<QString>> m_run;
    std::optional<std::optional<QString>> m_outcome;
};

// Whether an earlier version of the client has left its data here.
bool hasExistingPreferencesData(const PreferencesStore& store);

} // namespace vossik

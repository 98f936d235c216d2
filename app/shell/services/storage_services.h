// Logs, settings and secrets: what all other services build on.
#pragma once

#include "base/command_runner.h"
#include "foundation/account_bound.h"
#include "foundation/debug_log.h"
#include "foundation/error_journal.h"
#include "foundation/preferences_recovery.h"
#include "foundation/settings_service.h"
#include "foundation/startup_trace.h"
#include "shell/services/client_place.h"

namespace vossik {

struct StorageServices {
private:
    const ClientPlace& m_place;

public:
    // `print` writes to the console alone.
    StorageServices(const ClientPlace& place, Clock& clock, RandomSource& random, LogLine print)
        : m_place(place)
        , clock(clock)
        , random(random)
        , print(std::move(print)) {}

    // Ends when the disk has all that was to be written, or when the time is over: nothing is lost then that
    // could still be saved.
    Task<> finishWriting();

    Clock& clock;
    RandomSource& random;
    const LogLine print;
    DebugLog debugLog{clock, random, m_place.logFolder, print};
    const LogLine log = [this](const QString& line) { debugLog.logLine(line); };
    const JournalLine journal = [this](const QString& category, const QString& message) {
        errorJournal.journalError(category, message);
    };
    Breadcrumbs breadcrumbs{clock};
    StartupTrace trace{clock, breadcrumbs, log, print};
    SystemCommandRunner commands{clock, log};

    PreferencesStore preferences{m_place.supportFolder + QStringLiteral("/shared_preferences.json"), log};
    PreferencesRecovery preferencesRecovery{preferences, m_place.supportFolder, clock, print};
    SettingsService settings{preferences, clock, log, print};

    const Task<MachineFacts> machine = readMachineFacts(clock, log); // at once: the first key waits for it
    const std::function<Task<MachineFacts>()> readMachine = [this] { return machine; };
    SecureStorageService secureStorage{preferences, random, readMachine, log, journal};
    StoredKey journalKey{secureStorage, random, storedNames::errorJournalKey};
    ErrorJournal errorJournal{clock, random, journalKey, m_place.logFolder};

    // Whoever holds something of the account stands in it.
    AccountBoundList accountBound;

private:
    Task<> saveAll();
};

} // namespace vossik

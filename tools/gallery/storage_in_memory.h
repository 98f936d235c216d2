// What services of the example pages build on. Nothing reaches the disk.
#pragma once

#include "foundation/secure_storage.h"

namespace vossik {

class StorageInMemory {
protected:
    StorageInMemory() { m_preferences.openInMemory(); }

    const LogLine m_log = [](const QString&) {};
    SystemClock m_clock;
    SecureRandom m_random;
    PreferencesStore m_preferences{{}, m_log};
    SecureStorageService m_storage{m_preferences, m_random, machine, m_log,
                                   [](const QString&, const QString&) {}};

private:
    static Task<MachineFacts> machine() { co_return MachineFacts{.hostName = QStringLiteral("DESK")}; }
};

} // namespace vossik

// What the desktop's proxy settings were before we changed them, kept on the disk for a later run.
#pragma once

#include "foundation/preferences_store.h"
#include "system_proxy/windows_proxy_restore_planner.h"

namespace vossik {

class DesktopProxyRecords {
public:
    // One record as it was found, in the present form or in that of older releases.
    struct Record {
        std::optional<LocalPorts> owner; // the ports that the settings were pointed at
        std::optional<InternetSettingsSnapshot> windows;
        std::optional<Json> mac;
    };

    explicit DesktopProxyRecords(PreferencesStore& preferences, Clock& clock);

    // None when nothing is stored. Fails with a FormatError when what is stored cannot be used.
    std::optional<Record> read() const;
    bool isEmpty() const;
    // The owner's ports, should they be all that can be read; else these.
    LocalPorts ownerPortsOr(LocalPorts ports) const;

    // These end when the disk has it, else fail.
    Task<> write(InternetSettingsSnapshot snapshot, LocalPorts ports);
    // Says which writes are about to begin; none after the last.
    Task<> mark(InterruptedWrite write);
    // Leaves at least the ports when the record has gone meanwhile.
    Task<> ensureOwner(LocalPorts ports);
    // False when the disk keeps the record.
    Task<bool> clear();

    InterruptedWrite interruptedWrite() const;

private:
    QString text(const char* key) const;
    Json ownerJson(LocalPorts ports) const;
    Task<> store(const char* key, Json value);

    PreferencesStore& m_preferences;
    Clock& m_clock;
};

// The ports of a Windows record's owner, or a FormatError.
LocalPorts ownerPorts(const Json* owner);

} // namespace vossik

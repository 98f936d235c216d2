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
        QString damage; // why the settings of an older release cannot be read, of which the ports are left
    };

    // A second copy lies at `copyPath`, for the day on which the preferences are lost while our proxy is set.
    DesktopProxyRecords(PreferencesStore& preferences, QString copyPath, Clock& clock);

    // Before anything is read.
    Task<> open();
    // None when nothing is stored. Fails with a FormatError when what is stored cannot be used.
    std::optional<Record> read() const;
    bool isEmpty() const;
    // Settings of an older release of which nobody knows the ports.
    bool isOrphan() const;
    // The owner's ports, should they be all that can be read; else these.
    LocalPorts ownerPortsOr(LocalPorts ports) const;

    // These end when the disk has it, else fail.
    Task<> write(InternetSettingsSnapshot snapshot, LocalPorts ports);
    // Say which writes are about to begin; none after the last.
    Task<> mark(InterruptedWrite write);
    Task<> markRestore(NetworkRestore restore);
    // Leaves at least the ports when the record has gone meanwhile.
    Task<> ensureOwner(LocalPorts ports);
    // False when the disk keeps the record.
    Task<bool> clear();
    // For a dial-up or VPN entry that cannot be given back now. It outlives the record.
    Task<> keepEntry(WinInetConnectionConfig saved);

    InterruptedWrite interruptedWrite() const;
    std::optional<NetworkRestore> interruptedRestore() const;
    // What such an entry was before our proxy, which it still has; without a proxy if nobody knows.
    WinInetConnectionConfig formerEntry(const WinInetConnectionConfig& entry) const;

private:
    std::optional<Record> readPreferences() const;
    QString text(const char* key) const;
    Json ownerJson(LocalPorts ports) const;
    Task<> store(const char* key, Json value);

    PreferencesStore& m_preferences;
    const QString m_copyPath;
    Clock& m_clock;
    QString m_copy;
};

// The ports of a Windows record's owner, or a FormatError.
LocalPorts ownerPorts(const Json* owner);

} // namespace vossik

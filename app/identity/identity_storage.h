// The client's identity records in secure storage, apart for each airport and device.
#pragma once

#include "foundation/secure_storage.h"

#include <map>

namespace vossik {

// One installation at one airport.
struct DeviceScope {
    QString airportId;
    QString deviceId;

    bool operator==(const DeviceScope&) const = default;
};

enum class IdentitySlot { keyBundle, pendingOperation, authOperations, desktopQrLogin, mutationOperations };

// All that fails here is a StateError, and then nothing was changed.
class IdentityStorage {
public:
    IdentityStorage(SecureStorageService& storage, PreferencesStore& preferences, LogLine log);

    // The scope's entry, an object; none when there is no such entry.
    Task<std::optional<Json>> readScopedIdentityEntry(IdentitySlot slot, DeviceScope scope);

    // Alters the entry, or takes it away by leaving none. Changes run one after the other, so nobody else
    // writes between what the function sees and what it leaves. It may throw, which changes nothing.
    using Change = std::function<void(std::optional<Json>& entry)>;
    Task<> change(IdentitySlot slot, DeviceScope scope, Change change);

    // Moves away a record that cannot be read, whole, so that a new one can begin. It is kept under a name of
    // its own.
    Task<> setAside(IdentitySlot slot);

private:
    // None when they have changed since they were opened.
    const Json* openedEntries(IdentitySlot slot) const;
    Task<Json> readEntries(IdentitySlot slot);
    Task<> changeNow(IdentitySlot slot, DeviceScope scope, Change change);
    Task<> setAsideNow(IdentitySlot slot);

    SecureStorageService& m_storage;
    PreferencesStore& m_preferences;
    const LogLine m_log;
    Serial m_changes;

    struct Opened {
        Json sealed;
        Json entries;
    };
    std::map<IdentitySlot, Opened> m_opened; // as last read
};

} // namespace vossik

// For values of secure storage that nobody can open any more.
#pragma once

#include "foundation/secure_storage.h"

namespace vossik {

// Moves the value away, whole, so that a new one can begin. Gives the entry of the preferences that keeps it;
// empty when there is no value. Fails when the disk refuses.
Task<QString> setAside(SecureStorageService& storage, PreferencesStore& preferences, StoredName name);

} // namespace vossik

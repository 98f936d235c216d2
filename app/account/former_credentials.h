// What the first releases kept of a signed-in account in the clear.
#pragma once

#include "foundation/secure_storage.h"

namespace vossik {

// Moves it into secure storage. Never fails: what could not be moved is tried again at the next start.
Task<> sealFormerCredentials(PreferencesStore& preferences, SecureStorageService& storage, LogLine log);

} // namespace vossik

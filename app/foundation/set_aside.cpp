/*
 * Copies a stored value, still sealed, to the first free numbered entry of the preferences, then
 * removes the original.
 */
#include "foundation/set_aside.h"

#include "base/error.h"

namespace vossik {

Task<QString> setAside(SecureStorageService& storage, PreferencesStore& preferences, StoredName name) {
    const QString entry = QStringLiteral("secure_") + name.text;
    const Json* found = preferences.value(entry);
    if (!found)
        co_return QString();
    const Json value = *found;
    int number = 1;
    const auto keptEntry = [&] { return QStringLiteral("%1_set_aside_%2").arg(entry).arg(number); };
    while (preferences.contains(keptEntry()))
        ++number;
    // A refused write throws before the removal, so the value still stands under its own name.
    if (!co_await preferences.write(keptEntry(), value))
        throw StateError(QStringLiteral("unreadable value could not be set aside"));
    co_await storage.remove(name);
    co_return keptEntry();
}

} // namespace vossik

#include "identity/identity_storage.h"

#include "base/error.h"
#include "foundation/crypto.h"
#include "foundation/set_aside.h"
#include "identity/scoped_identity_entries.h"

namespace vossik {

namespace {

const StoredName& nameOf(IdentitySlot slot) {
    switch (slot) {
    case IdentitySlot::keyBundle:
        return storedNames::clientIdentityKeyBundle;
    case IdentitySlot::pendingOperation:
        return storedNames::clientIdentityPendingOperation;
    case IdentitySlot::authOperations:
        return storedNames::clientIdentityAuthOperations;
    case IdentitySlot::desktopQrLogin:
        return storedNames::desktopQrLoginOperation;
    case IdentitySlot::mutationOperations:
        break;
    }
    return storedNames::clientMutationOperations;
}

// Sign-ins and sign-outs stand under the digest of the scope, but those of some older releases under the
// scope itself, as all else.
std::string scopeKey(const Json& entries, IdentitySlot slot, const DeviceScope& scope) {
    const QByteArray text = jsonBytes(Json::array({scope.airportId, scope.deviceId}));
    const bool hasDigest = slot == IdentitySlot::authOperations && !entries.contains(text.toStdString());
    return (hasDigest ? CryptoService::sha256(text).toHex() : text).toStdString();
}

bool belongsTo(const Json& entry, IdentitySlot slot, const DeviceScope& scope) {
    const bool hasLongNames = slot == IdentitySlot::pendingOperation || slot == IdentitySlot::desktopQrLogin;
    return textOf(member(entry, hasLongNames ? "airport_id" : "airport")) == scope.airportId &&
           textOf(member(entry, hasLongNames ? "device_id" : "device")) == scope.deviceId;
}

std::optional<Json> entryIn(const Json& entries, IdentitySlot slot, const DeviceScope& scope) {
    const Json* entry = member(entries, scopeKey(entries, slot, scope));
    if (!entry)
        return std::nullopt;
    if (!entry->is_object())
        throw StateError(QStringLiteral("scoped identity entry malformed"));
    if (!belongsTo(*entry, slot, scope))
        throw StateError(QStringLiteral("scoped identity entry mismatch"));
    return *entry;
}

} // namespace

IdentityStorage::IdentityStorage(SecureStorageService& storage, PreferencesStore& preferences, LogLine log)
    : m_storage(storage)
    , m_preferences(preferences)
    , m_log(std::move(log)) {}

Task<std::optional<Json>> IdentityStorage::readScopedIdentityEntry(IdentitySlot slot, DeviceScope scope) {
    if (const Json* entries = openedEntries(slot))
        co_return entryIn(*entries, slot, scope);
    co_return entryIn(co_await readEntries(slot), slot, scope);
}

Task<> IdentityStorage::change(IdentitySlot slot, DeviceScope scope, Change change) {
    return m_changes.add([this, slot, scope = std::move(scope), change = std::move(change)] {
        return changeNow(slot, scope, change);
    });
}

Task<> IdentityStorage::setAside(IdentitySlot slot) {
    return m_changes.add([this, slot] { return setAsideNow(slot); });
}

// Every request reads its key and its session, and opening them costs more than all else that it does.
const Json* IdentityStorage::openedEntries(IdentitySlot slot) const {
    const Json* stored = m_preferences.value(QStringLiteral("secure_") + nameOf(slot).text);
    const auto known = m_opened.find(slot);
    return stored && known != m_opened.end() && known->second.sealed == *stored ? &known->second.entries
                                                                                : nullptr;
}

Task<Json> IdentityStorage::readEntries(IdentitySlot slot) {
    if (const Json* entries = openedEntries(slot))
        co_return *entries;
    const QString name = QStringLiteral("secure_") + nameOf(slot).text;
    const Json* stored = m_preferences.value(name);
    const std::optional<Json> sealed = stored ? std::optional(*stored) : std::nullopt;
    std::optional<QString> text;
    try {
        text = co_await m_storage.read(nameOf(slot));
    } catch (const StateError&) {
        throw StateError(QStringLiteral("identity storage unreadable"));
    }
    if (!text)
        co_return Json::object();
    const std::optional<Json> record = parseJson(*text);
    if (!record || !record->is_object())
        throw StateError(QStringLiteral("identity storage malformed"));
    Json entries = readScopedIdentityEntries(&*record, nameOf(slot).text);
    if (stored = m_preferences.value(name); stored && *stored == sealed)
        m_opened[slot] = {*stored, entries};
    co_return entries;
}

Task<> IdentityStorage::changeNow(IdentitySlot slot, DeviceScope scope, Change change) {
    Json entries = co_await readEntries(slot);
    const std::optional<Json> before = entryIn(entries, slot, scope);
    std::optional<Json> entry = before;
    change(entry);
    if (entry == before)
        co_return;
    if (entry && !belongsTo(*entry, slot, scope))
        throw StateError(QStringLiteral("scoped identity write mismatch"));

    const std::string key = scopeKey(entries, slot, scope);
    if (entry)
        entries[key] = std::move(*entry);
    else
        entries.erase(key);
    if (entries.empty())
        co_await m_storage.remove(nameOf(slot));
    else
        co_await m_storage.write(nameOf(slot),
                                 jsonText({{"storage_version", 2}, {"entries", std::move(entries)}}));
}

Task<> IdentityStorage::setAsideNow(IdentitySlot slot) {
    const QString keptEntry = co_await vossik::setAside(m_storage, m_preferences, nameOf(slot));
    if (!keptEntry.isEmpty())
        m_log(QStringLiteral("[KeyManager] Unreadable identity record set aside as ") + keptEntry);
}

} // namespace vossik

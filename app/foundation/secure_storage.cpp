/*
 * Keeps named texts in the preferences store and seals those whose names ask for it, under a
 * master key made from facts about the machine and a stored salt. Reads and writes first pass
 * ensureInitialized, which prepares salt, master key and recovery copies and then migrates older
 * values. Reading tries the present key, then fallback keys, and has outdated values sealed anew
 * without waiting for it. Other coroutines may run at a co_await, so the long route of write
 * compares a change number, and replace the stored text, before they store a result.
 */
#include "foundation/secure_storage.h"

#include "base/async/worker.h"
#include "base/error.h"
#include "base/text.h"
#include "foundation/crypto.h"
#include "foundation/sealed_values.h"

#include <algorithm>
#include <array>

namespace vossik {

namespace {

// These names lie on disk. The two recovery names also go into the subkeys of what is sealed under
// them, so a renamed one would make its old content impossible to open.
const QString saltEntry = QStringLiteral("secure_install_salt_v2");
const QString saltRecoveryEntry = QStringLiteral("storage_salt_recovery_v1");
const QString masterRecoveryEntry = QStringLiteral("storage_master_recovery_v1");
const QString migratedEntry = QStringLiteral("secure_encrypted_migration_v8");

// In characters; a longer text is sealed and opened on a worker.
constexpr qsizetype largestAtOnce = 64 << 10;

// The prefix separates these entries from the bare names, which lift still looks for. The result
// also goes into the entry's subkey.
QString entryOf(const StoredName& name) {
    return QStringLiteral("secure_") + name.text;
}

bool isSealed(const StoredName& name) {
    return name.protection != StoredName::Protection::none;
}

// Guarded values are sealed like others, but reading one that cannot be read throws instead of
// giving none. Entries outside sealedNames, such as the recovery entries, are not guarded.
bool isGuarded(const QString& entry) {
    return std::ranges::any_of(sealedNames(), [&entry](const StoredName& name) {
        return name.protection == StoredName::Protection::guarded && entryOf(name) == entry;
    });
}

QString base64(const QByteArray& bytes) {
    return QString::fromLatin1(bytes.toBase64());
}

// A salt counts just when it is a base64 string of exactly 32 bytes; anything else sends
// prepareKeys to the recovery record.
std::optional<QByteArray> saltIn(const Json* stored) {
    const std::optional<QString> text = textOf(stored);
    const std::optional<QByteArray> salt = text ? decodeBase64(text->toUtf8()) : std::nullopt;
    return salt && salt->size() == 32 ? salt : std::nullopt;
}

// An unknown fact is dropped rather than kept as an empty part, which would change the joined text
// that names the key in m_keys.
QStringList present(QStringList parts) {
    parts.removeAll(QString());
    return parts;
}

// The parts of the master key, in an order that must stay. The version of the operating system is
// left out, so that a system update does not change the key.
QStringList allParts(const MachineFacts& machine) {
    return present({machine.firmwareUuid, machine.hostName, machine.operatingSystem, machine.profileFolder});
}

} // namespace

// The store and the random source are held by reference and must outlive the service.
SecureStorageService::SecureStorageService(PreferencesStore& preferences, RandomSource& random,
                                           ReadMachine readMachine, LogLine log, JournalLine journal)
    : m_preferences(preferences)
    , m_random(random)
    , m_readMachine(std::move(readMachine))
    , m_log(std::move(log))
    , m_journal(std::move(journal)) {}

// Makes the keys without waiting for the migration. m_hasKeys turns true as the last but one step
// of prepareKeys, so after a failure the next call does not pass by with half-made keys.
Task<> SecureStorageService::initializeKeyState() {
    if (!m_hasKeys)
        co_await m_keyState.run([this] { return prepareKeys(); });
}

// Before the first success this goes through the whole start-up. Later it reopens the store when
// that is no longer current, and a failure to do so does not stop the caller.
Task<> SecureStorageService::ensureInitialized() {
    if (!m_isInitialized) {
        co_await m_startUp.run([this] { return prepare(); });
    } else if (!m_preferences.isCurrent()) {
        const Task<> opening = m_preferences.open();
        co_await opening.end(); // else what was read before still holds
        opening.ignoreFailure();
    }
}

Task<QByteArray> SecureStorageService::masterKey() {
    co_await initializeKeyState();
    co_return m_masterKey;
}

Task<> SecureStorageService::write(StoredName name, QString text) {
    co_await ensureInitialized();
    const QString entry = entryOf(name);
    // Numbers the changes of an entry. If a long text takes number 1 and goes to the worker, and a
    // short one takes number 2 and is stored meanwhile, the long one finds 2 on its return and is
    // dropped without an error.
    const std::uint64_t change = ++m_changes[entry];
    if (!isSealed(name) || text.size() <= largestAtOnce) {
        co_await writeChecked(entry, isSealed(name) ? seal(entry, text) : text);
        co_return;
    }
    // Key, entry, text and nonce are captured by value here, so the worker touches neither the
    // service's members nor the random source.
    Json sealed = co_await onWorker([key = m_masterKey, entry, text, nonce = m_random.bytes(gcmNonceSize)] {
        return Json(sealValue(key, entry, text, nonce));
    });
    // Somebody may have replaced or removed the value since.
    if (m_changes[entry] == change)
        co_await writeChecked(entry, std::move(sealed));
}

// Base64 adds a third, so of a sealed value up to 49,152 bytes, which make 65,536 characters, are
// sealed at once, and more on a worker.
Task<> SecureStorageService::writeBytes(StoredName name, QByteArray bytes) {
    return write(std::move(name), base64(bytes));
}

Task<> SecureStorageService::remove(StoredName name) {
    // Counted before the removal, so that a long text still being sealed does not bring the value
    // back.
    ++m_changes[entryOf(name)];
    if (!co_await m_preferences.remove(entryOf(name)))
        throw StateError(QStringLiteral("storage removal failed"));
}

Task<std::optional<QString>> SecureStorageService::read(StoredName name) {
    co_await ensureInitialized();
    const QString entry = entryOf(name);
    std::optional<QString> stored = co_await readEntry(entry);
    if (stored && isSealed(name))
        stored = co_await open(entry, *stored);
    co_return stored;
}

// None stands for a missing value as well as for one that is not base64.
Task<std::optional<QByteArray>> SecureStorageService::readBytes(StoredName name) {
    const std::optional<QString> text = co_await read(std::move(name));
    co_return text ? decodeBase64(text->toUtf8()) : std::nullopt;
}

// Tells that the entry is there, not that it can be opened.
Task<bool> SecureStorageService::containsKey(StoredName name) {
    co_await ensureInitialized();
    co_return m_preferences.contains(entryOf(name));
}

// Finds or makes the salt, derives the master key from it and stores what is needed to get both
// back. Nothing is written until the store has been opened a second time and still looks the same.
Task<> SecureStorageService::prepareKeys() {
    co_await m_preferences.open();
    m_machine = co_await m_readMachine();
    // The cache is keyed by the machine's parts alone. When this method starts over with another
    // salt, keys made with the former one must not be found in it.
    m_keys.clear();

    // Hands out copies, since the values are compared again after the store has been reopened.
    const auto stored = [this](const QString& entry) {
        const Json* const found = m_preferences.value(entry);
        return found ? *found : Json();
    };
    const Json oldValue = stored(saltEntry);
    const Json oldRecovery = stored(saltRecoveryEntry);
    const Json recovery = parseJson(textOf(&oldRecovery).value_or(QString())).value_or(Json());
    std::optional<QByteArray> salt = saltIn(&oldValue);
    const bool isSaltValid = salt.has_value();
    if (!salt)
        salt = saltIn(member(recovery, "salt"));
    // The order is: the salt entry, the copy in the recovery record, 32 new random bytes. An entry
    // that decodes to 16 bytes is passed over, and the record's salt is taken if it has 32.
    m_salt = salt ? *salt : m_random.bytes(32);
    m_masterKey = co_await keyOf(allParts(m_machine));

    if (!isSaltValid) {
        // The file may only have come by now, with its drive or the user's profile. A new salt over the real
        // one would cost all that was ever sealed.
        co_await m_preferences.open();
        // Another process or a late file has changed the entries, so all that was derived is
        // dropped and made again from what is there now.
        if (stored(saltEntry) != oldValue || stored(saltRecoveryEntry) != oldRecovery) {
            co_await prepareKeys();
            co_return;
        }
        const QString previous = jsonText(oldValue);
        const std::optional<QString> kept = textOf(member(recovery, "previous"));
        // The record is left alone when it already holds this same old value, sealed under this
        // master key. That is so when an earlier start wrote the record but did not get to the
        // salt entry.
        if (!kept || openValue(m_masterKey, saltRecoveryEntry, *kept) != previous) {
            const Json record = {{"salt", base64(m_salt)}, {"previous", seal(saltRecoveryEntry, previous)}};
            co_await writeChecked(saltRecoveryEntry, jsonText(record));
        }
        // Must come after the record. If the program stops between the two writes, the next start
        // takes the salt from the record and arrives at the same master key; the other way round,
        // the old value would be gone before it was kept.
        co_await writeChecked(saltEntry, base64(m_salt));
        if (!oldValue.is_null())
            m_log(QStringLiteral(
                "[SecureStorage] Recovered invalid installation salt; existing ciphertext retained"));
    }
    co_await rememberMasterKey();
    m_hasKeys = true;
    m_log(QStringLiteral("[SecureStorage] Initialized with AES-256-GCM + PBKDF2 (v3)"));
}

// Keys come first because the migration seals with them. Its steps use readEntry and writeChecked,
// not read and write, which would wait for this very start-up.
Task<> SecureStorageService::prepare() {
    co_await initializeKeyState();
    co_await migrate();
    m_isInitialized = true;
}

Task<> SecureStorageService::migrate() {
    // A marker of true ends the matter and false lets the migration run. A marker of another type
    // is archived first, because true is written over it at the end.
    if (const Json* marker = m_preferences.value(migratedEntry)) {
        if (*marker == true)
            co_return;
        if (!marker->is_boolean())
            co_await archive(migratedEntry, *marker);
    }
    m_log(QStringLiteral("[SecureStorage] Starting v7 encryption migration..."));
    int lifted = 0, sealed = 0, unreadable = 0;
    // A failure is remembered and the loops go on, so one bad entry does not keep the others from
    // being sealed. Of several failures the last is thrown.
    std::exception_ptr failure;
    for (const StoredName& name :
         {storedNames::apiDomainNodes, storedNames::apiDomainSticky, storedNames::userSubscriptions}) {
        try {
            lifted += co_await lift(name);
        } catch (const std::exception&) {
            failure = std::current_exception();
            m_log(
                QStringLiteral("[SecureStorage] Lift failed for %1: %2").arg(name.text, errorText(failure)));
        }
    }
    // Asked for together, they reach the disk together.
    std::vector<std::pair<StoredName, Task<std::optional<bool>>>> values;
    for (const StoredName& name : sealedNames())
        values.emplace_back(name, sealInPlace(name));
    for (const auto& [name, value] : values) {
        try {
            // An empty optional equals neither true nor false, so entries with nothing to do are
            // not counted.
            const std::optional<bool> isSealed = co_await value;
            sealed += isSealed == true;
            unreadable += isSealed == false;
        } catch (const std::exception&) {
            failure = std::current_exception();
            m_log(QStringLiteral("[SecureStorage] Failed to migrate key %1: %2")
                      .arg(name.text, errorText(failure)));
        }
    }
    if (lifted + sealed + unreadable > 0)
        m_log(
            QStringLiteral("[SecureStorage] v7 migration complete: %1 in-place encrypted, %2 lifted from raw "
                           "SharedPreferences, %3 unrecoverable")
                .arg(sealed)
                .arg(lifted)
                .arg(unreadable));
    // Once the marker is there, plain values are refused: none may be left behind.
    if (failure)
        std::rethrow_exception(failure);
    // Values that could not be opened do not hold the marker back. They stay as they are, and open
    // tries them again when they are read.
    co_await writeChecked(migratedEntry, true);
}

// Whether a value lay outside of the secure entries.
Task<bool> SecureStorageService::lift(StoredName name) {
    const std::optional<QString> raw = textOf(m_preferences.value(name.text));
    if (!raw || raw->isEmpty())
        co_return false;
    const QString entry = entryOf(name);
    // A value already in the secure entry wins, and the raw one is then just removed. Writing
    // comes before removing, so a stop in between leaves both, and the next run clears the raw
    // one.
    if ((co_await readEntry(entry)).value_or(QString()).isEmpty())
        co_await writeChecked(entry, seal(entry, *raw));
    if (!co_await m_preferences.remove(name.text))
        throw StateError(QStringLiteral("storage removal failed"));
    m_log(QStringLiteral("[SecureStorage] Lifted %1 → %2 (encrypted)").arg(name.text, entry));
    co_return true;
}

// Whether the value could be sealed anew; none when there was nothing to do.
Task<std::optional<bool>> SecureStorageService::sealInPlace(StoredName name) {
    const QString entry = entryOf(name);
    const Json* found = m_preferences.value(entry);
    if (!found)
        co_return std::nullopt;
    // A value of another type is archived but stays in the entry; readEntry deals with it on
    // reading.
    if (!found->is_string()) {
        co_await archive(entry, *found);
        co_return std::nullopt;
    }
    const QString stored = *textOf(found);
    if (stored.startsWith(thirdFormPrefix))
        co_return std::nullopt;
    // Text without a known prefix is taken as plain and sealed as it stands. An older form must
    // first open, or text becomes none and the stored value is not touched.
    std::optional<QString> text = stored;
    if (stored.startsWith(secondFormPrefix)) {
        const std::optional<QByteArray> key = co_await secondFormKey();
        text = key ? openValue(*key, entry, stored) : std::nullopt;
        if (!text)
            m_log(QStringLiteral(
                      "[SecureStorage] v2 decryption failed for %1 (osVersion drift?), leaving as-is")
                      .arg(name.text));
    } else if (stored.startsWith(firstFormPrefix)) {
        text = openFirstForm(co_await oldestKey(), stored);
        if (!text)
            m_log(QStringLiteral("[SecureStorage] v1 decryption failed for %1, skipping").arg(name.text));
    }
    // Finding the key may have taken a while, so replace checks that the value is still the one
    // opened here. The result is true even if it had changed and nothing was written.
    if (text)
        co_await replace(entry, stored, *text);
    co_return text.has_value();
}

// The machine without what may change about it, from the most to the least.
std::vector<QStringList> SecureStorageService::reducedParts() const {
    const MachineFacts& m = m_machine;
    std::vector<QStringList> lists;
    for (const QStringList& parts : {QStringList{m.firmwareUuid, m.hostName, m.operatingSystem},
                                     QStringList{m.firmwareUuid, m.operatingSystem, m.profileFolder},
                                     QStringList{m.firmwareUuid, m.operatingSystem},
                                     QStringList{m.hostName, m.operatingSystem, m.profileFolder},
                                     QStringList{m.systemId, m.operatingSystem}}) {
        // Without a firmware UUID and a system ID, host H, system O and folder P give {H,O}, {O,P}
        // and {O}. The fourth list equals all parts and the fifth repeats {O}, so both are left
        // out.
        const QStringList known = present(parts);
        if (known != allParts(m) && std::ranges::find(lists, known) == lists.end())
            lists.push_back(known);
    }
    return lists;
}

// The map holds the task, not the finished key, so a second caller with the same parts joins the
// derivation under way or gets its result.
Task<QByteArray> SecureStorageService::keyOf(QStringList parts) {
    const QString text = parts.join(u':');
    auto known = m_keys.find(text);
    if (known == m_keys.end())
        known = m_keys.emplace(text, deriveKeyPbkdf2(parts, m_salt)).first;
    return known->second;
}

// A failed derivation is logged and becomes none, so that the remaining keys can still be tried.
Task<std::optional<QByteArray>> SecureStorageService::tryKeyOf(QStringList parts, QString failureText) {
    try {
        co_return co_await keyOf(parts);
    } catch (const std::exception&) {
        m_log(QStringLiteral("[SecureStorage] %1: %2").arg(failureText, errorText(std::current_exception())));
    }
    co_return std::nullopt;
}

// Has the system's version between system and folder, unlike allParts. After a system update these
// values therefore no longer open.
Task<std::optional<QByteArray>> SecureStorageService::secondFormKey() {
    return tryKeyOf(present({m_machine.firmwareUuid, m_machine.hostName, m_machine.operatingSystem,
                             m_machine.operatingSystemVersion, m_machine.profileFolder}),
                    QStringLiteral("Legacy v2 master key derivation failed"));
}

Task<QByteArray> SecureStorageService::oldestKey() {
    // Kept as a task, so that the long derivation runs once for all values in the oldest form.
    if (!m_oldestKey)
        m_oldestKey = onWorker([machine = m_machine] { return firstFormKey(machine); });
    return *m_oldestKey;
}

Task<std::vector<QByteArray>> SecureStorageService::reducedKeys() {
    const std::vector<QStringList> lists = reducedParts();
    // Starts the derivations and leaves their tasks in m_keys, where the loop below picks them up.
    // A failed key is skipped, so positions in the result need not match those in reducedParts.
    for (const QStringList& parts : lists)
        keyOf(parts).ignoreFailure(); // all at the same time
    std::vector<QByteArray> keys;
    for (const QStringList& parts : lists)
        if (const auto key = co_await tryKeyOf(parts, QStringLiteral("Fallback key derivation failed")))
            keys.push_back(*key);
    co_return keys;
}

QStringList SecureStorageService::masterKeyCopies() const {
    QStringList copies;
    const Json* stored = m_preferences.value(masterRecoveryEntry);
    if (stored && stored->is_array())
        for (const Json& copy : *stored)
            copies += textForm(copy);
    return copies;
}

// The master key is made from the names of the machine, so that a new name would lose all that was sealed
// before. Therefore it lies in the file too, sealed under keys that leave out one name or the other.
Task<> SecureStorageService::rememberMasterKey() {
    constexpr qsizetype mostCopies = 128;
    const QString masterKey = base64(m_masterKey);
    const QStringList known = masterKeyCopies();
    // A copy that opens under the present master key and holds that same key shows that this was
    // done before. The first entry of the new list is that copy.
    for (const QString& copy : known)
        if (openValue(m_masterKey, masterRecoveryEntry, copy) == masterKey)
            co_return;
    const std::vector<QByteArray> keys = co_await reducedKeys();
    QStringList copies = {seal(masterRecoveryEntry, masterKey)};
    const MachineFacts& m = m_machine;
    // With both numbers known, {host, system, folder} gets no copy, as it contains neither. With
    // one of them missing, lists of two or more parts are all used, and the system alone never is.
    const bool hasNumbers = !m.firmwareUuid.isEmpty() && !m.systemId.isEmpty(); // one may be gone one day
    for (const QStringList& parts : reducedParts()) {
        // The system's name alone binds to no machine, and all names together can be known elsewhere.
        if (parts.size() > 1 && (!hasNumbers || parts.contains(m.firmwareUuid) || parts.contains(m.systemId)))
            copies += sealValue(co_await keyOf(parts), masterRecoveryEntry, masterKey,
                                m_random.bytes(gcmNonceSize));
    }
    // Each opens the other, so that whichever is found leads to all.
    for (const QByteArray& former : formerMasterKeys(keys)) {
        // With a former key A and the present key B, this stores A under B and then B under A.
        // Values still sealed under A can then be opened by whoever has B.
        copies += seal(masterRecoveryEntry, base64(former));
        copies += sealValue(former, masterRecoveryEntry, masterKey, m_random.bytes(gcmNonceSize));
    }
    // Earlier copies go last, so that the cut at 128 takes them first.
    copies += known;
    // When the disk refuses, the next start tries again.
    co_await m_preferences.write(masterRecoveryEntry, copies.first(std::min(copies.size(), mostCopies)));
}

// What the copies hold that open under the present master key, the given keys, or one another.
std::vector<QByteArray> SecureStorageService::formerMasterKeys(std::vector<QByteArray> keys) const {
    const QStringList copies = masterKeyCopies();
    keys.push_back(m_masterKey);
    const std::size_t given = keys.size();
    // The list grows while it is walked, hence the index instead of iterators. If the present key
    // opens a copy with key B, and B one with key A, both are found. A key already in the list is
    // not added again, which also ends the loop.
    for (std::size_t i = 0; i < keys.size(); ++i) {
        for (const QString& copy : copies) {
            const std::optional<QString> text = openValue(keys[i], masterRecoveryEntry, copy);
            const std::optional<QByteArray> key = text ? decodeBase64(text->toUtf8()) : std::nullopt;
            if (key && std::ranges::find(keys, *key) == keys.end())
                keys.push_back(*key);
        }
    }
    // Returns just what the copies yielded, without the keys passed in and the present master key.
    return {keys.begin() + static_cast<std::ptrdiff_t>(given), keys.end()};
}

// Needs m_masterKey, so within prepareKeys it may be called just after that has been set. A fresh
// nonce makes two seals of one text differ.
QString SecureStorageService::seal(const QString& entry, const QString& text) const {
    return sealValue(m_masterKey, entry, text, m_random.bytes(gcmNonceSize));
}

Task<std::optional<QString>> SecureStorageService::readEntry(QString entry) {
    while (const Json* found = m_preferences.value(entry)) {
        if (found->is_string())
            co_return textOf(found);
        // Copied because the store may change during the archiving, and the pointer with it.
        const Json value = *found;
        co_await archive(entry, value);
        // Somebody may have written another value in the meantime.
        const Json* now = m_preferences.value(entry);
        // If the same value is still there it is unreadable: a guarded entry throws, so the caller
        // cannot take it for missing, and others give none. A changed value goes through the loop
        // again.
        if (now && *now == value) {
            if (isGuarded(entry))
                throw StateError(QStringLiteral("protected storage field unreadable"));
            co_return std::nullopt;
        }
    }
    co_return std::nullopt;
}

Task<std::optional<QString>> SecureStorageService::open(QString entry, QString stored) {
    Opened opened;
    // An exception counts as a failed stage, so it is journalled and ends like a value that no key
    // opens.
    try {
        opened = co_await unseal(entry, stored);
    } catch (const std::exception&) {
        const QString message = errorText(std::current_exception());
        QString error = QStringLiteral("type=") + errorTypeName(std::current_exception());
        if (!message.isEmpty())
            error += QStringLiteral(", message=") + message;
        m_log(QStringLiteral("[SecureStorage] Decryption error: ") + error);
        opened.failedStage = QStringLiteral("exception ") + error;
    }
    // Look at the text and not at failedStage: for the two older forms unseal fills in the stage
    // even when the value has opened.
    if (opened.text) {
        // A value that stays in its old form is read as well the next time.
        if (opened.isOutdated)
            replace(entry, stored, *opened.text).ignoreFailure();
        co_return opened.text;
    }
    // The journal's own key must not make entries that need this key.
    if (entry != entryOf(storedNames::errorJournalKey))
        m_journal(QStringLiteral("secure_storage.decrypt"),
                  QStringLiteral("key=%1 stage=%2").arg(entry, opened.failedStage));
    if (isGuarded(entry))
        throw StateError(QStringLiteral("protected storage field unreadable"));
    co_return std::nullopt;
}

Task<SecureStorageService::Opened> SecureStorageService::unseal(QString entry, QString stored) {
    if (stored.startsWith(thirdFormPrefix)) {
        const std::optional<QString> text = stored.size() <= largestAtOnce
                                                ? openValue(m_masterKey, entry, stored)
                                                : co_await onWorker([key = m_masterKey, entry, stored] {
                                                      return openValue(key, entry, stored);
                                                  });
        if (text)
            co_return {.text = text};
        // Tried just after the present key has failed, as these keys have to be derived. If the
        // profile folder was unknown when the value was sealed, the full parts then were {UUID,
        // host, system}, which is the first reduced list now.
        std::vector<QByteArray> keys = co_await reducedKeys();
        const std::vector<QByteArray> formerKeys = formerMasterKeys(keys);
        keys.insert(keys.end(), formerKeys.begin(), formerKeys.end());
        for (const QByteArray& key : keys) {
            if (const auto text = openValue(key, entry, stored)) {
                m_log(QStringLiteral("[SecureStorage] Recovered ENCv3 value via machine-id fallback; "
                                     "re-sealing under current full parts"));
                co_return {.text = text, .isOutdated = true};
            }
        }
        m_log(QStringLiteral("[SecureStorage] GCM authentication failed - data may be tampered"));
        co_return {.failedStage = QStringLiteral("v3-fallback-exhausted")};
    }
    if (stored.startsWith(secondFormPrefix)) {
        const std::optional<QByteArray> key = co_await secondFormKey();
        if (!key)
            co_return {.failedStage = QStringLiteral("v2-key-derivation-failed")};
        co_return {.text = openValue(*key, entry, stored),
                   .isOutdated = true,
                   .failedStage = QStringLiteral("v2-auth-failed")};
    }
    if (stored.startsWith(firstFormPrefix))
        co_return {.text = openFirstForm(co_await oldestKey(), stored),
                   .isOutdated = true,
                   .failedStage = QStringLiteral("v1-failed")};
    // Plain text ends here too; sealing it was the task of migrate.
    m_log(QStringLiteral("[SecureStorage] Unrecognized format for sensitive key, rejecting"));
    co_return {.failedStage = QStringLiteral("unrecognized-format")};
}

// Turns a refused write into an exception, so that later steps do not run. prepareKeys relies on
// this to leave the salt entry alone when the recovery record could not be stored.
Task<> SecureStorageService::writeChecked(QString entry, Json value) {
    if (!co_await m_preferences.write(std::move(entry), std::move(value)))
        throw StateError(QStringLiteral("storage recovery write failed"));
}

// Seals the text in place of the stored value, unless somebody has written another since.
Task<> SecureStorageService::replace(QString entry, QString stored, QString text) {
    // No wait lies between this comparison and the call that writes.
    if (textOf(m_preferences.value(entry)) == stored)
        co_await writeChecked(entry, seal(entry, text));
}

// Keeps a value of a type that cannot be, once, before something is written in its place.
Task<> SecureStorageService::archive(QString entry, Json value) {
    // The hash gives an entry one archive name of fixed length, so a different odd value later
    // replaces the record before it.
    const QString archiveEntry = QStringLiteral("storage_field_recovery_v1_") +
                                 QString::fromLatin1(CryptoService::sha256(entry.toUtf8()).toHex());
    const QString record = jsonText({{"key", entry}, {"value", std::move(value)}});
    const std::optional<QString> archived = textOf(m_preferences.value(archiveEntry));
    // The record must be opened to be compared, because its sealed text differs with the nonce
    // even for the same content.
    if (archived && openValue(m_masterKey, archiveEntry, *archived) == record)
        co_return;
    co_await writeChecked(archiveEntry, seal(archiveEntry, record));
    m_log(QStringLiteral("[SecureStorage] Invalid preference type archived: ") + entry);
}

} // namespace vossik

/*
 * Stores the sign-in details across two stores, preferences and secure storage, that cannot be
 * written as one step. The remember flag therefore frames a save: it is cleared first and set
 * last, and loading returns nothing without it. Writes are read back after a reload before they
 * count. The public methods queue their work in m_queue, so a load does not see a save halfway,
 * and m_isUnavailable blocks loading when the stored flags could not be put right.
 */
#include "account/remembered_credentials.h"

#include "base/error.h"

namespace vossik {

namespace {

const QString isRememberedEntry = QStringLiteral("remember_me");
const QString accountEntry = QStringLiteral("remember_email");
const QString passwordUnavailableEntry = QStringLiteral("remember_password_unavailable");
const QString formerPasswordEntry = QStringLiteral("remember_password"); // of older releases, in clear

void require(bool isStored) {
    if (!isStored)
        throw StateError(QStringLiteral("remembered credentials persistence failed"));
}

} // namespace

RememberedCredentialsStore::RememberedCredentialsStore(PreferencesStore& preferences,
                                                       SecureStorageService& storage)
    : m_preferences(preferences)
    , m_storage(storage) {}

Task<std::optional<RememberedCredentials>> RememberedCredentialsStore::load() {
    return m_queue.add([this] { return loadNow(); });
}

Task<> RememberedCredentialsStore::save(QString account, QString password, bool isRemembered) {
    return m_queue.add([=, this] { return saveNow(account, password, isRemembered); });
}

Task<> RememberedCredentialsStore::forgetPassword(std::function<bool()> isWanted) {
    // isWanted is asked inside the queued work, so it judges the moment the turn comes, when an
    // earlier save may have replaced the password.
    return m_queue.add([=, this] { return isWanted() ? forgetPasswordNow() : afterOthers(); });
}

Task<std::optional<RememberedCredentials>> RememberedCredentialsStore::loadNow() {
    if (m_isUnavailable)
        co_return std::nullopt;
    try {
        co_await m_preferences.reload();
        // A missing flag is treated like a false one.
        if (m_preferences.readBool(isRememberedEntry) != true)
            co_return std::nullopt;
        RememberedCredentials result{.account = m_preferences.readText(accountEntry).value_or(QString())};
        if (m_preferences.readBool(passwordUnavailableEntry) != true)
            result.password = co_await readPassword();
        co_return result;
    } catch (const std::exception&) {
        // Later loads return nothing at once, until a save or a forgetPassword sets the flag anew.
        // A password that cannot be read does not lead here: readPassword catches that, and the
        // account is still returned.
        m_isUnavailable = true;
    }
    co_return std::nullopt;
}

Task<std::optional<QString>> RememberedCredentialsStore::readPassword() {
    try {
        co_return co_await m_storage.read(storedNames::authRememberedPassword);
    } catch (const std::exception&) {
        // The user types it again.
    }
    co_return std::nullopt;
}

Task<> RememberedCredentialsStore::saveNow(QString account, QString password, bool isRemembered) {
    m_isUnavailable = true;
    try {
        co_await m_storage.ensureInitialized();
        // If the program stops anywhere between this and the last write in keep, the flag on disk
        // is false and the next start remembers nothing.
        co_await writeFlag(isRememberedEntry, false);
        co_await (isRemembered ? keep(account, password) : forget());
        m_isUnavailable = false;
        co_return;
    } catch (const std::exception&) {
        // Whatever it was, nothing half-written may be shown later.
    }
    // With the flag cleared on disk, loading may go on, as it finds nothing remembered. If even
    // that fails, the block in memory stays. The require then throws the StateError that save
    // promises.
    m_isUnavailable = !co_await clearRememberFlag();
    require(false);
}

Task<> RememberedCredentialsStore::keep(QString account, QString password) {
    require(co_await m_preferences.write(accountEntry, account));
    co_await m_preferences.reload();
    require(m_preferences.readText(accountEntry) == account);
    co_await m_storage.write(storedNames::authRememberedPassword, password);
    co_await m_preferences.reload();
    require(co_await m_storage.read(storedNames::authRememberedPassword) == password);
    require(co_await m_preferences.remove(formerPasswordEntry));
    // Lifts the mark that an earlier forgetPassword may have left; otherwise load would skip the
    // new password.
    co_await writeFlag(passwordUnavailableEntry, false);
    co_await writeFlag(isRememberedEntry, true);
}

Task<> RememberedCredentialsStore::forget() {
    require(co_await m_preferences.remove(accountEntry));
    co_await m_storage.remove(storedNames::authRememberedPassword);
    require(co_await m_preferences.remove(formerPasswordEntry));
    co_await m_preferences.reload();
    require(!m_preferences.contains(accountEntry) && !m_preferences.contains(formerPasswordEntry) &&
            !co_await m_storage.containsKey(storedNames::authRememberedPassword));
}

Task<> RememberedCredentialsStore::forgetPasswordNow() {
    m_isUnavailable = true;
    try {
        // Marked before the removal, so that a stop in between leaves the account remembered
        // without its password.
        co_await writeFlag(passwordUnavailableEntry, true);
        co_await m_storage.remove(storedNames::authRememberedPassword);
        require(co_await m_preferences.remove(formerPasswordEntry));
        co_await m_preferences.reload();
        require(!m_preferences.contains(formerPasswordEntry) &&
                !co_await m_storage.containsKey(storedNames::authRememberedPassword));
        m_isUnavailable = false;
        co_return;
    } catch (const std::exception&) {
        // It must at least not be offered.
    }
    // Loading stays blocked only if neither flag can be written.
    m_isUnavailable = !co_await hidePassword();
}

Task<bool> RememberedCredentialsStore::hidePassword() {
    try {
        co_await writeFlag(passwordUnavailableEntry, true);
        co_return true;
    } catch (const std::exception&) {
        // Then nothing is remembered.
    }
    // The fallback gives up the account too, since without the remember flag load returns nothing.
    co_return co_await clearRememberFlag();
}

Task<> RememberedCredentialsStore::writeFlag(QString name, bool value) {
    require(co_await m_preferences.write(name, value));
    // The reload comes before the comparison so that the value is read afresh, not taken from what
    // was just set.
    co_await m_preferences.reload();
    require(m_preferences.readBool(name) == value);
}

Task<bool> RememberedCredentialsStore::clearRememberFlag() {
    try {
        co_await writeFlag(isRememberedEntry, false);
        co_return true;
    } catch (const std::exception&) {
        co_return false;
    }
}

} // namespace vossik

// Keeps the client's secrets in the preferences file, sealed under keys that only this machine can make.
#pragma once

#include "base/async/flow.h"
#include "base/machine.h"
#include "base/random.h"
#include "foundation/preferences_store.h"
#include "foundation/stored_names.h"

#include <map>
#include <vector>

namespace vossik {

// A name says how its value is kept. What cannot be opened stays in the file; it reads as absent, or is a
// StateError where the name is guarded.
class SecureStorageService {
public:
    using ReadMachine = std::function<Task<MachineFacts>()>;

    // The journal may itself read its key from here.
    SecureStorageService(PreferencesStore& preferences, RandomSource& random, ReadMachine readMachine,
                         LogLine log, JournalLine journal);

    // Makes the keys, once. After a failure the next call tries again; so with all that follows.
    Task<> initializeKeyState();
    // The same, and then seals what older releases left otherwise.
    Task<> ensureInitialized();
    // For the native core, which seals under it what it keeps itself.
    Task<QByteArray> masterKey();

    // These three end when the disk has the change, or fail.
    Task<> write(StoredName name, QString text);
    Task<> writeBytes(StoredName name, QByteArray bytes);
    Task<> remove(StoredName name);
    Task<std::optional<QString>> read(StoredName name);
    Task<std::optional<QByteArray>> readBytes(StoredName name);
    Task<bool> containsKey(StoredName name);

private:
    struct Opened {
        std::optional<QString> text;
        bool isOutdated = false;
        QString failedStage;
    };

    Task<> prepareKeys();
    Task<> prepare();
    Task<> migrate();
    Task<bool> lift(StoredName name);
    Task<std::optional<bool>> sealInPlace(StoredName name);

    std::vector<QStringList> reducedParts() const;
    Task<QByteArray> keyOf(QStringList parts);
    Task<std::optional<QByteArray>> tryKeyOf(QStringList parts, QString failureText);
    Task<std::optional<QByteArray>> secondFormKey();
    Task<QByteArray> oldestKey();
    Task<std::vector<QByteArray>> reducedKeys();
    Task<> rememberMasterKey();
    QStringList masterKeyCopies() const;
    std::vector<QByteArray> formerMasterKeys(std::vector<QByteArray> keys) const;

    QString seal(const QString& entry, const QString& text) const;
    Task<std::optional<QString>> readEntry(QString entry);
    Task<std::optional<QString>> open(QString entry, QString stored);
    Task<Opened> unseal(QString entry, QString stored);
    Task<> writeChecked(QString entry, Json value);
    Task<> replace(QString entry, QString stored, QString text);
    Task<> archive(QString entry, Json value);

    PreferencesStore& m_preferences;
    RandomSource& m_random;
    const ReadMachine m_readMachine;
    const LogLine m_log;
    const JournalLine m_journal;

    bool m_hasKeys = false;
    bool m_isInitialized = false;
    SingleFlight<> m_keyState;
    SingleFlight<> m_startUp;
    MachineFacts m_machine;
    QByteArray m_salt;
    QByteArray m_masterKey;
    std::map<QString, std::uint64_t> m_changes; // how many there were, by the entry
    std::map<QString, Task<QByteArray>> m_keys; // by the parts they are made of
    std::optional<Task<QByteArray>> m_oldestKey;
};

} // namespace vossik

// What the client remembers between two runs: typed values by name, in one JSON file.
#pragma once

#include "base/async/flow.h"
#include "base/json.h"
#include "base/log_line.h"

#include <map>
#include <vector>

namespace vossik {

// The file is replaced as a whole: a process killed at any moment leaves the old values or the new ones.
// A value is a truth value, a number, a text or a list of texts.
//
// Older releases put the same text before each name. A file of theirs keeps it, so that they can still read
// it; callers never see it, nor entries that lack it.
class PreferencesStore {
public:
    PreferencesStore(QString path, LogLine log);

    // Reads the file, once; a missing one is an empty store until it comes. A damaged one fails with a
    // FormatError, any other trouble with a SystemError; then the next call tries again. Nothing can be read
    // before this has ended.
    Task<> open();
    // Reads the file again. Changes that are still to be written stay.
    Task<> reload();
    // Whether the values are those of the file. Not while there is no file, nor when it could not be read
    // again after trouble: who builds on what is stored calls open() first.
    bool isCurrent() const { return m_isOpen && !m_isOutdated; }
    // For a disk that gives neither the file nor a new one: from here on all holds until the client ends, and
    // every change succeeds.
    void openInMemory();
    bool isInMemory() const { return m_isInMemory; }

    bool contains(const QString& key) const { return m_values.contains(m_prefix + key); }
    QStringList keys() const;
    // The value whatever its type, or null when there is none; good until the next change.
    const Json* value(const QString& key) const;
    // None when there is no value; a value of another type is a TypeError.
    std::optional<bool> readBool(const QString& key) const;
    std::optional<std::int64_t> readInteger(const QString& key) const;
    std::optional<QString> readText(const QString& key) const;
    std::optional<QStringList> readStringList(const QString& key);

    // Readers see the change at once. The answer tells whether the disk has it, which is not written for what
    // it has already; a change that failed is undone, and the reason logged. Opens the store when nobody has,
    // and never replaces a damaged file.
    Task<bool> write(QString key, Json value);
    Task<bool> remove(QString key);
    // Ends when no change asked for until now is still to be written.
    Task<> flush();

private:
    using Values = std::map<QString, Json>;
    struct Change {
        QString key;
        std::optional<Json> value;
    };

    static std::optional<Values> readValues(const QString& path);
    static void writeValues(const QString& path, const Values& values);

    Task<> openFile();
    Task<> load();
    Task<bool> change(Change change);
    Task<bool> writeWaiting();
    void apply(const Change& change);
    void applyWaiting();

    const QString m_path;
    const LogLine m_log;
    bool m_isOpen = false; // false too while there is no file: one that appears is read before it is replaced
    bool m_isOutdated = false;
    bool m_isInMemory = false;
    bool m_isFlushed = true; // false after a write that failed: the file may have it, but not for good
    QString m_prefix;        // of all names in the file
    Values m_saved;          // what the file holds
    Values m_values;         // the same with the waiting changes
    std::vector<Change> m_waiting;
    std::optional<Task<bool>> m_nextWrite; // will write all that waits
    Serial m_disk;
};

} // namespace vossik

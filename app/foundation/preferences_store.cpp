#include "foundation/preferences_store.h"

#include "base/async/worker.h"
#include "base/error.h"
#include "base/files.h"

#include <QFileInfo>

namespace vossik {

namespace {

template <class T>
std::optional<T> ofType(const Json* value, std::optional<T> (*read)(const Json*), const char* type) {
    const std::optional<T> result = read(value);
    if (value && !result)
        throw TypeError(QStringLiteral("the stored value is no %1").arg(QLatin1StringView(type)));
    return result;
}

// Elements that are no texts are converted, also in the stored value.
std::optional<QStringList> textsOf(Json* stored) {
    if (!stored || stored->is_null())
        return std::nullopt;
    if (!stored->is_array())
        throw TypeError(QStringLiteral("the stored value is no list"));
    QStringList texts;
    for (Json& element : *stored) {
        texts += textForm(element);
        if (!element.is_string())
            element = texts.last();
    }
    return texts;
}

// What stands before names of which every file has some. A client that found none there wrote bare names
// beside them, which are newer.
QString prefixIn(const std::map<QString, Json>& values) {
    for (const QStringView known : {u"secure_install_salt_v2", u"settings_", u"secure_"}) {
        std::optional<QString> shortest;
        for (const auto& [name, value] : values)
            if (const qsizetype size = name.indexOf(known);
                size >= 0 && (!shortest || size < shortest->size()))
                shortest = name.first(size);
        if (shortest)
            return *shortest;
    }
    return {};
}

// The file tells 1 from 1.0, and so do its readers.
bool areSame(const std::pair<const QString, Json>& a, const std::pair<const QString, Json>& b) {
    return a == b && a.second.is_number_float() == b.second.is_number_float();
}

} // namespace

PreferencesStore::PreferencesStore(QString path, LogLine log)
    : m_path(std::move(path))
    , m_log(std::move(log)) {}

Task<> PreferencesStore::open() {
    return m_disk.add([this] { return openFile(); });
}

Task<> PreferencesStore::reload() {
    return m_disk.add([this] { return load(); });
}

QStringList PreferencesStore::keys() const {
    QStringList keys;
    for (const auto& [name, value] : m_values)
        if (name.startsWith(m_prefix))
            keys += name.sliced(m_prefix.size());
    return keys;
}

const Json* PreferencesStore::value(const QString& key) const {
    const auto found = m_values.find(m_prefix + key);
    return found == m_values.end() ? nullptr : &found->second;
}

std::optional<bool> PreferencesStore::readBool(const QString& key) const {
    return ofType(value(key), boolOf, "truth value");
}

std::optional<std::int64_t> PreferencesStore::readInteger(const QString& key) const {
    return ofType(value(key), intOf, "integer");
}

std::optional<QString> PreferencesStore::readText(const QString& key) const {
    return ofType(value(key), textOf, "text");
}

std::optional<QStringList> PreferencesStore::readStringList(const QString& key) {
    const auto found = m_values.find(m_prefix + key);
    return textsOf(found == m_values.end() ? nullptr : &found->second);
}

Task<bool> PreferencesStore::write(QString key, Json value) {
    return change({std::move(key), std::move(value)});
}

Task<bool> PreferencesStore::remove(QString key) {
    // A disk that takes no change has this one all the same.
    if (m_isOpen && m_waiting.empty() && !contains(key))
        co_return true;
    co_return co_await change({std::move(key), std::nullopt});
}

Task<> PreferencesStore::flush() {
    return m_disk.add([]() -> Task<> { co_return; });
}

std::optional<PreferencesStore::Values> PreferencesStore::readValues(const QString& path) {
    removeUnfinishedCopies(path); // they may hold what the user has deleted since
    if (!QFileInfo::exists(path))
        return std::nullopt;
    const Json content = parseJsonOrThrow(readFile(path));
    if (!content.is_object())
        throw FormatError(QStringLiteral("the preferences file holds no object"));
    Values values;
    for (const auto& [name, value] : content.items())
        if (!value.is_null())
            values.insert_or_assign(QString::fromStdString(name), value);
    return values;
}

void PreferencesStore::writeValues(const QString& path, const Values& values) {
    Json::object_t content;
    for (const auto& [name, value] : values)
        content.emplace_back(key(name), value);
    writeFileDurably(path, jsonBytes(Json(std::move(content))));
}

void PreferencesStore::openInMemory() {
    m_isOpen = m_isInMemory = true;
}

Task<> PreferencesStore::openFile() {
    if (!isCurrent())
        co_await load();
}

Task<> PreferencesStore::load() {
    if (m_isInMemory)
        co_return;
    m_isOutdated = true;
    std::optional<Values> found = co_await onWorker([path = m_path] { return readValues(path); });
    // A file that is gone may come back with its drive: keep what is known of it.
    if (found) {
        m_saved = *std::move(found);
        m_prefix = prefixIn(m_saved);
        m_isOpen = true;
        m_isOutdated = false;
    }
    applyWaiting();
}

Task<bool> PreferencesStore::change(Change change) {
    apply(change);
    m_waiting.push_back(std::move(change));
    if (!m_nextWrite)
        m_nextWrite = m_disk.add([this] { return writeWaiting(); });
    return *m_nextWrite;
}

Task<bool> PreferencesStore::writeWaiting() {
    m_nextWrite.reset();
    const auto count = static_cast<std::ptrdiff_t>(m_waiting.size());
    bool isWritten = false;
    try {
        co_await openFile();
        Values values = m_values;
        bool isStored = isCurrent() && m_isFlushed && std::ranges::equal(values, m_saved, areSame);
        if (isStored && !m_isInMemory) // others may have changed the file
            isStored = co_await onWorker([path = m_path, values] {
                try {
                    const std::optional<Values> found = readValues(path);
                    return found && std::ranges::equal(*found, values, areSame);
                } catch (const std::exception&) {
                    return false;
                }
            });
        if (!isStored) {
            if (!m_isInMemory)
                co_await onWorker([path = m_path, values] { writeValues(path, values); });
            m_saved = std::move(values);
            m_isOpen = m_isFlushed = true;
            m_isOutdated = false;
        }
        isWritten = true;
    } catch (const std::exception&) {
        m_log(QStringLiteral("[Preferences] Cannot write: %1").arg(errorText(std::current_exception())));
    }
    m_waiting.erase(m_waiting.begin(), m_waiting.begin() + count);
    if (!isWritten) {
        m_isFlushed = false;
        applyWaiting();
        // The disk may have the change all the same.
        try {
            co_await load();
        } catch (const std::exception&) {
            m_log(QStringLiteral("[Preferences] Cannot read: %1").arg(errorText(std::current_exception())));
        }
    }
    co_return isWritten;
}

void PreferencesStore::apply(const Change& change) {
    if (change.value)
        m_values.insert_or_assign(m_prefix + change.key, *change.value);
    else
        m_values.erase(m_prefix + change.key);
}

void PreferencesStore::applyWaiting() {
    m_values = m_saved;
    for (const Change& change : m_waiting)
        apply(change);
}

} // namespace vossik

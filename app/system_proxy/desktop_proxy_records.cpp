#include "system_proxy/desktop_proxy_records.h"

#include "base/async/worker.h"
#include "base/error.h"
#include "base/files.h"

#include <QFile>

namespace vossik {

namespace {

constexpr const char* stateKey = "ormic_core_desktop_proxy_state_v2";
constexpr const char* ownerKey = "ormic_core_desktop_proxy_owner_v1";
constexpr const char* snapshotKey = "ormic_core_desktop_proxy_snapshot_v1";
constexpr const char* interruptedKey = "ormic_core_desktop_proxy_interrupted_v1";
constexpr const char* entriesKey = "ormic_core_desktop_proxy_entries_v1";

Json parseObject(const QString& text, const char* what) {
    const Json value = parseJsonOrThrow(text.toUtf8());
    if (!value.is_object())
        throw FormatError(QStringLiteral("%1 is not an object").arg(QLatin1StringView(what)));
    return value;
}

DesktopProxyRecords::Record recordOf(const Json* snapshot, const Json* owner);

DesktopProxyRecords::Record recordOfState(const QString& state) {
    const Json value = parseObject(state, "Composite proxy state");
    const Json* snapshot = firstMember(value, {"snapshot"});
    const Json* owner = firstMember(value, {"owner"});
    if (!snapshot && !owner)
        throw FormatError(QStringLiteral("Composite proxy state has neither snapshot nor owner"));
    return recordOf(snapshot, owner);
}

// `snapshot` may be null.
DesktopProxyRecords::Record recordOf(const Json* snapshot, const Json* owner) {
    DesktopProxyRecords::Record record;
    if (!snapshot || !snapshot->is_object()) {
        record.owner = ownerPorts(owner);
        return record;
    }
    const std::optional<QString> platform = textOf(member(*snapshot, "platform"));
    const Json* windows = firstMember(*snapshot, {"windows"});
    if (platform == QStringLiteral("windows") || windows) {
        record.owner = ownerPorts(owner);
        if (!windows || !windows->is_object())
            throw FormatError(QStringLiteral("Missing Windows proxy recovery snapshot"));
        record.windows = InternetSettingsSnapshot::fromJson(*windows);
    } else if (platform == QStringLiteral("macos")) {
        record.mac = *snapshot;
    }
    return record;
}

} // namespace

LocalPorts ownerPorts(const Json* owner) {
    if (!owner || textOf(member(*owner, "platform")) != QStringLiteral("windows"))
        throw FormatError(QStringLiteral("Missing Windows proxy recovery owner"));
    const auto port = [owner](const char* name) {
        const std::optional<std::int64_t> number = asInt(member(*owner, name));
        if (!number || *number < 1 || *number > 65535)
            throw FormatError(QStringLiteral("Invalid Windows proxy recovery owner port"));
        return int(*number);
    };
    return {port("httpPort"), port("socksPort")};
}

DesktopProxyRecords::DesktopProxyRecords(PreferencesStore& preferences, QString copyPath, Clock& clock)
    : m_preferences(preferences)
    , m_copyPath(std::move(copyPath))
    , m_clock(clock) {}

Task<> DesktopProxyRecords::open() {
    co_await m_preferences.open();
    m_copy = co_await onWorker([path = m_copyPath] {
        QFile file(path);
        return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
    });
}

QString DesktopProxyRecords::text(const char* key) const {
    return asText(m_preferences.value(QLatin1StringView(key))).value_or(QString());
}

bool DesktopProxyRecords::isEmpty() const {
    return text(stateKey).isEmpty() && text(ownerKey).isEmpty() && m_copy.isEmpty();
}

bool DesktopProxyRecords::isOrphan() const {
    return isEmpty() && !text(snapshotKey).isEmpty();
}

std::optional<DesktopProxyRecords::Record> DesktopProxyRecords::read() const {
    std::exception_ptr failure;
    try {
        if (std::optional<Record> record = readPreferences())
            return record;
    } catch (const FormatError&) {
        failure = std::current_exception();
    }
    if (!m_copy.isEmpty())
        return recordOfState(m_copy);
    if (failure)
        std::rethrow_exception(failure);
    return std::nullopt;
}

std::optional<DesktopProxyRecords::Record> DesktopProxyRecords::readPreferences() const {
    if (const QString state = text(stateKey); !state.isEmpty())
        return recordOfState(state);
    const QString ownerText = text(ownerKey);
    if (ownerText.isEmpty())
        return std::nullopt;
    const Json owner = parseObject(ownerText, "Desktop proxy owner");
    const QString snapshotText = text(snapshotKey);
    if (snapshotText.isEmpty())
        return recordOf(nullptr, &owner);
    try {
        const Json snapshot = parseJsonOrThrow(snapshotText.toUtf8());
        return recordOf(&snapshot, &owner);
    } catch (const FormatError& error) {
        Record record = recordOf(nullptr, &owner);
        record.damage = error.text();
        return record;
    }
}

LocalPorts DesktopProxyRecords::ownerPortsOr(LocalPorts ports) const {
    const std::optional<Json> state = parseJson(text(stateKey));
    const std::optional<Json> owner = parseJson(text(ownerKey));
    try {
        return ownerPorts(state ? member(*state, "owner") : owner ? &*owner : nullptr);
    } catch (const FormatError&) {
        return ports;
    }
}

Json DesktopProxyRecords::ownerJson(LocalPorts ports) const {
    return {{"platform", "windows"},
            {"httpPort", ports.http},
            {"socksPort", ports.socks},
            {"savedAt",
             utcDateTime(m_clock.now()).toLocalTime().toString(QStringLiteral("yyyy-MM-ddTHH:mm:ss.zzz"))}};
}

Task<> DesktopProxyRecords::store(const char* key, Json value) {
    if (!co_await m_preferences.write(QLatin1StringView(key), std::move(value)))
        throw SystemError(QStringLiteral("The present proxy settings could not be stored"));
}

Task<> DesktopProxyRecords::write(InternetSettingsSnapshot snapshot, LocalPorts ports) {
    const Json state{{"schema", 2},
                     {"owner", ownerJson(ports)},
                     {"snapshot", {{"platform", "windows"}, {"windows", snapshot.toJson()}}}};
    co_await store(stateKey, jsonText(state));
    m_copy = jsonText(state);
    try {
        co_await onWorker(
            [path = m_copyPath, content = m_copy.toUtf8()] { writeFileDurably(path, content); });
    } catch (const std::exception&) {
        // The preferences have it.
    }
}

Task<> DesktopProxyRecords::mark(InterruptedWrite write) {
    if (write != InterruptedWrite::none) {
        co_await store(interruptedKey, name(write));
        co_return;
    }
    // One that stays does no harm: it is only asked when a record is restored.
    co_await m_preferences.remove(QLatin1StringView(interruptedKey));
}

Task<> DesktopProxyRecords::markRestore(NetworkRestore restore) {
    return store(interruptedKey, jsonText(restore.toJson()));
}

std::optional<NetworkRestore> DesktopProxyRecords::interruptedRestore() const {
    const std::optional<Json> plan = parseJson(text(interruptedKey));
    try {
        return plan && plan->is_object() ? std::optional(NetworkRestore::fromJson(*plan)) : std::nullopt;
    } catch (const FormatError&) {
        return std::nullopt;
    }
}

InterruptedWrite DesktopProxyRecords::interruptedWrite() const {
    return valueNamed<InterruptedWrite>(text(interruptedKey)).value_or(InterruptedWrite::none);
}

Task<> DesktopProxyRecords::ensureOwner(LocalPorts ports) {
    if (isEmpty())
        co_await store(ownerKey, jsonText(ownerJson(ports)));
}

Task<> DesktopProxyRecords::keepEntry(WinInetConnectionConfig saved) {
    Json entries = parseJson(text(entriesKey)).value_or(Json::object());
    entries[key(*saved.connection)] = saved.toJson();
    co_await m_preferences.write(QLatin1StringView(entriesKey), jsonText(entries));
}

WinInetConnectionConfig DesktopProxyRecords::formerEntry(const WinInetConnectionConfig& entry) const {
    const std::optional<Json> entries = parseJson(text(entriesKey));
    const Json* saved = entries ? member(*entries, key(*entry.connection)) : nullptr;
    return saved ? WinInetConnectionConfig::fromJson(*saved) : entry.withoutProxy();
}

Task<bool> DesktopProxyRecords::clear() {
    // First, since it counts only without the others.
    if (!co_await onWorker([path = m_copyPath] { return !QFile::exists(path) || QFile::remove(path); })) {
        // A restore from it finds nothing of ours, but one that was cut off would be finished.
        co_await mark(InterruptedWrite::none);
        co_return false;
    }
    m_copy.clear();
    // Asked for together, so that the disk takes them in one step.
    QList<Task<bool>> removals;
    for (const char* key : {stateKey, ownerKey, snapshotKey, interruptedKey})
        removals += m_preferences.remove(QLatin1StringView(key));
    bool isClear = true;
    for (const Task<bool>& removal : removals)
        isClear = co_await removal && isClear;
    co_return isClear;
}

} // namespace vossik

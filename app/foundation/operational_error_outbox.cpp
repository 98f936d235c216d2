#include "foundation/operational_error_outbox.h"

#include "base/async/worker.h"
#include "base/error.h"
#include "base/files.h"
#include "base/regex.h"
#include "foundation/crypto.h"
#include "foundation/encrypted_log.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <algorithm>

namespace vossik {

namespace {

constexpr std::size_t mostEvents = 256;
constexpr qsizetype largestEvent = 16 << 10;
constexpr qint64 largestJournal = 8 << 20;
constexpr qint64 compactedFrom = 1 << 20;

bool isIdentifier(const std::optional<QString>& text) {
    static const QRegularExpression form = regex(u"^[A-Za-z0-9][A-Za-z0-9.:_-]{0,95}$");
    return text && form.match(*text).hasMatch();
}

std::optional<QString> textIn(const Json& object, std::string_view name) {
    return textOf(member(object, name));
}

Json normalised(Json event) {
    const std::optional<QString> traceId = textIn(event, "trace_id");
    const std::optional<QString> type = textIn(event, "event_type");
    if (!isIdentifier(traceId))
        throw ArgumentError(QStringLiteral("event.trace_id"));
    static const QStringList types = {
        QStringLiteral("operational_error"), QStringLiteral("connection_session_start"),
        QStringLiteral("connection_session_connected"), QStringLiteral("connection_session_failed"),
        QStringLiteral("connection_session_ended")};
    if (!type || !types.contains(*type))
        throw ArgumentError(QStringLiteral("event.event_type"));
    const Json* id = firstMember(event, {"event_id"});
    if (!id || *id == "") {
        const QByteArray digest = CryptoService::sha256(QByteArray("tolvenar/client-event/outbox-legacy/v1") +
                                                        '\0' + traceId->toUtf8() + '\0' + type->toUtf8());
        event["event_id"] = "legacy-" + digest.toHex().first(48).toStdString();
    } else if (!isIdentifier(textOf(id))) {
        throw ArgumentError(QStringLiteral("event.event_id"));
    }
    if (jsonBytes(event).size() > largestEvent)
        throw StateError(QStringLiteral("operational error event exceeds 16 KiB"));
    return event;
}

auto findEvent(std::vector<Json>& events, const QString& id) {
    return std::ranges::find_if(events, [&id](const Json& event) { return textIn(event, "event_id") == id; });
}

void applyRecord(const Json& record, std::vector<Json>& events) {
    const std::optional<std::int64_t> version = intOf(member(record, "v"));
    const std::optional<QString> operation = textIn(record, "op");
    const std::optional<QString> type = textIn(record, "event_type");
    // The first version named events by their trace.
    const char* identity = version == 1 ? "trace_id" : "event_id";
    const std::optional<QString> id = textIn(record, identity);
    if ((version != 1 && version != 2) || !isIdentifier(id))
        return;
    const auto isMeant = [&](const Json& event) {
        return textIn(event, identity) == id &&
               (version == 2 || !type || textIn(event, "event_type") == type);
    };
    if (operation == u"ack") {
        std::erase_if(events, isMeant);
    } else if (operation == u"put") {
        const Json* stored = member(record, "event");
        const Json event = normalised(stored ? *stored : Json());
        if (!isMeant(event))
            return;
        const auto known = findEvent(events, *textIn(event, "event_id"));
        if (known == events.end())
            events.push_back(event);
        else
            *known = event;
    }
}

std::optional<Json> openLine(const QByteArray& line, const QByteArray& key) {
    const std::optional<QByteArray> text = openRecord(key, line);
    return text ? parseJson(*text) : std::nullopt;
}

std::vector<Json> readJournal(const QString& path, const QByteArray& key) {
    std::vector<Json> events;
    if (!QFile::exists(path))
        return events;
    for (const QByteArray& line : readFile(path).split('\n')) {
        try {
            if (const std::optional<Json> record = openLine(line, key))
                applyRecord(*record, events);
        } catch (const Error&) {
            // An event that would not be taken today is no loss.
        }
    }
    return events;
}

void appendLine(const QString& path, const QByteArray& line) {
    QFile file(path);
    if (!QDir().mkpath(QFileInfo(path).path()) || !file.open(QIODevice::ReadWrite | QIODevice::Append))
        throw SystemError(QStringLiteral("cannot write %1: %2").arg(path, file.errorString()));
    // A line that a crash cut short must not take this one with it.
    char last = '\n';
    if (file.size() > 0 && file.seek(file.size() - 1))
        file.getChar(&last);
    const QByteArray text = (last == '\n' ? "" : "\n") + line + '\n';
    if (file.write(text) != text.size())
        throw SystemError(QStringLiteral("cannot write %1: %2").arg(path, file.errorString()));
    flushToDisk(file);
}

Json putRecord(const Json& event) {
    return {{"v", 2}, {"op", "put"}, {"event_id", event["event_id"]}, {"event", event}};
}

// `nonces` has one for each event.
void compact(const QString& path, const QByteArray& key, const std::vector<Json>& events,
             QByteArrayView nonces) {
    QByteArray content;
    for (const Json& event : events) {
        content += sealRecord(key, nonces.first(gcmNonceSize), jsonBytes(putRecord(event))) + '\n';
        nonces = nonces.sliced(gcmNonceSize);
    }
    writeFileDurably(path, content);
}

} // namespace

OperationalErrorOutbox::OperationalErrorOutbox(Clock& clock, RandomSource& random, StoredKey& key,
                                               const QString& folder, LogLine print)
    : m_clock(clock)
    , m_random(random)
    , m_key(key)
    , m_file(folder + QStringLiteral("/operational-error-outbox.log.enc"))
    , m_print(std::move(print)) {}

Task<> OperationalErrorOutbox::putEvent(Json event) {
    return m_queue.add([this, event = std::move(event)] { return put(event); });
}

Task<> OperationalErrorOutbox::acknowledgeEvent(QString eventId) {
    return m_queue.add([this, eventId = std::move(eventId)] { return acknowledge(eventId); });
}

Task<std::vector<Json>> OperationalErrorOutbox::pendingEvents(int limit) {
    return m_queue.add([this, limit] { return pending(limit); });
}

Task<> OperationalErrorOutbox::clear() {
    return m_queue.add([this] { return removeFiles(); });
}

Task<> OperationalErrorOutbox::put(Json event) {
    event = normalised(std::move(event));
    std::vector<Json> events = co_await replay();
    if (findEvent(events, *textIn(event, "event_id")) != events.end())
        co_return;
    if (events.size() >= mostEvents)
        throw StateError(QStringLiteral("operational error outbox is full"));
    events.push_back(event);
    co_await append(putRecord(event), std::move(events));
}

Task<> OperationalErrorOutbox::acknowledge(QString eventId) {
    std::vector<Json> events = co_await replay();
    const auto event = findEvent(events, eventId);
    if (event == events.end())
        co_return;
    events.erase(event);
    co_await append({{"v", 2}, {"op", "ack"}, {"event_id", eventId}}, std::move(events));
}

Task<std::vector<Json>> OperationalErrorOutbox::pending(int limit) {
    std::vector<Json> events = co_await replay();
    events.resize(std::min<std::size_t>(events.size(), std::clamp(limit, 1, 100)));
    co_return events;
}

Task<> OperationalErrorOutbox::removeFiles() {
    removeRecords(m_file);
    co_return;
}

Task<std::vector<Json>> OperationalErrorOutbox::replay() {
    const QByteArray key = co_await m_key.get();
    co_await onWorker([path = m_file, key] { finishReplacement(path, key); });
    if (QFileInfo(m_file).size() > largestJournal) {
        const auto now = std::chrono::floor<std::chrono::milliseconds>(m_clock.now().time_since_epoch());
        if (!QFile::rename(m_file, m_file + QStringLiteral(".overflow.%1").arg(now.count())))
            throw SystemError(QStringLiteral("cannot set %1 aside").arg(m_file));
        m_print(QStringLiteral("OperationalErrorOutbox: quarantined oversized encrypted outbox"));
    }
    co_return co_await onWorker([path = m_file, key] { return readJournal(path, key); });
}

// Adds the record, after which `events` are pending.
Task<> OperationalErrorOutbox::append(Json record, std::vector<Json> events) {
    const QByteArray key = co_await m_key.get();
    const QByteArray line = sealRecord(key, m_random.bytes(gcmNonceSize), jsonBytes(record));
    co_await onWorker([path = m_file, line] { appendLine(path, line); });
    // What was confirmed must have grown to as much as what is pending, or a full outbox would be written
    // anew at every step.
    qint64 pending = 0;
    for (const Json& event : events)
        pending += jsonBytes(event).size() * 4 / 3;
    constexpr qint64 compactedAtMostFrom = largestJournal - (1 << 20);
    if (QFileInfo(m_file).size() < std::clamp(2 * pending, compactedFrom, compactedAtMostFrom))
        co_return;
    const QByteArray nonces = m_random.bytes(gcmNonceSize * static_cast<qsizetype>(events.size()));
    co_await onWorker([path = m_file, key, events, nonces] { compact(path, key, events, nonces); });
}

} // namespace vossik

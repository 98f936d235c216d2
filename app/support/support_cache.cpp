/*
 * Stores the last session with its account in the preferences, and messages and pictures as files
 * in the folder cs_cache. The stored session counts only while the stored account equals the one
 * that m_readAccount gives. Writing and clearing are queued in m_changes, while reading goes past
 * that queue. A failed read gives an empty result, and a failed write is dropped.
 */
#include "support/support_cache.h"

#include "base/async/worker.h"
#include "base/files.h"
#include "base/regex.h"

#include <QDir>

namespace vossik {

namespace {

const QString sessionEntry = QStringLiteral("cs_last_session_uuid");
const QString accountEntry = QStringLiteral("cs_last_session_account");

} // namespace

SupportCache::SupportCache(PreferencesStore& preferences, QString supportFolder,
                           std::function<Task<QString>()> readAccount)
    : m_preferences(preferences)
    , m_folder(std::move(supportFolder) + QStringLiteral("/cs_cache"))
    , m_readAccount(std::move(readAccount)) {}

Task<QString> SupportCache::readLastSessionUuid() {
    try {
        const QString account = co_await m_readAccount();
        // With no account stored the comparison fails too, so the session is never given without a
        // matching owner.
        if (m_preferences.readText(accountEntry) == account)
            co_return m_preferences.readText(sessionEntry).value_or(QString());
    } catch (const std::exception&) {
        // The service tells which one it is.
    }
    co_return QString();
}

Task<> SupportCache::writeLastSessionUuid(QString session) {
    return m_changes.add([this, session] { return writeLastSessionUuidNow(session); });
}

Task<> SupportCache::writeLastSessionUuidNow(QString session) {
    try {
        const QString account = co_await m_readAccount();
        // The account last, so that a half-written pair belongs to nobody else.
        if (m_preferences.readText(accountEntry) != account)
            co_await m_preferences.remove(accountEntry);
        // The account is stored only once the session is. When this write fails after a change of
        // account, no account is named and reading gives nothing.
        if (co_await m_preferences.write(sessionEntry, session))
            co_await m_preferences.write(accountEntry, account);
    } catch (const std::exception&) {
        // The next start shows the conversation a moment later.
    }
}

QString SupportCache::fileOf(QStringView kind, const QString& session, const QString& end) const {
    // Dots and slashes become underscores too, so a session cannot lead out of the folder: a/b
    // gives msgs_a_b.json. The copy is there because replace() changes the string in place.
    static const QRegularExpression unsafe = regex(u"[^A-Za-z0-9_-]");
    return m_folder + u'/' + kind.toString() + u'_' + QString(session).replace(unsafe, u"_"_qs) + end;
}

Task<QList<SupportChatMessage>> SupportCache::loadCachedMessages(QString session) {
    // A missing file comes back as empty bytes. Without a parsed list supportMessagesIn() gets
    // null and gives an empty list.
    const QByteArray content = co_await read(fileOf(u"msgs", session, QStringLiteral(".json")));
    const std::optional<Json> list = parseJson(content);
    co_return supportMessagesIn(list ? &*list : nullptr);
}

Task<> SupportCache::saveCachedMessages(QString session, QList<SupportChatMessage> messages) {
    // Failed messages are left out: toJson() does not write their occasion, so once loaded they
    // would pass for messages that the service has.
    Json list = Json::array();
    for (const SupportChatMessage& message : messages)
        if (!message.hasFailed())
            list.push_back(message.toJson());
    return write(fileOf(u"msgs", session, QStringLiteral(".json")), jsonBytes(list));
}

Task<QByteArray> SupportCache::picture(QString session, std::int64_t number) {
    return read(fileOf(u"img", session, u'_' + QString::number(number)));
}

Task<> SupportCache::savePicture(QString session, std::int64_t number, QByteArray picture) {
    return write(fileOf(u"img", session, u'_' + QString::number(number)), std::move(picture));
}

Task<> SupportCache::clear() {
    return m_changes.add([this] { return clearNow(); });
}

Task<> SupportCache::clearNow() {
    // The account goes first: should a later step fail, the session left behind matches nobody.
    co_await m_preferences.remove(accountEntry);
    co_await m_preferences.remove(sessionEntry);
    co_await onWorker([folder = m_folder] { QDir(folder).removeRecursively(); });
}

Task<QByteArray> SupportCache::read(QString file) {
    try {
        co_return co_await onWorker([file] { return readFile(file); });
    } catch (const std::exception&) {
        co_return QByteArray();
    }
}

Task<> SupportCache::write(QString file, QByteArray content) {
    try {
        // Awaited here instead of handed on, since only then does the catch below see a failure.
        co_await m_changes.add(
            [file, content] { return onWorker([file, content] { writeFileDurably(file, content); }); });
    } catch (const std::exception&) {
        // It is asked of the service again.
    }
}

} // namespace vossik

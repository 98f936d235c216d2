// Keeps the last support conversation on the disk, so that the chat shows it at once. It belongs to one
// account and goes with it.
#pragma once

#include "foundation/preferences_store.h"
#include "support/support_chat_message.h"

namespace vossik {

// Nothing here fails: the chat works without it.
class SupportCache {
public:
    // `readAccount` names who is signed in, and at which airport.
    SupportCache(PreferencesStore& preferences, QString supportFolder,
                 std::function<Task<QString>()> readAccount);

    // The account's last conversation; empty when there is none.
    Task<QString> readLastSessionUuid();
    Task<> writeLastSessionUuid(QString session);

    Task<QList<SupportChatMessage>> loadCachedMessages(QString session);
    Task<> saveCachedMessages(QString session, QList<SupportChatMessage> messages);
    // Empty when it is not there.
    Task<QByteArray> picture(QString session, std::int64_t number);
    Task<> savePicture(QString session, std::int64_t number, QByteArray picture);

    // Forgets all of it.
    Task<> clear();

private:
    Task<> writeLastSessionUuidNow(QString session);
    Task<> clearNow();
    QString fileOf(QStringView kind, const QString& session, const QString& end) const;
    Task<QByteArray> read(QString file);
    Task<> write(QString file, QByteArray content);

    PreferencesStore& m_preferences;
    const QString m_folder;
    const std::function<Task<QString>()> m_readAccount;
    Serial m_changes; // so that nothing of an account is written after it has gone
};

} // namespace vossik

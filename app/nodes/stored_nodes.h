// Keeps the account's nodes on the disk, sealed, for a start without network.
#pragma once

#include "foundation/secure_storage.h"
#include "identity/key_bundle.h"
#include "nodes/guarded_writes.h"
#include "nodes/subscription_cache.h"

namespace vossik {

// Read only for the account, device and session that they were written for.
class StoredNodes {
public:
    using ReadKeyBundle = std::function<Task<std::optional<KeyBundle>>()>;

    StoredNodes(ReadKeyBundle readKeyBundle, SecureStorageService& storage, Clock& clock, LogLine log,
                LogLine print);

    struct Record {
        QList<ServerNode> nodes;
        QString content; // that they were read from
        std::chrono::system_clock::time_point storedAt;
    };
    // None when there is no record that may be used. The disk is read once for a session, unless a record
    // was only too old. Fails with a cancellation when the scope changes meanwhile.
    Task<std::optional<Record>> readNodeCache(FetchScope scope, bool allowExpired);
    // Nothing is written while nobody is signed in. What was there stays when the scope changes meanwhile.
    Task<> writeNodeCache(FetchScope scope, QString content, QList<ServerNode> nodes);
    Task<> remove();

private:
    Task<std::optional<QString>> readText();
    Task<> writeText(std::optional<QString> text);
    Task<> removeForeign(FetchScope scope, QString foreign);
    void log(const QString& line) const { m_log(QStringLiteral("[Sub] ") + line); }

    const ReadKeyBundle m_readKeyBundle;
    SecureStorageService& m_storage;
    Clock& m_clock;
    const LogLine m_log;
    const LogLine m_print;
    std::optional<FetchScope> m_tried;
    GuardedWrites m_writes;
};

} // namespace vossik

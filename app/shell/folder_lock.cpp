#include "shell/folder_lock.h"

#include <QDir>
#include <QTemporaryFile>

namespace vossik {

FolderLock::FolderLock(const QString& folder)
    : m_folder(folder)
    , m_file(folder + QStringLiteral("/client.lock")) {
    QDir().mkpath(folder);
    m_file.setStaleLockTime(0); // a client may run for weeks
}

std::optional<StartupIssue> FolderLock::lock() {
    // One that is about to end, as before a restart, is waited for.
    constexpr int patienceMs = 3000;
    if (m_file.isLocked() || m_file.tryLock(patienceMs) || m_file.error() != QLockFile::LockFailedError)
        return std::nullopt;
    // A client that runs holds the file, so one that can be removed has been left: by another computer in a
    // folder on a server, half written when the power went, or where a full disk takes no other file.
    if (m_file.removeStaleLockFile() && (m_file.tryLock() || m_file.error() != QLockFile::LockFailedError))
        return std::nullopt;
    if (!QTemporaryFile(m_folder + QStringLiteral("/XXXXXX")).open()) {
        if (!QFileInfo::exists(m_folder + QStringLiteral("/client.lock")))
            return std::nullopt; // and none can be made
        return StartupIssue{.closedFolder = QDir::toNativeSeparators(m_folder)};
    }
    qint64 process = 0;
    QString computer, program;
    m_file.getLockInfo(&process, &computer, &program);
    return StartupIssue{.otherClient = QStringLiteral("%1, %2 %3").arg(computer, program).arg(process)};
}

} // namespace vossik

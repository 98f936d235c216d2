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
#ifdef Q_OS_WIN
    // In a folder on a server, another computer may have left it. Windows removes no file that is still open.
    if (m_file.removeStaleLockFile() && m_file.tryLock())
        return std::nullopt;
#endif
    // There the lock of a client that was killed stays for ever.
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

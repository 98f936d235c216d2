#include "tunnel/egress/guarded_folder.h"

#include <QFile>
#include <QFileInfo>
#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace vossik {

namespace {

QString linkRefusal() {
    return QStringLiteral("transactional egress handle must not be a reparse point");
}

int openBelow(const std::vector<OpenFile>& chain, int folder, const QString& path, int flags) {
    const QByteArray name =
        chain.empty() ? QByteArrayLiteral("/") : QFile::encodeName(QFileInfo(path).fileName());
    return openat(folder, name.constData(), flags | O_NOFOLLOW | O_CLOEXEC, 0600);
}

[[noreturn]] void refuseFolder(const QString& path, int code) {
    const QFileInfo info(path);
    if (info.isSymLink())
        throw FileSystemError(QStringLiteral("transactional egress directory chain contains a reparse point"),
                              path);
    if (code == ENOTDIR)
        throw FileSystemError(QStringLiteral("transactional egress path component is not a directory"), path);
    throw FileSystemError(QStringLiteral("transactional egress directory guard open failed"), path, "openat",
                          code);
}

} // namespace

void OpenFile::fail(const char* message, const char* function) const {
    throw FileSystemError(QString::fromLatin1(message), m_path, function, errno);
}

OpenFile::~OpenFile() {
    if (m_handle >= 0)
        close(int(m_handle));
}

std::int64_t OpenFile::size() const {
    struct stat status;
    if (fstat(int(m_handle), &status) != 0)
        fail("transactional egress file size unavailable", "fstat");
    return status.st_size;
}

std::int64_t OpenFile::readSome(char* to, std::int64_t count) const {
    const ssize_t read = ::read(int(m_handle), to, std::size_t(count));
    if (read < 0)
        fail("transactional egress file read failed", "read");
    return read;
}

std::int64_t OpenFile::writeSome(const char* from, std::int64_t count) const {
    const ssize_t written = ::write(int(m_handle), from, std::size_t(count));
    if (written < 0)
        fail("transactional egress file write failed", "write");
    return written;
}

void OpenFile::flush() const {
    if (fsync(int(m_handle)) != 0)
        fail("transactional egress file flush failed", "fsync");
}

void OpenFile::rewind() const {
    if (lseek(int(m_handle), 0, SEEK_SET) != 0)
        fail("transactional egress file rewind failed", "lseek");
}

bool OpenFile::tryToLock() const {
    if (flock(int(m_handle), LOCK_EX | LOCK_NB) == 0)
        return true;
    if (errno != EWOULDBLOCK)
        fail("transactional egress lock acquisition failed", "flock");
    return false;
}

// Each folder is opened by its name within the one before, so that none can be exchanged meanwhile.
GuardedFolder::GuardedFolder(const QString& path) {
    for (const QString& folder : folderChain(path)) {
        const int parent = m_chain.empty() ? AT_FDCWD : int(m_chain.back().m_handle);
        int handle = openBelow(m_chain, parent, folder, O_RDONLY | O_DIRECTORY);
        if (handle < 0 && errno == EACCES) // a folder that may be passed, but not read
            handle = openBelow(m_chain, parent, folder, O_PATH | O_DIRECTORY);
        if (handle < 0 && errno == ENOENT) {
            if (mkdirat(parent, QFile::encodeName(QFileInfo(folder).fileName()).constData(), 0700) != 0 &&
                errno != EEXIST)
                throw FileSystemError(
                    QStringLiteral("transactional egress private directory creation failed"), folder,
                    "mkdirat", errno);
            handle = openBelow(m_chain, parent, folder, O_RDONLY | O_DIRECTORY);
        }
        if (handle < 0)
            refuseFolder(folder, errno);
        m_chain.emplace_back(handle, folder);
        m_path = folder;
    }
    if (fchmod(int(m_chain.back().m_handle), 0700) != 0)
        throw FileSystemError(QStringLiteral("transactional egress private DACL application failed"), m_path,
                              "fchmod", errno);
}

std::optional<OpenFile> GuardedFolder::open(const QString& name) const {
    const int handle = openBelow(m_chain, int(m_chain.back().m_handle), pathOf(name), O_RDONLY);
    if (handle < 0 && errno == ENOENT)
        return std::nullopt;
    if (handle < 0 && errno == ELOOP)
        throw FileSystemError(linkRefusal(), pathOf(name));
    if (handle < 0)
        throw FileSystemError(QStringLiteral("transactional egress file open failed"), pathOf(name), "openat",
                              errno);
    return std::make_optional<OpenFile>(handle, pathOf(name));
}

OpenFile GuardedFolder::create(const QString& name) const {
    const int handle =
        openBelow(m_chain, int(m_chain.back().m_handle), pathOf(name), O_RDWR | O_CREAT | O_EXCL);
    if (handle < 0)
        throw FileSystemError(QStringLiteral("transactional egress file create-new failed"), pathOf(name),
                              "openat", errno);
    return {handle, pathOf(name)};
}

OpenFile GuardedFolder::openLock(const QString& name) const {
    const int handle = openBelow(m_chain, int(m_chain.back().m_handle), pathOf(name), O_RDWR | O_CREAT);
    if (handle < 0 && errno == ELOOP)
        throw FileSystemError(linkRefusal(), pathOf(name));
    if (handle < 0)
        throw FileSystemError(QStringLiteral("transactional egress lock file open failed"), pathOf(name),
                              "openat", errno);
    return {handle, pathOf(name)};
}

int GuardedFolder::rename(const QString& from, const QString& to, bool replaces) const {
    const int folder = int(m_chain.back().m_handle);
    const bool isDone = renameat2(folder, QFile::encodeName(from).constData(), folder,
                                  QFile::encodeName(to).constData(), replaces ? 0 : RENAME_NOREPLACE) == 0 &&
                        fsync(folder) == 0;
    return isDone ? 0 : errno;
}

bool GuardedFolder::isPassing(int) {
    return false;
}

void GuardedFolder::remove(const QString& name) const {
    unlinkat(int(m_chain.back().m_handle), QFile::encodeName(name).constData(), 0);
}

} // namespace vossik

/*
 * Stands in for the system's flush and write functions, so that a test can end its process at a
 * chosen flush and find on disk what a power cut could have left. The constructor registers the
 * one disk that these functions consult. From then on each flush below the folder copies a file's
 * content, or the names in a folder, into two maps. A killed process leaves the folder as it is.
 * An end without power builds a second folder from the maps, which comeBack puts in place of the
 * first before the next start.
 */
#include "tests/journeys/steps/frail_disk.h"

#include <QDir>
#include <QDirIterator>
#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace {

vossik::FrailDisk* disk = nullptr;

} // namespace

// These stand before the system's own.
extern "C" int fsync(int descriptor) {
    if (!disk)
        return int(syscall(SYS_fsync, descriptor));
    // Nothing is really synced here: only the process dies, so the kernel keeps what was written,
    // and the loss is played by leaveFlushed.
    disk->flush(descriptor);
    return 0;
}

extern "C" int fdatasync(int descriptor) {
    return fsync(descriptor);
}

extern "C" ssize_t write(int descriptor, const void* data, size_t size) {
    if (disk && disk->refuses(descriptor)) {
        errno = ENOSPC;
        return -1;
    }
    return syscall(SYS_write, descriptor, data, size);
}

namespace vossik {

namespace {

const QString afterPowerCut = QStringLiteral(".after_power_cut");

QString pathOf(int descriptor) {
    return QFile::symLinkTarget(QStringLiteral("/proc/self/fd/%1").arg(descriptor));
}

// Takes a path, or an open descriptor with an empty path and AT_EMPTY_PATH; both give the same key
// for the same file, which is how m_names finds its entry in m_contents.
std::pair<std::uint64_t, std::int64_t> fileOf(int folder, const char* path, int flags) {
    struct statx status{};
    statx(folder, path, flags, STATX_INO | STATX_BTIME, &status);
    return {status.stx_ino, status.stx_btime.tv_sec * 1'000'000'000 + status.stx_btime.tv_nsec};
}

QByteArray contentOf(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

QStringList filesBelow(const QString& folder) {
    QStringList files;
    for (QDirIterator all(folder, QDir::Files | QDir::Hidden, QDirIterator::Subdirectories); all.hasNext();)
        files += all.next();
    files.sort();
    return files;
}

} // namespace

FrailDisk::FrailDisk(QString folder, std::uint64_t seed, std::function<void(End)> beforeEnd)
    : m_folder(std::move(folder))
    , m_random(seed)
    , m_beforeEnd(std::move(beforeEnd)) {
    for (const QString& path : filesBelow(m_folder)) {
        const File file = fileOf(AT_FDCWD, QFile::encodeName(path), 0);
        m_names[path] = file;
        m_contents[file] = contentOf(path);
    }
    disk = this;
}

void FrailDisk::endAtFlush(int number, End how) {
    const std::lock_guard lock(m_mutex);
    m_flushesLeft = number;
    m_end = how;
}

void FrailDisk::flush(int descriptor) {
    const QString path = pathOf(descriptor);
    if (!path.startsWith(m_folder))
        return;
    const std::lock_guard lock(m_mutex);
    // Only flushes below the folder count. With 3, the first two leave 2 and 1, and the third
    // reaches 0 and ends the process.
    const bool isLast = m_end && --m_flushesLeft <= 0;
    // Half of the ends come before this flush is noted and half after it, so a caller may have
    // lost what it was just flushing.
    if (isLast && m_random.below(2) == 0)
        endLocked(*m_end);
    // Flushing a file notes its content but not its name; the name lasts only once its folder is
    // flushed too.
    if (QFileInfo(path).isDir())
        noteFolder(path);
    else
        m_contents[fileOf(descriptor, "", AT_EMPTY_PATH)] =
            contentOf(QStringLiteral("/proc/self/fd/%1").arg(descriptor));
    if (isLast)
        endLocked(*m_end);
}

void FrailDisk::noteFolder(const QString& path) {
    // Names directly in the folder are read anew below, so removed and renamed files drop out.
    // Deeper names go only when their own folder is gone: after a flush of /a, /a/b/x stays noted
    // as long as /a/b exists.
    std::erase_if(m_names, [&path](const auto& name) {
        const QString folder = QFileInfo(name.first).path();
        return folder == path || (folder.startsWith(path + u'/') && !QFileInfo::exists(folder));
    });
    for (const QFileInfo& file : QDir(path).entryInfoList(QDir::Files | QDir::Hidden))
        m_names[file.filePath()] = fileOf(AT_FDCWD, QFile::encodeName(file.filePath()), 0);
}

bool FrailDisk::refuses(int descriptor) const {
    // Programs that the client starts write too, before they are programs of their own.
    return m_isFull && getpid() == m_process && pathOf(descriptor).startsWith(m_folder);
}

void FrailDisk::end(End how) {
    const std::lock_guard lock(m_mutex);
    endLocked(how);
}

void FrailDisk::endLocked(End how) {
    // The folder that leaveFlushed writes begins with the same path as m_folder, so a full disk
    // would refuse it as well.
    m_isFull = false;
    m_beforeEnd(how);
    if (how == End::withoutPower)
        leaveFlushed();
    raise(SIGKILL);
    std::abort();
}

void FrailDisk::leaveFlushed() {
    std::map<QString, std::optional<QByteArray>> left;
    for (const auto& [path, file] : m_names)
        left[path] = m_contents[file]; // empty when its name alone was flushed
    // Files that were never flushed join without content, which stands for a file that is not
    // there.
    for (const QString& path : filesBelow(m_folder))
        left.try_emplace(path);
    for (auto& [path, content] : left) {
        // Each path decides for itself whether it has its present state or the flushed one, so a
        // new file can survive while an older change beside it is lost. A file deleted since its
        // flush can come back the same way.
        if (m_random.below(2) == 0)
            content = QFileInfo::exists(path) ? std::optional(contentOf(path)) : std::nullopt;
        if (!content)
            continue;
        // For a folder /x/client, the file /x/client/a/b goes to /x/client.after_power_cut/a/b.
        const QString place = m_folder + afterPowerCut + path.sliced(m_folder.size());
        QDir().mkpath(QFileInfo(place).path());
        QFile file(place);
        if (file.open(QIODevice::WriteOnly))
            file.write(*content);
    }
}

void FrailDisk::comeBack(const QString& folder) {
    // After a plain kill there is no such folder, and everything stays as it was.
    if (QFileInfo::exists(folder + afterPowerCut)) {
        QDir(folder).removeRecursively();
        QDir().rename(folder + afterPowerCut, folder);
    }
}

} // namespace vossik

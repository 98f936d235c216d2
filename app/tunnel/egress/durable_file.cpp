/*
 * Replaces and removes one file through renames, under a lock taken when the object is made. New
 * content is written to a sibling in the same folder and verified there before it takes the file's
 * name. Waiting for the lock or for a rename blocks the calling thread.
 */
#include "tunnel/egress/durable_file.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QFileInfo>
#include <QScopeGuard>
#include <QThread>
#include <atomic>
#include <chrono>

namespace vossik {

// lock() uses the other three members, so m_lock has to be declared after them.
DurableFile::DurableFile(const QString& path)
    : m_path(path)
    , m_name(QFileInfo(path).fileName())
    , m_folder(QFileInfo(path).absolutePath())
    , m_lock(lock()) {}

OpenFile DurableFile::lock() const {
    constexpr int mostTries = 120;
    const QString name = m_name + QStringLiteral(".lock");
    // 120 tries with 119 pauses of 25 ms between them make about 3 s before it throws.
    for (int tries = 1;; ++tries) {
        OpenFile file = m_folder.openLock(name);
        if (file.tryToLock())
            return file;
        if (tries == mostTries)
            throw FileSystemError(QStringLiteral("transactional egress lock acquisition failed"),
                                  m_path + QStringLiteral(".lock"));
        QThread::msleep(25);
    }
}

// The process id keeps processes apart, and the counter keeps apart names made within the same
// microsecond.
QString DurableFile::sibling(const char* ending) const {
    static std::atomic<std::uint64_t> counter = 0;
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return QStringLiteral("%1.%2_%3_%4.%5")
        .arg(m_name)
        .arg(QCoreApplication::applicationPid())
        .arg(std::chrono::duration_cast<std::chrono::microseconds>(now).count())
        .arg(++counter)
        .arg(QString::fromLatin1(ending));
}

std::optional<QByteArray> DurableFile::readBounded(std::int64_t limit) const {
    const std::optional<OpenFile> file = m_folder.open(m_name);
    return file ? std::optional(file->read(limit)) : std::nullopt;
}

void DurableFile::replaceContents(QByteArrayView content, std::int64_t limit, const QString& mismatch) const {
    const QString fresh = sibling("tmp");
    const auto end = qScopeGuard([this, &fresh] { m_folder.remove(fresh); }); // when it was not installed
    m_folder.create(fresh).writeNewVerified(content);
    rename(fresh, m_name, readBounded(limit).has_value(), "durable egress intent rename failed");
    // A file that is missing by now counts as a mismatch too, since an empty optional equals no
    // content.
    if (readBounded(limit) != content)
        throw StateError(mismatch);
}

// Up to 8 tries, with pauses of 20, 40 and so on to 140 ms, 560 ms in all. A refusal that will not
// pass throws at once.
void DurableFile::rename(const QString& from, const QString& to, bool replaces, const char* failure) const {
    for (int tries = 1;; ++tries) {
        const int refusal = m_folder.rename(from, to, replaces);
        if (refusal == 0)
            return;
        if (tries == 8 || !GuardedFolder::isPassing(refusal))
            throw FileSystemError(QString::fromLatin1(failure), m_path, "rename", refusal);
        QThread::msleep(std::uint32_t(20 * tries));
    }
}

std::optional<QString> DurableFile::move(const char* ending) const {
    if (!m_folder.open(m_name))
        return std::nullopt;
    const QString to = sibling(ending);
    rename(m_name, to, false, "durable egress intent clear failed");
    return to;
}

// Renaming first frees the name before the deletion; without a file nothing happens.
void DurableFile::remove() const {
    if (const std::optional<QString> moved = move("cleared"))
        m_folder.remove(*moved);
}

void DurableFile::putAside() const {
    move("damaged");
}

} // namespace vossik

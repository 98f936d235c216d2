#include "base/files.h"

#include "base/error.h"
#include "base/regex.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QSaveFile>
#include <QThread>
#include <cerrno>

#ifdef Q_OS_WIN
#include <io.h>
#else
#include <fcntl.h>
#include <unistd.h>
#endif

namespace vossik {

namespace {

// Windows replaces no file that a virus scanner or a backup has open, which they do for moments, and opens
// none that is just being replaced.
#ifdef Q_OS_WIN
constexpr int mostTries = 10;
#else
constexpr int mostTries = 1;
#endif

[[noreturn]] void fail(const char* what, const QString& path, const QString& reason) {
    throw SystemError(QStringLiteral("%1 %2: %3").arg(QString::fromLatin1(what), path, reason));
}

// The new name of a file is safe only once its folder is on the disk; Windows sees to that itself.
void flushFolder([[maybe_unused]] const QString& folder) {
#ifndef Q_OS_WIN
    const int descriptor = open(QFile::encodeName(folder).constData(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    // Some file systems cannot flush folders and say EINVAL.
    const bool flushed = descriptor >= 0 && (fsync(descriptor) == 0 || errno == EINVAL);
    const int error = errno;
    if (descriptor >= 0)
        close(descriptor);
    if (!flushed)
        fail("cannot flush", folder, qt_error_string(error));
#endif
}

} // namespace

QByteArray readFile(const QString& path) {
    QFile file(path);
    for (int tries = 1; !file.open(QIODevice::ReadOnly); ++tries) {
        if (tries == mostTries || !file.exists())
            fail("cannot read", path, file.errorString());
        QThread::msleep(100);
    }
    QByteArray content = file.readAll();
    if (file.error() != QFileDevice::NoError)
        fail("cannot read", path, file.errorString());
    return content;
}

// QFile's own flush() hands the data to the system, which may keep it for half a minute.
void flushToDisk(QFileDevice& file) {
    if (!file.flush())
        fail("cannot write", file.fileName(), file.errorString());
#ifdef Q_OS_WIN
    const bool isFlushed = _commit(file.handle()) == 0;
#else
    const bool isFlushed = fsync(file.handle()) == 0;
#endif
    if (!isFlushed)
        fail("cannot write", file.fileName(), qt_error_string(errno));
}

void removeUnfinishedCopies(const QString& path) {
    const QFileInfo file(path);
    // The ending of six letters is QSaveFile's; a user may have made a "backup".
    static const QRegularExpression ending = regex(u"^\\.(?!backup$)[A-Za-z]{6}$");
    for (const QString& name : QDir(file.path()).entryList(QDir::Files | QDir::Hidden))
        if (name.startsWith(file.fileName()) && ending.match(name.sliced(file.fileName().size())).hasMatch())
            QFile::remove(file.path() + u'/' + name);
}

void writeFileDurably(const QString& path, QByteArrayView content) {
    const QString folder = QFileInfo(path).absolutePath();
    if (!QDir().mkpath(folder))
        fail("cannot make", folder, QStringLiteral("the system refused"));
    for (int tries = 1;; ++tries) {
        QSaveFile file(path);
        if (!file.open(QIODevice::WriteOnly) || file.write(content.data(), content.size()) != content.size())
            fail("cannot write", path, file.errorString());
        flushToDisk(file);
        if (file.commit())
            break;
        if (tries == mostTries)
            fail("cannot replace", path, file.errorString());
        QThread::msleep(100);
    }
    flushFolder(QFileInfo(QFileInfo(path).canonicalFilePath()).path());
}

} // namespace vossik

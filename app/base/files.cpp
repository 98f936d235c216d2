#include "base/files.h"

#include "base/error.h"
#include "base/regex.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QSaveFile>
#include <QThread>
#include <cerrno>
#include <filesystem>

#ifdef Q_OS_WIN
#include <io.h>
#include <windows.h>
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

#ifdef Q_OS_WIN

namespace {

// A file or folder that is open.
class OpenEntry {
public:
    explicit OpenEntry(const std::wstring& path, DWORD access = 0, DWORD flags = 0)
        : m_handle(CreateFileW(path.c_str(), access, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                               nullptr, OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS | flags, nullptr)) {}
    ~OpenEntry() {
        if (m_handle != INVALID_HANDLE_VALUE)
            CloseHandle(m_handle);
    }
    OpenEntry(const OpenEntry&) = delete;
    OpenEntry& operator=(const OpenEntry&) = delete;

    // Where it lies, whatever links have led there.
    std::wstring place() const {
        std::wstring place(32768, L'\0');
        place.resize(GetFinalPathNameByHandleW(m_handle, place.data(), DWORD(place.size()), 0));
        return place;
    }
    bool remove() const {
        FILE_DISPOSITION_INFO removal{TRUE};
        return SetFileInformationByHandle(m_handle, FileDispositionInfo, &removal, sizeof removal);
    }

private:
    const HANDLE m_handle;
};

bool isFolder(const std::wstring& path) {
    constexpr DWORD kinds = FILE_ATTRIBUTE_DIRECTORY | FILE_ATTRIBUTE_REPARSE_POINT;
    return (GetFileAttributesW(path.c_str()) & kinds) == FILE_ATTRIBUTE_DIRECTORY;
}

// What lies elsewhere stays: then a link has taken the place of a folder above.
bool removeTreeAt(const std::wstring& place) {
    WIN32_FIND_DATAW inner;
    const HANDLE search =
        isFolder(place) ? FindFirstFileW((place + L"\\*").c_str(), &inner) : INVALID_HANDLE_VALUE;
    if (search != INVALID_HANDLE_VALUE) {
        do {
            if (const std::wstring name = inner.cFileName; name != L"." && name != L"..")
                removeTreeAt(place + L'\\' + name);
        } while (FindNextFileW(search, &inner));
        FindClose(search);
    }
    const OpenEntry entry(place, DELETE, FILE_FLAG_OPEN_REPARSE_POINT); // of a link, the link itself
    return entry.place() == place && entry.remove();
}

} // namespace

bool removeTree(const QString& folder, const QString& name) {
    const std::wstring place = OpenEntry(QDir::toNativeSeparators(folder).toStdWString()).place();
    return !place.empty() && removeTreeAt(place + L'\\' + name.toStdWString());
}

#else

bool removeTree(const QString& folder, const QString& name) {
    std::error_code failure;
    return std::filesystem::remove_all((folder + u'/' + name).toStdString(), failure) > 0 && !failure;
}

#endif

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

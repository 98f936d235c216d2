// A folder of this user alone, kept in its place while somebody works in it: no link can lead the way, or one
// of its files, to elsewhere.
#pragma once

#include "base/error.h"

#include <QByteArray>
#include <cstdint>
#include <optional>
#include <vector>

namespace vossik {

// Its text also names the path, and what the system said.
class FileSystemError : public SystemError {
public:
    FileSystemError(const QString& message, QString path);
    // The system's function failed with this code.
    FileSystemError(const QString& message, QString path, const char* function, int code);

    QString typeName() const override { return QStringLiteral("FileSystemError"); }
    QString text() const override { return m_text; }
    const QString& path() const { return m_path; }

private:
    QString m_path;
    QString m_text;
};

// A file or folder that the system holds open for us.
class OpenFile {
public:
    OpenFile(std::intptr_t handle, QString path);
    OpenFile(OpenFile&& other) noexcept;
    OpenFile& operator=(OpenFile&&) = delete;
    ~OpenFile();

    // All of it. Less than a byte, or more than the limit, is a FormatError.
    QByteArray read(std::int64_t limit) const;
    // Into a new file. Returns when the disk has it and it reads the same.
    void writeNewVerified(QByteArrayView content) const;
    // False while it is locked elsewhere, also by another worker. The lock lasts as long as this object.
    bool tryToLock() const;

private:
    friend class GuardedFolder;
    std::int64_t size() const;
    QByteArray readBytes(std::int64_t count) const;
    // One call of the system each; they give how many bytes it took.
    std::int64_t readSome(char* to, std::int64_t count) const;
    std::int64_t writeSome(const char* from, std::int64_t count) const;
    void flush() const;
    void rewind() const;
    [[noreturn]] void fail(const char* message, const char* function) const;

    std::intptr_t m_handle;
    QString m_path;
};

class GuardedFolder {
public:
    // Makes what is missing of an absolute path.
    explicit GuardedFolder(const QString& path);

    // None when there is no such file.
    std::optional<OpenFile> open(const QString& name) const;
    // Fails when there is one.
    OpenFile create(const QString& name) const;
    // Makes it when it is missing.
    OpenFile openLock(const QString& name) const;

    // Returns when the disk has the new name: 0, or the code with which the system refused.
    int rename(const QString& from, const QString& to, bool replaces) const;
    // The system may allow the same in a moment, when another program has let go of the file.
    static bool isPassing(int refusal);
    // As far as it can.
    void remove(const QString& name) const;

private:
    QString pathOf(const QString& name) const { return m_path + u'/' + name; }

    QString m_path;
    std::vector<OpenFile> m_chain; // ends with the folder itself
};

// The path's folders, from the root down to itself.
QStringList folderChain(const QString& path);

} // namespace vossik

// A small file that several processes change, one at a time. Whenever a process or the computer dies, it is
// the old one or the new one. For workers: all of this blocks.
#pragma once

#include "tunnel/egress/guarded_folder.h"

namespace vossik {

class DurableFile {
public:
    // Locks it for the life of this object. Waits some 3 s for others, then fails.
    explicit DurableFile(const QString& path);

    // None when there is no file. Its size must be between 1 byte and the limit.
    std::optional<QByteArray> readBounded(std::int64_t limit) const;
    // `mismatch` is the error when the file then reads otherwise.
    void replaceContents(QByteArrayView content, std::int64_t limit, const QString& mismatch) const;
    void remove() const;
    // Keeps a file that nobody can read beside its place, which is free then.
    void putAside() const;

private:
    OpenFile lock() const;
    QString sibling(const char* ending) const;
    // Tries again while another program has the file open.
    void rename(const QString& from, const QString& to, bool replaces, const char* failure) const;
    // Gives its new name; none when there is no file.
    std::optional<QString> move(const char* ending) const;

    const QString m_path;
    const QString m_name;
    const GuardedFolder m_folder;
    const OpenFile m_lock;
};

} // namespace vossik

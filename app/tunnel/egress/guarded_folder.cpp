#include "tunnel/egress/guarded_folder.h"

#include <QDir>
#include <QFileInfo>

namespace vossik {

FileSystemError::FileSystemError(const QString& message, QString path)
    : SystemError(message)
    , m_path(std::move(path))
    , m_text(QStringLiteral("%1, path = '%2'").arg(message, m_path)) {}

FileSystemError::FileSystemError(const QString& message, QString path, const char* function, int code)
    : FileSystemError(message, std::move(path)) {
    m_text +=
        QStringLiteral(" (OS Error: %1 failed, errno = %2)").arg(QString::fromLatin1(function)).arg(code);
}

QStringList folderChain(const QString& path) {
    QStringList chain{QDir::cleanPath(path)};
    // Of a folder in the network, "//server/share" is the root, of which Windows tells nothing.
    const auto isShare = [](const QString& folder) {
        return folder.startsWith(QStringLiteral("//")) && folder.count(u'/') <= 3;
    };
    for (QString parent; (parent = QFileInfo(chain.first()).path()) != chain.first() && !isShare(parent);)
        chain.prepend(parent);
    return chain;
}

OpenFile::OpenFile(std::intptr_t handle, QString path)
    : m_handle(handle)
    , m_path(std::move(path)) {}

OpenFile::OpenFile(OpenFile&& other) noexcept
    : m_handle(std::exchange(other.m_handle, -1))
    , m_path(std::move(other.m_path)) {}

QByteArray OpenFile::readBytes(std::int64_t count) const {
    QByteArray content(count, '\0');
    for (std::int64_t done = 0; done < count;) {
        const std::int64_t read = readSome(content.data() + done, count - done);
        if (read == 0)
            throw FormatError(QStringLiteral("transactional egress file truncated"));
        done += read;
    }
    return content;
}

QByteArray OpenFile::read(std::int64_t limit) const {
    const std::int64_t count = size();
    if (count < 1 || count > limit)
        throw FormatError(QStringLiteral("invalid transactional egress file size"));
    return readBytes(count);
}

void OpenFile::writeNewVerified(QByteArrayView content) const {
    for (std::int64_t done = 0; done < content.size();) {
        const std::int64_t written = writeSome(content.data() + done, content.size() - done);
        if (written == 0)
            throw FileSystemError(QStringLiteral("transactional egress file write made no progress"), m_path);
        done += written;
    }
    flush();
    rewind();
    if (readBytes(content.size()) != content)
        throw StateError(QStringLiteral("transactional egress durable read-back mismatch"));
}

} // namespace vossik

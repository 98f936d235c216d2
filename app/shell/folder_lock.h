// Lets one client at a time use the files of a folder.
#pragma once

#include <QLockFile>
#include <optional>

namespace vossik {

class FolderLock {
public:
    explicit FolderLock(const QString& folder);

    // None when the folder is ours, until this object goes; else who has it. A folder that cannot be written
    // to is locked by nobody.
    std::optional<QString> lock();

private:
    QLockFile m_file;
};

} // namespace vossik

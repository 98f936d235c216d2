// Lets one client at a time use the files of a folder.
#pragma once

#include "ui/home/startup_issue_screen.h"

#include <QLockFile>
#include <optional>

namespace vossik {

class FolderLock {
public:
    explicit FolderLock(const QString& folder);

    // None when the folder is ours, until this object goes; else what keeps it from us. Where no lock can be
    // made, nobody else has one.
    std::optional<StartupIssue> lock();

private:
    const QString m_folder;
    QLockFile m_file;
};

} // namespace vossik

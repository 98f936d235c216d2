#include "core_bridge/legacy_config_folders.h"

#include "base/files.h"

#include <QDir>
#ifdef Q_OS_WIN
#include <shlobj.h>
#endif

namespace vossik {

static int sweep(const QString& folder) {
#ifdef Q_OS_WIN
    // Others can write to these folders, and an administrator may delete what they may not.
    if (IsUserAnAdmin())
        return 0;
#endif
    int count = 0;
    for (const QString& name : QDir(folder).entryList({QStringLiteral("vlk_cfg_*")},
                                                      QDir::Dirs | QDir::Hidden | QDir::CaseSensitive))
        count += removeTree(folder, name);
    return count;
}

int sweepLegacyConfigFolders() {
    return sweep(QDir::tempPath());
}

int sweepLegacyConfigFoldersCounted() {
    return sweepLegacyConfigFolders() + sweep(QStringLiteral("C:\\Temp"));
}

} // namespace vossik

#include "core_bridge/legacy_config_folders.h"

#include <QDir>

namespace vossik {

namespace {

// Others can write to these folders, so a link is removed itself and never followed.
bool removeTree(const QFileInfo& entry) {
    const QString path = entry.filePath();
    if (entry.isSymLink() || entry.isJunction())
        return QFile::remove(path) || QDir().rmdir(path);
    if (!entry.isDir())
        return QFile::remove(path);
    for (const QFileInfo& inner :
         QDir(path).entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot))
        removeTree(inner);
    return QDir().rmdir(path);
}

int sweep(const QString& folder) {
    int count = 0;
    for (const QFileInfo& entry : QDir(folder).entryInfoList({QStringLiteral("vlk_cfg_*")},
                                                             QDir::Dirs | QDir::Hidden | QDir::CaseSensitive))
        count += removeTree(entry);
    return count;
}

} // namespace

int sweepLegacyConfigFolders() {
    return sweep(QDir::tempPath());
}

int sweepLegacyConfigFoldersCounted() {
    return sweepLegacyConfigFolders() + sweep(QStringLiteral("C:\\Temp"));
}

} // namespace vossik

#include "tunnel/core_data_mirror.h"

#include "base/asset_folder.h"
#include "base/error.h"
#include "base/files.h"

#include <QCryptographicHash>
#include <QDir>

namespace vossik {

namespace {

QByteArray digest(const QString& path) {
    QFile file(path);
    QCryptographicHash hash(QCryptographicHash::Sha256);
    if (!file.open(QIODevice::ReadOnly) || !hash.addData(&file))
        throw SystemError(path + QStringLiteral(": ") + file.errorString());
    return hash.result();
}

bool isData(const QString& name) {
    const auto endsWith = [&name](const char* ending) { return name.endsWith(QLatin1String(ending)); };
    // The core itself stays where its signature was checked.
    return name != QStringLiteral("vlkcore.dll") && !name.startsWith(QStringLiteral("zuvazodoru")) &&
           (endsWith(".dat") || endsWith(".bin") || endsWith(".dylib") || endsWith(".so") ||
            endsWith(".dll"));
}

} // namespace

CoreDataMirror mirrorCoreData(const QString& source, const QString& supportFolder, const LogLine& log) {
    if (!QFileInfo(source).isDir())
        throw StateError(QStringLiteral("bundled data dir missing: ") + source);
    CoreDataMirror mirror{QDir(supportFolder).filePath(QStringLiteral("vlk-rt")), {}};
    if (!QDir().mkpath(mirror.folder))
        throw SystemError(QStringLiteral("cannot create ") + mirror.folder);

    int copied = 0;
    int skipped = 0;
    for (const QFileInfo& file : QDir(source).entryInfoList(QDir::Files, QDir::Name)) {
        if (!isData(file.fileName()))
            continue;
        const QString target = QDir(mirror.folder).filePath(file.fileName());
        const QByteArray wanted = digest(file.filePath());
        if (QFileInfo(target).size() == file.size() && QFileInfo(target).isFile() &&
            digest(target) == wanted) {
            ++skipped;
        } else {
            writeFileDurably(target, readFile(file.filePath()));
            ++copied;
        }
        if (file.fileName() == QStringLiteral("rs.bin"))
            mirror.ruleDataDigest = QString::fromLatin1(wanted.toHex());
    }
    log(QStringLiteral("[CorePathResolver] Data mirror → %1: copied=%2, skipped=%3 (content-matched)")
            .arg(QDir::toNativeSeparators(mirror.folder))
            .arg(copied)
            .arg(skipped));
    return mirror;
}

QString installedCoreData(const QString& executableFolder) {
    const QString data = executableFolder + QStringLiteral("/data/");
    for (const QString& path : {data + QString::fromLatin1(assetFolderName) + QStringLiteral("/assets/bin"),
                                data + QStringLiteral("vlk-rt")})
        if (QFileInfo(path).isDir())
            return path;
    return QDir::currentPath() + QStringLiteral("/assets/bin");
}

} // namespace vossik

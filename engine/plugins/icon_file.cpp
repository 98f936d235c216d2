/*
 * Collects the pictures that are narrow enough, and falls back to adding the file by its path if
 * that gave none.
 */
#include "engine/plugins/icon_file.h"

#include "base/error.h"
#include <QImageReader>
#include <QPixmap>

namespace vossik {

QIcon readIcon(const QString& path) {
    constexpr int largestWidth = 64;
    QIcon icon;
    QImageReader file(path);
    do {
        // Only the width counts; an unknown size has width -1 and is tried, too.
        if (file.size().width() <= largestWidth)
            icon.addPixmap(QPixmap::fromImageReader(&file));
    } while (file.jumpToNextImage());
    if (icon.isNull())
        icon.addFile(path);
    if (icon.availableSizes().isEmpty())
        throw Error(QStringLiteral("No icon in %1").arg(path));
    return icon;
}

} // namespace vossik

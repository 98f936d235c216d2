// A disk that takes no more writes.
#pragma once

#include <QDir>
#include <QFile>

namespace vossik {

// From here on this file can be neither read nor written: there is a folder in its place.
inline bool refuseFile(const QString& path) {
    return QFile::remove(path) && QDir().mkpath(path + QStringLiteral("/x"));
}

} // namespace vossik

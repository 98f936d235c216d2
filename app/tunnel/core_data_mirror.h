// Copies the core's data files to where the core may write beside them.
#pragma once

#include "base/log_line.h"

#include <QStringList>
#include <optional>

namespace vossik {

struct CoreDataMirror {
    QString folder;
    QString ruleDataDigest; // of "rs.bin" in hexadecimal; empty without that file
};

// Files of the same content are left alone. Reads and writes whole files: call it on a worker. Fails with a
// StateError without the source, else with a SystemError.
CoreDataMirror mirrorCoreData(const QString& source, const QString& supportFolder, const LogLine& log);

// Where the installation keeps the core's data.
QString installedCoreData(const QString& executableFolder);

} // namespace vossik

// Reads whole files and replaces them so that no crash leaves half a file.
#pragma once

#include <QByteArray>
#include <QString>

namespace vossik {

// Both throw a SystemError that names the file and the reason.

QByteArray readFile(const QString& path);

// Replaces the file, making its folder when that is missing. A process killed at any moment leaves the old
// content or the new one. Returns when the disk has it, so large or frequent writes belong on a worker.
void writeFileDurably(const QString& path, QByteArrayView content);

} // namespace vossik

// Reads whole files and replaces them so that no crash leaves half a file.
#pragma once

#include <QByteArray>
#include <QFileDevice>
#include <QString>

namespace vossik {

// All throw a SystemError that names the file and the reason.

QByteArray readFile(const QString& path);

// Replaces the file, making its folder when that is missing. A process killed at any moment leaves the old
// content or the new one. Returns when the disk has it, so large or frequent writes belong on a worker.
void writeFileDurably(const QString& path, QByteArrayView content);

// Removes the unfinished copies that killed processes left of this file, where the system has no unnamed
// files.
void removeUnfinishedCopies(const QString& path);

// Removes this entry of the folder, with all that lies in it. Never follows a link, not even one that
// somebody puts there meanwhile. False when anything is left.
bool removeTree(const QString& folder, const QString& name);

// Returns when the disk has all that was written to the open file.
void flushToDisk(QFileDevice& file);

} // namespace vossik

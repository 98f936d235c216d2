// Log files whose lines are sealed one by one, so that they can be added to and read from the end.
#pragma once

#include <QByteArray>
#include <QString>
#include <chrono>
#include <optional>

namespace vossik {

// The folder of all log files. It need not exist yet.
QString logFolder();

// "tvlog1.<nonce>.<ciphertext and tag>". Never use a nonce twice for a key.
QByteArray sealRecord(QByteArrayView key, QByteArrayView nonce, QByteArrayView plaintext);
// None when the record is damaged or sealed with another key.
std::optional<QByteArray> openRecord(QByteArrayView key, QByteArrayView record);

// Earlier releases replaced a file of records in two steps, and may have ended in between: the newer copy
// takes its place if it is whole, else the former one.
void finishReplacement(const QString& path, QByteArrayView key);
// Removes the file with all that interrupted writes have left of it. Fails with a SystemError.
void removeRecords(const QString& path);

// "[2026-01-01T12:00:00.000Z] text"
QString timedLine(std::chrono::system_clock::time_point now, const QString& text);

// Adds a record to a log file, making the file when it is missing and emptying it first when it is longer
// than the limit. A record that the system refuses is lost.
void appendToLog(const QString& path, qint64 limit, const QByteArray& record);

// The lines of the last `most` bytes of a log file, without those that the key does not open. Empty when
// there is no such file.
QString readLogTail(const QString& path, QByteArrayView key, qint64 most);

} // namespace vossik

/*
 * Keeps log text as sealed records, one to a line of the file. sealRecord and openRecord turn one
 * line into its stored form and back, while appendToLog and readLogTail move them to and from the
 * disk. A record that does not open is passed over in reading, so damage costs no more than the
 * lines it touches. finishReplacement and removeRecords deal with the ".tmp" and ".bak" files
 * beside a file of records.
 */
#include "foundation/encrypted_log.h"

#include "base/async/clock.h"
#include "base/error.h"
#include "base/files.h"
#include "base/text.h"
#include "foundation/crypto.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QStandardPaths>

namespace vossik {

namespace {

constexpr QByteArrayView formatTag = "tvlog1";

} // namespace

QString logFolder() {
    QString folder = qEnvironmentVariable("APPDATA");
    // APPDATA is a variable of Windows; where it is missing, Qt names the folder.
    if (folder.isEmpty())
        folder = QStandardPaths::writableLocation(QStandardPaths::AppDataLocation);
    return QDir::fromNativeSeparators(folder) + QStringLiteral("/Tolvenar/logs");
}

QByteArray sealRecord(QByteArrayView key, QByteArrayView nonce, QByteArrayView plaintext) {
    // This base64 alphabet has neither dots nor line breaks, so both can serve as separators.
    return formatTag.toByteArray() + '.' + nonce.toByteArray().toBase64(QByteArray::Base64UrlEncoding) + '.' +
           sealAesGcm(key, nonce, plaintext).toBase64(QByteArray::Base64UrlEncoding);
}

std::optional<QByteArray> openRecord(QByteArrayView key, QByteArrayView record) {
    const QList<QByteArray> parts = record.toByteArray().split('.');
    if (parts.size() != 3 || parts[0] != formatTag)
        return std::nullopt;
    const std::optional<QByteArray> nonce = decodeBase64Url(parts[1]);
    const std::optional<QByteArray> sealed = decodeBase64Url(parts[2]);
    return nonce && sealed ? openAesGcm(key, *nonce, *sealed) : std::nullopt;
}

void finishReplacement(const QString& path, QByteArrayView key) {
    const QString written = path + QStringLiteral(".tmp");
    const QString former = path + QStringLiteral(".bak");
    if (!QFile::exists(path) && QFile::exists(written)) {
        QList<QByteArray> lines = readFile(written).split('\n');
        // A whole copy ends in a line break, so the split leaves an empty last piece: "a\nb\n"
        // gives "a", "b" and "". Text in that piece means that the writing was cut off.
        const bool isComplete =
            lines.takeLast().isEmpty() && std::ranges::all_of(lines, [&key](const QByteArray& line) {
                return openRecord(key, line).has_value();
            });
        if (isComplete)
            QFile::rename(written, path);
    }
    if (!QFile::exists(path))
        QFile::rename(former, path);
    // The side copies go once the file itself is there; until then they may be the last ones left.
    if (QFile::exists(path)) {
        QFile::remove(written);
        QFile::remove(former);
    }
}

void removeRecords(const QString& path) {
    removeUnfinishedCopies(path);
    // The file itself goes last. If it went first and a copy could not be removed,
    // finishReplacement would bring the records back.
    for (const char* suffix : {".tmp", ".bak", ""}) {
        QFile file(path + QString::fromLatin1(suffix));
        if (file.exists() && !file.remove())
            throw SystemError(
                QStringLiteral("cannot remove %1: %2").arg(file.fileName(), file.errorString()));
    }
}

QString timedLine(std::chrono::system_clock::time_point now, const QString& text) {
    return QStringLiteral("[%1] %2").arg(utcDateTime(now).toString(Qt::ISODateWithMs), text);
}

void appendToLog(const QString& path, qint64 limit, const QByteArray& record) {
    QFile file(path);
    QIODevice::OpenMode mode = QIODevice::Append;
    // Checked before writing, so a file can exceed the limit by what one call adds.
    if (file.size() > limit)
        mode = QIODevice::WriteOnly | QIODevice::Truncate;
    if (QDir().mkpath(QFileInfo(path).path()) && file.open(mode))
        file.write(record + '\n');
}

QString readLogTail(const QString& path, QByteArrayView key, qint64 most) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return {};
    const bool isCut = file.size() > most && file.seek(file.size() - most);
    QByteArrayList records = file.readAll().split('\n');
    if (isCut)
        records.removeFirst(); // it begins before
    QStringList lines;
    // The empty piece after the last line break does not open either and drops out here.
    for (const QByteArray& record : records)
        if (const std::optional<QByteArray> line = openRecord(key, record.trimmed());
            line && !line->isEmpty())
            lines += QString::fromUtf8(*line);
    return lines.join(u'\n');
}

} // namespace vossik

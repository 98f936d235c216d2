// What somebody finds who looks through all that a client has stored, and can open what is sealed.
#pragma once

#include "base/files.h"
#include "foundation/encrypted_log.h"
#include "shell/client_services.h"
#include "tests/support/async.h"

#include <QDirIterator>
#include <gtest/gtest.h>

namespace vossik {

// The files as they lie there, and the logs as the support reads them.
inline QByteArray everythingReadable(ClientServices& services) {
    await(services.storage.finishWriting());
    const QByteArray journalKey = await(services.storage.errorJournal.journalKey());
    QByteArray all;
    for (QDirIterator files(services.place.supportFolder, QDir::Files | QDir::Hidden,
                            QDirIterator::Subdirectories);
         files.hasNext();) {
        QFile file(files.next());
        if (!file.open(QFile::ReadOnly)) {
            EXPECT_FALSE(file.exists()) << "the client may have just removed it";
            continue;
        }
        const QByteArray content = file.readAll();
        all += content + '\n';
        for (const QByteArray& line : content.split('\n'))
            all += openRecord(journalKey, line).value_or(QByteArray()) + '\n';
    }
    return all;
}

inline QByteArray everythingStored(ClientServices& services) {
    QByteArray all = everythingReadable(services);
    const QString sealed = QStringLiteral("secure_");
    for (const QString& key : services.storage.preferences.keys())
        if (key.startsWith(sealed) && services.storage.preferences.value(key)->is_string())
            all += await(services.storage.secureStorage.read(storedNames::sealed(key.sliced(sealed.size()))))
                       .value_or(QString())
                       .toUtf8() +
                   '\n';
    return all;
}

} // namespace vossik

#include "base/files.h"
#include "shell/folder_lock.h"

#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vossik;

TEST(FolderLock, IsTakenOverFromWhoeverHasGone) {
    const QTemporaryDir folder;
    for (const QByteArray& left : {
             QByteArray("1234\nvossik\nother-computer\nits-identifier\n\n"),
             QByteArray(85, '\0'), // the power went before the disk had the text
         }) {
        writeFileDurably(folder.filePath(QStringLiteral("client.lock")), left);
        EXPECT_EQ(FolderLock(folder.path()).lock(), std::nullopt) << left.constData();
    }
    FolderLock running(folder.path());
    ASSERT_EQ(running.lock(), std::nullopt);
    EXPECT_TRUE(FolderLock(folder.path()).lock().value_or(StartupIssue()).otherClient);
}

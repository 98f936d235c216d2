#include "base/files.h"
#include "shell/folder_lock.h"

#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vossik;

TEST(FolderLock, IsTakenOverFromAComputerThatHasGone) {
    const QTemporaryDir folder;
    writeFileDurably(folder.filePath(QStringLiteral("client.lock")),
                     "1234\nvossik\nother-computer\nits-identifier\n\n");
    FolderLock lock(folder.path());
    EXPECT_EQ(lock.lock(), std::nullopt);
    EXPECT_NE(FolderLock(folder.path()).lock(), std::nullopt) << "this one still runs";
}

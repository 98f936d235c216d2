#include "base/files.h"
#include "shell/folder_lock.h"

#include <QSysInfo>
#include <QTemporaryDir>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace vossik;

TEST(FolderLock, SaysThatTheFolderIsClosed) {
    const QTemporaryDir closed;
    writeFileDurably(closed.filePath(QStringLiteral("client.lock")),
                     "999999999\nvossik\n" + QSysInfo::machineHostName().toUtf8() + "\n\n\n");
    const QByteArray closedPath = closed.path().toLocal8Bit();
    const uid_t user = geteuid();
    ASSERT_EQ(chmod(closedPath.constData(), 0555), 0);
    if (user == 0) // who may write everywhere
        ASSERT_EQ(seteuid(65534), 0);
    const std::optional<StartupIssue> issue = FolderLock(closed.path()).lock();
    ASSERT_EQ(seteuid(user), 0);
    ASSERT_EQ(chmod(closedPath.constData(), 0700), 0);
    ASSERT_TRUE(issue);
    EXPECT_EQ(issue->closedFolder, closed.path());
}

/*
 * Checks writing, reading and removing in a temporary folder made for each test. Writing replaces
 * the whole content or throws, and failures arrive as SystemError.
 */
#include "base/files.h"

#include "base/error.h"

#include <QDir>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vossik;

TEST(Files, ReplaceWholeContentAndLeaveNothingBeside) {
    const QTemporaryDir folder;
    const QString path = folder.filePath(QStringLiteral("new/deep/file"));
    // The folders "new" and "deep" do not exist yet; writing has to create them.
    writeFileDurably(path, "a long first content");
    // The explicit length keeps the leading zero byte, which would otherwise end the text.
    writeFileDurably(path, QByteArrayView("\0b", 2));
    EXPECT_EQ(readFile(path), QByteArray("\0b", 2));
    // Hidden files are counted too, so a leftover temporary file would make this more than 1.
    EXPECT_EQ(QDir(folder.filePath(QStringLiteral("new/deep"))).entryList(QDir::Files | QDir::Hidden).size(),
              1);
}

TEST(Files, FailuresAreThrownAndNameTheFile) {
    const QTemporaryDir folder;
    EXPECT_THROW(readFile(folder.filePath(QStringLiteral("missing"))), SystemError);
    writeFileDurably(folder.filePath(QStringLiteral("file")), "x");
    // A plain file stands where a folder is needed, so creating the path must fail.
    EXPECT_THROW(writeFileDurably(folder.filePath(QStringLiteral("file/below")), "x"), SystemError);
    QDir(folder.path()).mkdir(QStringLiteral("folder"));
    try {
        writeFileDurably(folder.filePath(QStringLiteral("folder")), "x");
        ADD_FAILURE() << "replaced a folder";
    } catch (const SystemError& error) {
        EXPECT_TRUE(error.text().contains(folder.path()));
    }
}

TEST(Files, RemoveAWholeTree) {
    const QTemporaryDir folder;
    for (const char* path : {"tree/inner/deep/file", "tree/.hidden", "kept"})
        writeFileDurably(folder.filePath(QString::fromLatin1(path)), "x");
    EXPECT_TRUE(removeTree(folder.path(), QStringLiteral("tree")));
    // Hidden entries are listed as well, so nothing left of the tree can go unseen.
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot),
              QStringList{QStringLiteral("kept")});
}

/*
 * Races tree removal against a thread that keeps swapping a real folder with a link, and checks
 * that the file behind the link survives.
 */
#include "base/files.h"

#include <QDir>
#include <QTemporaryDir>
#include <atomic>
#include <cstdio>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <thread>

using namespace vossik;

// Somebody else exchanges a folder for a link while it is being removed.
TEST(Files, RemoveNothingBehindALinkThatComesMeanwhile) {
    const QTemporaryDir folder;
    const QDir root(folder.path());
    const std::string inner = root.filePath(QStringLiteral("tree/inner")).toStdString();
    const std::string link = root.filePath(QStringLiteral("link")).toStdString();
    root.mkpath(QStringLiteral("kept"));
    const QString precious = root.filePath(QStringLiteral("kept/file"));
    writeFileDurably(precious, "precious");
    std::atomic isOver = false;
    std::thread other([&] {
        // The exchange is atomic. While either name is missing the call fails, and the loop simply
        // tries again.
        while (!isOver)
            renameat2(AT_FDCWD, inner.c_str(), AT_FDCWD, link.c_str(), RENAME_EXCHANGE);
    });
    // Stops early once the file is lost.
    for (int tries = 0; tries < 300 && QFile::exists(precious); ++tries) {
        root.mkpath(QStringLiteral("tree/inner"));
        QFile(root.filePath(QStringLiteral("tree/inner/file")))
            .open(QIODevice::WriteOnly | QIODevice::NewOnly);
        QFile::link(root.filePath(QStringLiteral("kept")), QString::fromStdString(link));
        removeTree(folder.path(), QStringLiteral("tree"));
        // After a swap the folder may stand under this name and the link inside the tree, so both
        // are cleared before the next round.
        removeTree(folder.path(), QStringLiteral("link"));
    }
    isOver = true;
    other.join();
    EXPECT_TRUE(QFile::exists(precious));
}

/*
 * Checks that replacing a file outlasts another holder's open handle.
 */
#include "base/files.h"

#include <QTemporaryDir>
#include <chrono>
#include <fstream>
#include <gtest/gtest.h>
#include <thread>

using namespace vossik;
using namespace std::chrono_literals;

TEST(Files, AreReplacedOnceAScannerLetsGoOfThem) {
    const QTemporaryDir folder;
    const QString path = folder.filePath(QStringLiteral("file"));
    writeFileDurably(path, "old");
    // The open stream blocks the replacement for about 300 ms, so the write has to try again until
    // it is closed.
    std::ifstream scanner(path.toStdString());
    std::thread end([&scanner] {
        std::this_thread::sleep_for(300ms);
        scanner.close();
    });
    EXPECT_NO_THROW(writeFileDurably(path, "new"));
    end.join();
    EXPECT_EQ(readFile(path), "new");
}

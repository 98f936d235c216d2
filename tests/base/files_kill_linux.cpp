/*
 * Kills a process in the middle of endless rewriting and checks that the file is one of two whole
 * contents, both while it writes and after its death.
 */
#include "base/files.h"

#include <QTemporaryDir>
#include <csignal>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace vossik;

TEST(Files, AKilledWriterLeavesTheOldContentOrTheNew) {
    const QTemporaryDir folder;
    const QString path = folder.filePath(QStringLiteral("file"));
    // Different letters and lengths make a mixed or shortened file unequal to both.
    const QByteArray contents[] = {QByteArray(2'000'000, 'a'), QByteArray(1'000'000, 'b')};
    writeFileDurably(path, contents[0]);
    for (int round = 0; round < 3; ++round) {
        const pid_t writer = fork();
        ASSERT_GE(writer, 0);
        if (writer == 0) {
            // The child never leaves this loop; it ends by SIGKILL alone.
            for (unsigned i = 1;; ++i)
                writeFileDurably(path, contents[i % 2]);
        }
        // What a reader finds at some moment is what a kill at that moment leaves.
        for (int look = 0; look <= 20; ++look) {
            if (look == 20) {
                kill(writer, SIGKILL);
                // Waiting ensures that the last look comes after all writing.
                waitpid(writer, nullptr, 0);
            }
            const QByteArray found = readFile(path);
            EXPECT_TRUE(found == contents[0] || found == contents[1]) << found.size() << " bytes";
        }
    }
}

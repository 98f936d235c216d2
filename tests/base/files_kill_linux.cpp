#include "base/files.h"

#include <QTemporaryDir>
#include <csignal>
#include <gtest/gtest.h>
#include <random>
#include <sys/wait.h>
#include <unistd.h>

using namespace vossik;

TEST(Files, AKilledWriterLeavesTheOldContentOrTheNew) {
    const QTemporaryDir folder;
    const QString path = folder.filePath(QStringLiteral("file"));
    const QByteArray contents[] = {QByteArray(300'000, 'a'), QByteArray(70'000, 'b')};
    writeFileDurably(path, contents[0]);
    std::mt19937 random(1);
    for (int round = 0; round < 40; ++round) {
        const pid_t writer = fork();
        ASSERT_GE(writer, 0);
        if (writer == 0) {
            for (unsigned i = 0;; ++i)
                writeFileDurably(path, contents[i % 2]);
        }
        usleep(1000 + random() % 8000);
        kill(writer, SIGKILL);
        waitpid(writer, nullptr, 0);
        const QByteArray left = readFile(path);
        ASSERT_TRUE(left == contents[0] || left == contents[1]) << left.size() << " bytes in round " << round;
    }
}

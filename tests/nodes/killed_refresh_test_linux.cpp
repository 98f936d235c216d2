// Under Wine it would say nothing more and take long.
#include "tests/nodes/nodes_client.h"
#include "tests/support/rounds.h"

#include <QElapsedTimer>
#include <QProcess>
#include <iostream>

namespace vossik {

namespace {

constexpr const char* folderOfChild = "VOSSIK_TEST_REFRESHES_IN";
constexpr int nodeCount = 200;

// All nodes of one answer have the same name.
QString answerNamed(const QString& name) {
    QString links;
    for (int i = 0; i < nodeCount; ++i)
        links += nodeLink(name, QStringLiteral("%1.example.com").arg(i));
    return links;
}

[[noreturn]] void refreshForEver() {
    FakeClock clock;
    NodesClient client(qEnvironmentVariable(folderOfChild), clock);
    for (int i = 0;; ++i) {
        QElapsedTimer time;
        time.start();
        client.raw = answerNamed(QString::number(i));
        await(client.nodes.fetchNodes(true));
        settle(); // until they are stored
        std::cout << "refresh takes " << time.elapsed() << std::endl;
    }
}

} // namespace

TEST_F(NodesTest, KilledDuringARefreshAreTheOldOnesOrTheNewOnes) {
    if (qEnvironmentVariableIsSet(folderOfChild))
        refreshForEver();
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(QString::fromUtf8(folderOfChild), folder.path());
    SeededRandom random{1};
    for (int round = 0; round < roundsOr(5); ++round) {
        QProcess child;
        child.setProcessEnvironment(environment);
        child.start(QCoreApplication::applicationFilePath(),
                    {QStringLiteral("--gtest_filter=NodesTest.KilledDuring*")});
        QByteArray told;
        while (!told.contains("refresh takes") || !told.endsWith('\n')) {
            ASSERT_TRUE(child.waitForReadyRead(-1)) << told.toStdString();
            told += child.readAllStandardOutput();
        }
        const int time = told.trimmed().split(' ').last().toInt();
        QThread::msleep(random.below(std::uint64_t(time) + 1));
        child.kill();
        child.waitForFinished(-1);

        const QStringList names = namesOf(await(start()->nodes.getCachedNodes(true)));
        EXPECT_EQ(names.size(), nodeCount);
        EXPECT_EQ(names.count(names.value(0)), nodeCount);
    }
}

} // namespace vossik

// A user who presses anything, at a computer and with a service that fail at any moment. By hand, longer:
//
//   VOSSIK_TEST_SEED=7 VOSSIK_TEST_STEPS=500 journeys_tests --gtest_filter=RandomSteps.*
#include "tests/journeys/steps/random_life.h"

#include <QProcess>
#include <csignal>
#include <iostream>
#include <sys/prctl.h>

namespace vossik {

constexpr const char* folderOfChild = "VOSSIK_TEST_LIVES_IN";

// A variable that is set but holds no number counts as 0, not as the usual value.
static int numberFrom(const char* variable, int usual) {
    return qEnvironmentVariableIsSet(variable) ? qEnvironmentVariableIntValue(variable) : usual;
}

// Not one that others get by chance between two runs.
static quint16 lastingPort() {
    QTcpServer server;
    // Process 4321 begins at 22000 + 10 * 321 = 25210. The highest beginning is 31990, below the
    // range from which Linux by default gives ports to outgoing connections.
    quint16 port = quint16(22'000 + 10 * (QCoreApplication::applicationPid() % 1000));
    while (!server.listen(QHostAddress::LocalHost, port))
        port += 10;
    // The server closes on return, which frees the port for the child.
    return port;
}

// The same test is parent and child. The parent runs this program again with a folder in its
// environment; the child finds it there, lives in it until it is killed, and the parent starts the
// next life in the same folder, one step further.
TEST(RandomSteps, TakeNothingFromTheUser) {
    const int seed = numberFrom("VOSSIK_TEST_SEED", 1);
    const int last = numberFrom("VOSSIK_TEST_STEPS", 150);
    if (qEnvironmentVariableIsSet(folderOfChild))
        RandomLife(qEnvironmentVariable(folderOfChild), std::uint64_t(seed),
                   quint16(numberFrom("VOSSIK_TEST_PORT", 0)))
            .live(numberFrom("VOSSIK_TEST_STEP", 1), last);

    const QTemporaryDir folder;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    // With four shards and index 2, a child whose filter leaves one test would count it to shard 0
    // and run nothing.
    for (const char* variable : {"GTEST_TOTAL_SHARDS", "GTEST_SHARD_INDEX"}) // the child has this test alone
        environment.remove(QString::fromUtf8(variable));
    environment.insert(QString::fromUtf8(folderOfChild), folder.path());
    environment.insert(QStringLiteral("VOSSIK_TEST_PORT"), QString::number(lastingPort()));
    environment.insert(QStringLiteral("QT_HASH_SEED"), QStringLiteral("0")); // the same order each time
    environment.insert(QStringLiteral("VOSSIK_REDUCED_MOTION"), QStringLiteral("1"));
    environment.insert(QStringLiteral("VLK_STANDIN_CONTROL"), folder.filePath(QStringLiteral("core.json")));
    environment.insert(QStringLiteral("TMPDIR"), folder.path());
    environment.insert(QStringLiteral("QT_LOGGING_RULES"), QStringLiteral("default.warning=false"));
    QStringList story;
    int faultyLives = 0;
    for (int step = 1; step <= last && faultyLives < 10;) {
        environment.insert(QStringLiteral("VOSSIK_TEST_STEP"), QString::number(step));
        QProcess life;
        life.setProcessEnvironment(environment);
        life.setProcessChannelMode(QProcess::MergedChannels);
        // This is set before the child becomes the new program, and holds from then on: the kernel
        // kills it when its parent dies first.
        life.setChildProcessModifier([] { prctl(PR_SET_PDEATHSIG, SIGKILL); });
        life.start(QCoreApplication::applicationFilePath(), {QStringLiteral("--gtest_filter=RandomSteps.*")});
        QStringList faults;
        // The wait has no time limit and fails once the child has ended; whole lines that are
        // still buffered are read even then.
        while (life.waitForReadyRead(-1) || life.canReadLine())
            while (life.canReadLine()) {
                const QString line = QString::fromUtf8(life.readLine()).trimmed();
                story += line;
                if (qEnvironmentVariableIsSet("VOSSIK_TEST_STEPS"))
                    std::cout << line.toStdString() << std::endl;
                // From "step 12: ..." comes "12:" and then 12, so the next life begins at step 13.
                if (line.startsWith(u"step "))
                    step = line.section(u' ', 1, 1).chopped(1).toInt();
                else if (line.startsWith(u"FAULT ") || line.endsWith(u": Failure"))
                    faults += line;
            }
        // They all end by the signal that kills.
        if (life.exitStatus() != QProcess::CrashExit || life.exitCode() != 9)
            faults += QStringLiteral("ended by itself");
        faultyLives += !faults.isEmpty();
        if (!faults.isEmpty())
            ADD_FAILURE() << faults.join(u'\n').toStdString() << "\nafter:\n"
                          << story.last(std::min<qsizetype>(story.size(), 40)).join(u'\n').toStdString();
        // This also moves on after a life that told of no step, so the loop comes to an end.
        ++step;
    }
}

} // namespace vossik

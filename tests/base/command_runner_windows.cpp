/*
 * Tries what is particular to running programs on Windows: variable names that ignore case, the
 * search for a program by its bare name, and ending one at its time limit. All three go through
 * cmd, whose output or exit code tells what happened.
 */
#include "base/command_runner.h"

#include "tests/support/async.h"

#include <QDir>
#include <QFile>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vossik;
using namespace std::chrono_literals;

TEST(CommandRunner, ProgramsSeeNoSecretAndNoForeignModulesInAnySpelling) {
    // This spelling and the lower-case one passed below name the same variable on Windows, so a
    // comparison that minds case would let one through.
    qputenv("Tolvenar_Cored_Hmac_Secret", "s1");
    qputenv("PSMODULEPATH", "C:\\newer");
    SystemClock clock;
    SystemCommandRunner runner(clock, [](const QString&) {});
    const CommandResult result = await(
        runner.run({.program = QStringLiteral("cmd"),
                    .arguments = {QStringLiteral("/c"), QStringLiteral("set")},
                    .environment = {{QStringLiteral("tolvenar_cored_hmac_secret"), QStringLiteral("s2")},
                                    {QStringLiteral("KEPT"), QStringLiteral("yes")}}}));
    EXPECT_TRUE(result.standardOutput.contains("KEPT=yes"));
    // Lower-casing the output first catches the name in whatever spelling it might appear.
    EXPECT_FALSE(result.standardOutput.toLower().contains("hmac_secret"));
    EXPECT_FALSE(result.standardOutput.toLower().contains("psmodulepath"));
    qunsetenv("Tolvenar_Cored_Hmac_Secret");
    qunsetenv("PSMODULEPATH");
}

TEST(CommandRunner, SystemProgramsAreNotTakenFromTheWorkingFolder) {
    const QTemporaryDir folder;
    // An empty file cannot run. If the runner took this one, the exit code 3 expected below could
    // not come back.
    QFile(folder.filePath(QStringLiteral("cmd.exe"))).open(QIODevice::WriteOnly);
    const QString before = QDir::currentPath();
    QDir::setCurrent(folder.path());
    SystemClock clock;
    SystemCommandRunner runner(clock, [](const QString&) {});
    const CommandResult result = await(runner.runChildProcess(
        {.program = QStringLiteral("cmd"), .arguments = {QStringLiteral("/c"), QStringLiteral("exit 3")}}));
    // Restored before the temporary folder is removed, since Windows does not delete a folder that
    // is a process's working folder.
    QDir::setCurrent(before);
    EXPECT_EQ(result.exitCode, 3);
}

TEST(CommandRunner, TheTimeLimitEndsTheProgram) {
    SystemClock clock;
    SystemCommandRunner runner(clock, [](const QString&) {});
    // pause waits for a key, so the limit of 300 ms has to end it.
    const Task<CommandResult> run = runner.run({.program = QStringLiteral("cmd"),
                                                .arguments = {QStringLiteral("/c"), QStringLiteral("pause")},
                                                .timeLimit = 300ms});
    EXPECT_THROW(await(run), CommandFailure);
}

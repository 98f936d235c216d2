/*
 * Runs real programs through the command runner and checks what comes back. runChildProcess hands
 * over any exit code as a result, whereas run turns a non-zero one into a CommandFailure whose
 * text the tests compare. Arguments, environment and time limit are tried through small shell
 * scripts or programs that print what they received.
 */
#include "base/command_runner.h"

#include "tests/support/async.h"

#include <gtest/gtest.h>

using namespace vossik;
using namespace std::chrono_literals;

namespace {

class CommandRunnerTest : public testing::Test {
protected:
    SystemClock clock;
    QStringList log;
    // Declared after clock and log because it uses both: the clock for time limits, the log for
    // lines it reports.
    SystemCommandRunner runner{clock, [this](const QString& line) { log += line; }};

    static Command shell(const char* script, QString label = {}) {
        return {.program = QStringLiteral("sh"),
                .arguments = {QStringLiteral("-c"), QString::fromUtf8(script)},
                .label = std::move(label)};
    }
    // Gives the failure's text, or a fixed text when the command succeeds, so one comparison
    // covers both. Other exceptions pass through and fail the test.
    QString failureOf(Command command) {
        try {
            await(runner.run(command));
        } catch (const CommandFailure& failure) {
            return failure.text();
        }
        return QStringLiteral("no failure");
    }
};

} // namespace

TEST_F(CommandRunnerTest, GivesExitCodeAndBothOutputsWhole) {
    // 300,000 bytes are more than a Linux pipe holds by default, so output must be read while the
    // program runs or it would block. The byte \377 is not valid UTF-8 and decodes to U+FFFD.
    const CommandResult result =
        await(runner.runChildProcess(shell("head -c 300000 /dev/zero; printf '\\377x' >&2; exit 3")));
    EXPECT_EQ(result.exitCode, 3);
    EXPECT_EQ(result.standardOutput.size(), 300000);
    EXPECT_EQ(CommandRunner::decodeOutput(result.standardError), QStringLiteral("\uFFFDx"));
}

TEST_F(CommandRunnerTest, ArgumentsPassNoShell) {
    const CommandResult result =
        await(runner.run({.program = QStringLiteral("printf"),
                          .arguments = {QStringLiteral("%s|"), QStringLiteral("$HOME; \"a b\"")}}));
    // Variable, semicolon and quotes arrive literally as one argument; a shell in between would
    // have expanded or split them.
    EXPECT_EQ(result.standardOutput, "$HOME; \"a b\"|");
}

TEST_F(CommandRunnerTest, FailuresNameTheOperation) {
    EXPECT_EQ(failureOf(shell("exit 3", QStringLiteral("Do it"))), QStringLiteral("Do it, exit=3"));
    // The line ends written by echo are gone from the text, and stderr comes before stdout.
    EXPECT_EQ(failureOf(shell("echo out; echo err >&2; exit 1")),
              QStringLiteral("exit=1, stderr=err, stdout=out"));
    const QString missing =
        failureOf({.program = QStringLiteral("/no/such"), .label = QStringLiteral("Do it")});
    EXPECT_TRUE(missing.startsWith(QStringLiteral("Do it spawn failed: "))) << missing.toStdString();
}

TEST_F(CommandRunnerTest, TheTimeLimitEndsTheProgramEvenWhenItIgnoresTheFirstRequest) {
    // The shell ignores TERM, so the runner has to go on to a stronger signal once 200 ms are
    // over.
    Command stubborn = shell("trap '' TERM; while :; do sleep 0.1; done");
    stubborn.timeLimit = 200ms;
    EXPECT_TRUE(failureOf(stubborn).startsWith(QStringLiteral("exit=")));
    EXPECT_TRUE(log.isEmpty());
}

TEST_F(CommandRunnerTest, NoProgramSeesTheDaemonSecret) {
    const QString secret = QStringLiteral("TOLVENAR_CORED_HMAC_SECRET");
    qputenv("TOLVENAR_CORED_HMAC_SECRET", "s");
    qputenv("VOSSIK_TEST_VALUE", "kept");
    Command command = shell("env");
    // The secret is both inherited and asked for explicitly; neither way may bring it to the
    // program.
    command.environment = {{secret, QStringLiteral("again")},
                           {QStringLiteral("LC_ALL"), QStringLiteral("C")}};
    const QByteArray seen = await(runner.run(command)).standardOutput;
    EXPECT_FALSE(seen.contains(secret.toUtf8()));
    EXPECT_TRUE(seen.contains("VOSSIK_TEST_VALUE=kept") && seen.contains("LC_ALL=C\n"));
    // The removal concerns the child's environment; this process keeps its variable.
    EXPECT_TRUE(qEnvironmentVariableIsSet("TOLVENAR_CORED_HMAC_SECRET"));
    qunsetenv("TOLVENAR_CORED_HMAC_SECRET");
    qunsetenv("VOSSIK_TEST_VALUE");
}

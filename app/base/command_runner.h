// Runs other programs: no shell, a bounded time, both outputs, and no secret of ours in their environment.
#pragma once

#include "base/async/clock.h"
#include "base/async/task.h"
#include "base/error.h"
#include "base/log_line.h"

#include <QMap>
#include <QProcessEnvironment>
#include <QStringList>

namespace vossik {

struct Command {
    QString program;
    QStringList arguments;
    QString label;                                      // names the operation in failures
    std::optional<std::chrono::milliseconds> timeLimit; // after it the program is ended
    QMap<QString, QString> environment;                 // in addition to what the program inherits
};

struct CommandResult {
    int exitCode = 0;
    QByteArray standardOutput;
    QByteArray standardError;
};

// A command that could not be started, or that `run` saw end with another code than 0.
class CommandFailure : public Error {
public:
    CommandFailure(Command command, QString message);
    QString typeName() const override { return QStringLiteral("CommandFailure"); }
    const Command& command() const { return m_command; }

private:
    Command m_command;
};

class CommandRunner {
public:
    virtual ~CommandRunner() = default;

    // Gives the result whatever the exit code is; without a time limit it waits as long as the program runs.
    virtual Task<CommandResult> runChildProcess(Command command) = 0;
    // Fails unless the exit code is 0; the time limit is 10 s when none is given.
    Task<CommandResult> run(Command command);

    // UTF-8, with U+FFFD for what is none.
    static QString decodeOutput(const QByteArray& output);
};

class SystemCommandRunner : public CommandRunner {
public:
    SystemCommandRunner(Clock& clock, LogLine log);
    Task<CommandResult> runChildProcess(Command command) override;

private:
    Clock& m_clock;
    LogLine m_log;
};

// Holds the secret of the core's daemon, which no other program may see.
inline constexpr char coreSecretVariable[] = "TOLVENAR_CORED_HMAC_SECRET";

// What a started program may see of our environment: everything but the secret of the core's daemon, and the
// folders of PowerShell's modules.
QProcessEnvironment childProcessEnvironment(const QMap<QString, QString>& overrides = {});

} // namespace vossik

#include "base/command_runner.h"

#include "base/text.h"

#include <QProcess>
#include <QStandardPaths>

#ifdef Q_OS_WIN
#include <windows.h>
#endif

namespace vossik {

using namespace std::chrono_literals;

namespace {

// Empty when there is surely no such program.
QString programPath(const QString& program) {
#ifdef Q_OS_WIN
    // Windows looks for a bare name in the working folder before its own folders.
    wchar_t folder[MAX_PATH];
    const QString system = QString::fromWCharArray(folder, GetSystemDirectoryW(folder, MAX_PATH));
    const QString found = QStandardPaths::findExecutable(
        program, {system, system + QStringLiteral("\\WindowsPowerShell\\v1.0")});
    if (!found.isEmpty())
        return found;
    return program;
#else
    return QStandardPaths::findExecutable(program);
#endif
}

} // namespace

CommandFailure::CommandFailure(Command command, QString message)
    : Error(std::move(message))
    , m_command(std::move(command)) {}

Task<CommandResult> CommandRunner::run(Command command) {
    if (!command.timeLimit)
        command.timeLimit = 10s;
    const CommandResult result = co_await runChildProcess(command);
    if (result.exitCode == 0)
        co_return result;
    QStringList parts;
    if (!command.label.isEmpty())
        parts += command.label;
    parts += QStringLiteral("exit=%1").arg(result.exitCode);
    if (const QString text = trimmed(decodeOutput(result.standardError)); !text.isEmpty())
        parts += QStringLiteral("stderr=") + text;
    if (const QString text = trimmed(decodeOutput(result.standardOutput)); !text.isEmpty())
        parts += QStringLiteral("stdout=") + text;
    throw CommandFailure(command, parts.join(QStringLiteral(", ")));
}

QString CommandRunner::decodeOutput(const QByteArray& output) {
    return QString::fromUtf8(output);
}

SystemCommandRunner::SystemCommandRunner(Clock& clock, LogLine log)
    : m_clock(clock)
    , m_log(std::move(log)) {}

Task<CommandResult> SystemCommandRunner::runChildProcess(Command command) {
    const auto spawnFailure = [&command](const QString& reason) {
        return CommandFailure(command,
                              trimmed(QStringLiteral("%1 spawn failed: %2").arg(command.label, reason)));
    };
    const QString program = programPath(command.program);
    if (program.isEmpty())
        throw spawnFailure(QStringLiteral("there is no program \"%1\"").arg(command.program));
    QProcess process;
    Completer<> ended;
    QObject::connect(&process, &QProcess::finished, [ended]() mutable { ended.complete(); });
    QObject::connect(&process, &QProcess::errorOccurred, [ended](QProcess::ProcessError error) mutable {
        if (error == QProcess::FailedToStart)
            ended.complete();
    });
    process.setProcessEnvironment(childProcessEnvironment(command.environment));
    process.start(program, command.arguments, QIODevice::ReadOnly);

    // The limit ends the program, not the wait: who asked must never believe that it is gone when it is not.
    Timer ask, insist, giveUp;
    if (command.timeLimit) {
        const auto limit = *command.timeLimit;
        ask = m_clock.after(limit, [&process] {
#ifdef Q_OS_WIN
            process.kill(); // a program without a window hears no milder request
#else
            process.terminate();
#endif
        });
        insist = m_clock.after(limit + 1s, [&process] { process.kill(); });
        giveUp = m_clock.after(limit + 2s, [log = m_log, program = command.program] {
            log(QStringLiteral("[OrmicCore] %1 did not exit after kill; retaining operation").arg(program));
        });
    }
    co_await ended.task();

    if (process.error() == QProcess::FailedToStart)
        throw spawnFailure(process.errorString());
    co_return CommandResult{process.exitCode(), process.readAllStandardOutput(),
                            process.readAllStandardError()};
}

QProcessEnvironment childProcessEnvironment(const QMap<QString, QString>& overrides) {
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    // A newer PowerShell that has started us names its own modules there, which that of Windows cannot load.
    environment.remove(QStringLiteral("PSModulePath"));
    for (auto it = overrides.begin(); it != overrides.end(); ++it)
        environment.insert(it.key(), it.value());
    // Last, so that no override passes it on. On Windows the names ignore letter case, here as in the system.
    environment.remove(QString::fromLatin1(coreSecretVariable));
    return environment;
}

} // namespace vossik

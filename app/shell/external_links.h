// Opens the pages about help, terms and privacy that the service names: secure web pages of others, never
// something on this computer or in its own network.
#pragma once

#include "base/command_runner.h"

#include <QUrl>

namespace vossik {

class UrlLauncher;

// In the user's browser, in one way or the other. Gives whether the system took it.
Task<bool> openInBrowser(UrlLauncher* launcher, CommandRunner* commands, QUrl link);

class ExternalLinks {
public:
    ExternalLinks(UrlLauncher& launcher, CommandRunner& commands, LogLine log)
        : m_launcher(launcher)
        , m_commands(commands)
        , m_log(std::move(log)) {}

    // `name` is what the service calls the link: "help_url". Gives whether the system took it.
    Task<bool> open(QString name, std::optional<QString> link);

private:
    void log(const QString& line) const { m_log(QStringLiteral("[RootShellNew] ") + line); }

    UrlLauncher& m_launcher;
    CommandRunner& m_commands;
    const LogLine m_log;
};

// The command that opens a link where the usual way fails; none on systems that have no second way.
std::optional<Command> commandThatOpens(const QUrl& link);

} // namespace vossik

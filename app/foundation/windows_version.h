// Which Windows the client runs on.
#pragma once

#include "base/command_runner.h"

namespace vossik {

struct WindowsVersion {
    int major = 10;
    int minor = 0;
    int build = 0;

    // "Windows 11"
    QString name() const;
    bool operator==(const WindowsVersion&) const = default;
};

// Reads it from the system's own text, as MachineFacts has it, else asks the command interpreter. Never
// fails. The task can be kept and awaited by all who need the version.
Task<WindowsVersion> detectWindowsVersion(QString systemText, CommandRunner& commands);

} // namespace vossik

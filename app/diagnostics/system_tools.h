// The system's own network programs, which every system calls in its way.
#pragma once

#include "base/command_runner.h"

namespace vossik {

// Four echo requests. The host must be none that reads as an option.
Command pingCommand(const QString& host);
Command flushDnsCommand();

// What such a program has written, in the system's language.
QString systemText(const QByteArray& output);

} // namespace vossik

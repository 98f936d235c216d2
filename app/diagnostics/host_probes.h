// Whether other computers can be found and reached from here, as any other program would find and reach them.
#pragma once

#include "base/async/clock.h"
#include "base/command_runner.h"

namespace vossik {

struct HostLookup {
    QStringList addresses;
    std::chrono::milliseconds time{};
    QString error; // why there are no addresses
};
// Asks the system, whichever kind of address the host has. Never fails.
Task<HostLookup> lookUpHost(Clock& clock, QString host, std::chrono::milliseconds limit);

struct TcpProbeResult {
    bool isOk = false;
    std::chrono::milliseconds time{};
    QString message; // why it did not succeed
};
// Opens a connection and closes it at once; within 4 s. Never fails.
Task<TcpProbeResult> tcpProbe(Clock& clock, QString host, quint16 port);

// The time of an answer in ms, as the system's ping writes it. None when ping says nothing of the kind, or
// when it must not be asked. Never fails.
Task<std::optional<QString>> pingHost(CommandRunner& commands, QString host);
std::optional<QString> readPingTime(const QString& output);

struct DnsFlushResult {
    bool isOk = false;
    QString command; // as the user would type it
    QString output;
    bool needsElevation = false;
};
// Makes the system forget the addresses that it has looked up. Never fails.
Task<DnsFlushResult> flushDnsCache(Clock& clock, CommandRunner& commands);

} // namespace vossik

// What tells this machine from others; keys of the client are bound to it.
#pragma once

#include "base/async/clock.h"
#include "base/async/task.h"
#include "base/log_line.h"

#include <QByteArray>
#include <QString>

namespace vossik {

// An empty text stands for what the machine does not tell.
struct MachineFacts {
    QString firmwareUuid;
    QString hostName;
    QString operatingSystem;        // "windows"
    QString operatingSystemVersion; // "\"Windows 10 Pro\" 10.0 (Build 19045)"
    QString profileFolder;
    QString systemId; // given to the machine when the system was installed there
};

// Never fails; a firmware that does not answer within 3 s gives no UUID.
Task<MachineFacts> readMachineFacts(Clock& clock, LogLine log);

// The raw SMBIOS table of the firmware, or nothing. May block: call it on a worker.
QByteArray smbiosTable();
// The UUID of the system in such a table, or an empty text.
QString readSmbiosUuid(QByteArrayView table, const LogLine& log);

} // namespace vossik

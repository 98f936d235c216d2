// The ports on this computer that the core is to listen on: free before it starts, open afterwards.
#pragma once

#include "base/log_line.h"

#include <QList>

#include <optional>

namespace vossik {

// Those of the ports that the core could not listen on.
QList<int> occupiedPorts(const QList<int>& ports, const LogLine& log);

// Binds a socket and closes it at once. Gives the system's error code, or 0.
int tryToBind(const char* address, int port);
bool isAddressInUse(int systemError);

// A socket that takes connections at 127.0.0.1 and shares the port with no other program; none when it
// cannot. The system chooses the port for 0.
std::optional<qintptr> listenAlone(int port);

// The program at the other end learns that nothing will come; the socket stays open.
void endSending(qintptr socket);
// Closing the socket breaks its connection off, which else may occupy the port for minutes.
void resetWhenClosed(qintptr socket);

} // namespace vossik

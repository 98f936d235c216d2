#include "tunnel/local_ports.h"

namespace vossik {

namespace {

bool isLocalPortAvailable(int port, const LogLine& log) {
    for (const char* address : {"127.0.0.1", "0.0.0.0"})
        if (const int error = tryToBind(address, port)) {
            log(QStringLiteral("[NativeCore] bind check failed for loopback:%1 — errno=%2 msg=%3")
                    .arg(port)
                    .arg(error)
                    .arg(qt_error_string(error)));
            return false;
        }
    // Any other error there only tells that this computer has no IPv6.
    if (isAddressInUse(tryToBind("::1", port))) {
        log(QStringLiteral("[NativeCore] bind check failed for ::1:%1 (in use)").arg(port));
        return false;
    }
    return true;
}

} // namespace

QList<int> occupiedPorts(const QList<int>& ports, const LogLine& log) {
    QList<int> occupied;
    for (const int port : ports)
        if (!isLocalPortAvailable(port, log))
            occupied += port;
    return occupied;
}

} // namespace vossik

// Ends a TUN connection when the core gives a name one of the tunnel's own addresses, which would loop.
#pragma once

#include "tunnel/connection_control.h"
#include "tunnel/surroundings.h"

namespace vossik {

class FakeIpGuard {
public:
    FakeIpGuard(const TunnelSurroundings& around, ConnectionControl& control,
                std::function<void()> disconnect);

    // With each connection
    void arm() { m_isTripped = false; }
    void onCoreLogLine(const QString& line);

    // 198.18.0.1 or 198.18.0.2 when the line tells that a name got it.
    static std::optional<QString> reservedAddressIn(const QString& line);

private:
    const TunnelSurroundings& m_around;
    ConnectionControl& m_control;
    const std::function<void()> m_disconnect;
    bool m_isTripped = false;
};

} // namespace vossik

// The user's kill switch: while there is no connection, the system's proxy leads to the core's closed ports,
// so that no program that uses it goes out directly.
#pragma once

#include "tunnel/connection_control.h"
#include "tunnel/system_proxy_control.h"

namespace vossik {

class TrafficHold {
public:
    TrafficHold(ConnectionControl& control, SystemProxyControl& proxy, LogLine log);

    // For a connection of this mode that was lost or is about to end; `line` is logged unless traffic is held
    // already. Ends when the way is closed. Never fails: what cannot be closed is not held, and the state
    // tells. ConnectionControl::releaseHold() ends it, and the next clean-up gives the user his settings
    // back.
    Task<> begin(TunnelMode mode, QString line);

private:
    Task<> closeDirectWay();

    ConnectionControl& m_control;
    SystemProxyControl& m_proxy;
    const LogLine m_log;
};

} // namespace vossik

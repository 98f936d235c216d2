// The user's kill switch: while there is no connection, the system's proxy leads to ports that the client
// keeps closed, so that no program that uses it goes out directly, and no other program gets what is sent
// there.
#pragma once

#include "foundation/settings_service.h"
#include "tunnel/core_runtime.h"
#include "tunnel/system_proxy_control.h"

namespace vossik {

class TrafficHold {
public:
    TrafficHold(Clock& clock, ConnectionControl& control, CoreRuntime& core, SettingsService& settings,
                SystemProxyControl& proxy, LogLine log);

    // For a connection of this mode that was lost or is about to end; `line` is logged unless traffic is held
    // already. Ends when the way is closed. Never fails: what cannot be closed is not held, and the state
    // tells. ConnectionControl::releaseHold() ends it, and the next clean-up gives the user his settings
    // back.
    Task<> begin(TunnelMode mode, QString line);
    // The core does not have its ports any more. Nothing happens unless traffic is held.
    void guardPorts();

private:
    Task<> closeDirectWay(bool isNew);
    int closedPort();

    Clock& m_clock;
    ConnectionControl& m_control;
    CoreRuntime& m_core;
    SettingsService& m_settings;
    SystemProxyControl& m_proxy;
    const LogLine m_log;
    Timer m_look;
    SingleFlight<> m_looking;
};

} // namespace vossik

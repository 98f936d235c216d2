// Gives the running core new rules without touching the connection.
#pragma once

#include "tunnel/connect_configuration.h"
#include "tunnel/core_changes.h"
#include "tunnel/readable_rules.h"

namespace vossik {

class RoutingReload {
public:
    RoutingReload(const TunnelSurroundings& around, ConnectionControl& control,
                  ConnectConfiguration& configuration, CoreChanges& changes,
                  const ReadableRules& readableRules);

    // True when the core works by the present rules, or need not. Requests that come during one reload cause
    // one more for all of them. Never fails.
    Task<bool> request();

private:
    Task<bool> runAll();
    Task<bool> update();
    Task<bool> reload();
    void log(const QString& line) const { m_around.log(QStringLiteral("[NativeCore] ") + line); }

    const TunnelSurroundings& m_around;
    ConnectionControl& m_control;
    ConnectConfiguration& m_configuration;
    CoreChanges& m_changes;
    const ReadableRules& m_readableRules;
    bool m_isDue = false;
    SingleFlight<bool> m_updates;
};

} // namespace vossik

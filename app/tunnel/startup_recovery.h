// What a former run of the client left behind: routes, proxy settings, and a connection to take up again.
#pragma once

#include "tunnel/connection_cleanup.h"

namespace vossik {

class StartupRecovery {
public:
    struct Services {
        const TunnelSurroundings& around;
        ConnectionControl& control;
        CoreRuntime& core;
        ConnectionCleanup& cleanup;
    };
    explicit StartupRecovery(Services services);

    // Once, before any connect. After a failure connects are refused until a clean-up has mended it.
    Task<> recoverDesktopNetwork();
    // What was to be connected when the client restarted as administrator; given once. It stays where it is
    // while `isWelcome` says that nobody can use it now.
    Task<std::optional<Json>> takePendingTunReconnect(std::function<bool()> isWelcome);

private:
    Task<> sweepRoutes();
    std::optional<Json> readPending(const QString& text) const;
    void log(const QString& line) const { m_services.around.log(QStringLiteral("[NativeCore] ") + line); }

    const Services m_services;
};

// The preference under which the record waits.
QString pendingTunReconnectKey();

} // namespace vossik

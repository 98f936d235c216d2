// What TUN mode needs of Windows before a connect: a processor that has the driver, an administrator, and the
// driver itself.
#pragma once

#include "base/async/flow.h"
#include "base/command_runner.h"
#include "foundation/enumerations.h"
#include "tunnel/tun_platform.h"

namespace vossik {

class WindowsTunPreflight {
public:
    struct Services {
        TunPlatform& platform;
        CommandRunner& commands;
        Clock& clock;
        QString program; // this one, with its whole path
        QStringList arguments;
        std::function<TunnelMode()> tunnelMode;
        LogLine log;
    };
    explicit WindowsTunPreflight(Services services);

    WindowsTunPreflightStatus readiness() const;
    // Installs the driver where it is missing, which may take a minute; a failure of that is left to the
    // core, which tries it again. Fails with WindowsTunArm64UnsupportedException or
    // WindowsTunRequiresAdminException.
    Task<> run();
    // Starts the client once more, as administrator, and then ends this one: `quit` does that, or tells by
    // false that it cannot. Unless the answer is "spawned", this one stays, and the other one goes. Who asks
    // again meanwhile joins it.
    Task<ElevatedRestartOutcome> restartElevated(std::function<Task<bool>()> quit);

private:
    Task<int> runWintunInstaller() const;
    Task<ElevatedRestartOutcome> restart(std::function<Task<bool>()> quit);
    void log(const QString& line) const { m_services.log(QStringLiteral("[WindowsTunPreflight] ") + line); }

    const Services m_services;
    SingleFlight<ElevatedRestartOutcome> m_restart;
};

// One command line out of which Windows reads these arguments again.
QString quoteWindowsArguments(const QStringList& arguments);

} // namespace vossik

// What TUN mode needs of Windows before a connect: a processor that has the driver, an administrator, and the
// driver itself.
#pragma once

#include "base/async/flow.h"
#include "base/command_runner.h"
#include "base/enumeration.h"
#include "foundation/enumerations.h"

namespace vossik {

VOSSIK_ENUMERATION(ElevatedRestart, spawned, cancelled, failed);

// The questions to the system itself; none of them fails.
class TunPlatform {
public:
    virtual ~TunPlatform() = default;
    virtual bool isArm64() = 0;
    virtual bool isAdministrator() = 0;
    virtual bool isDriverRegistered() = 0;
    // Starts a program as administrator; Windows asks the user first. This program's next instance waits for
    // the present one to end, until that stays after all.
    virtual ElevatedRestart startElevated(const QString& program, const QString& arguments) = 0;
    virtual void stay() = 0;
};
// Lasts as long as the program, because a worker may still ask it when the client is gone.
TunPlatform& systemTunPlatform();

class TunPreflight {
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
    explicit TunPreflight(Services services);

    WindowsTunPreflightStatus readiness() const;
    // Installs the driver where it is missing, which may take a minute; a failure of that is left to the
    // core, which tries it again. Fails with WindowsTunArm64UnsupportedException or
    // WindowsTunRequiresAdminException.
    Task<> run();
    // Starts the client once more, as administrator, and then ends this one: `quit` does that, or tells by
    // false that it cannot. Unless the answer is "spawned", this one stays, and the other one goes. Who asks
    // again meanwhile joins it.
    Task<ElevatedRestart> restartElevated(std::function<Task<bool>()> quit);

private:
    Task<int> runInstaller() const;
    Task<ElevatedRestart> restart(std::function<Task<bool>()> quit);
    void log(const QString& line) const { m_services.log(QStringLiteral("[WindowsTunPreflight] ") + line); }

    const Services m_services;
    SingleFlight<ElevatedRestart> m_restart;
};

// One command line out of which Windows reads these arguments again.
QString quoteWindowsArguments(const QStringList& arguments);

} // namespace vossik

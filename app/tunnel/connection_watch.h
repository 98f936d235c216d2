// Looks whether the core still carries the connection: every 30 seconds, and at once when the core tells a
// fault.
#pragma once

#include "tunnel/liveness_probe.h"

namespace vossik {

class ConnectionWatch {
public:
    struct Services {
        const TunnelSurroundings& around;
        ConnectionControl& control;
        CoreRuntime& core;
        CoreRecovery& recovery;
        LivenessProbe& liveness;
    };
    explicit ConnectionWatch(Services services);
    ~ConnectionWatch() { m_faults.request_stop(); }

    // With each connection, also with the next one.
    void start();
    void stop();
    // As soon as nobody changes the connection.
    void requestImmediateCheck();

private:
    // True when all is well. Begins the recovery when it is not.
    bool checkUnexpectedStop();
    Task<> checkListener();
    std::optional<QString> tunFailure() const;
    Task<> followFaults();

    const Services m_services;
    Timer m_timer;
    Timer m_soon;
    std::stop_source m_faults;
    bool m_followsFaults = false;
};

} // namespace vossik

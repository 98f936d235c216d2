// Ends a TUN connection whose memory grows without end, before the computer runs out of it.
#pragma once

#include "tunnel/connection_control.h"
#include "tunnel/surroundings.h"

namespace vossik {

class MemoryWatchdog {
public:
    MemoryWatchdog(const TunnelSurroundings& around, ConnectionControl& control,
                   std::function<void()> disconnect);

    void start();
    void stop() { m_timer.cancel(); }

private:
    void sample();
    void trip(std::int64_t bytes);

    const TunnelSurroundings& m_around;
    ConnectionControl& m_control;
    const std::function<void()> m_disconnect;
    Timer m_timer;
    int m_strikes = 0; // samples in a row above the limit
};

// "3072.0"
QString mebibytes(std::int64_t bytes);

} // namespace vossik

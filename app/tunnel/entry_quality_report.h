// Tells the service about once a minute how well the entries work that the core chooses among.
#pragma once

#include "foundation/service_calls.h"
#include "tunnel/connection_control.h"
#include "tunnel/surroundings.h"

namespace vossik {

class EntryQualityReport {
public:
    EntryQualityReport(const TunnelSurroundings& around, ConnectionControl& control);

    // With each connection; does nothing for a core that chooses no entries.
    void start();
    void stop() { m_timer.cancel(); }

    // One sample for each entry that was used, out of the core's status.
    static Json samplesOf(const Json& status);

private:
    void schedule(std::chrono::milliseconds longest, bool isFixed = false);
    Task<> run();
    Task<bool> reportKestrilEntryQuality();

    const TunnelSurroundings& m_around;
    ConnectionControl& m_control;
    Timer m_timer;
    int m_generation = 0;
    int m_failures = 0; // in a row
};

} // namespace vossik

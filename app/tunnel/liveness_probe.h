// Asks now and then whether the node still answers: it may die, or the way to it, while the core runs.
#pragma once

#include "tunnel/core_recovery.h"

namespace vossik {

class LivenessProbe {
public:
    struct Services {
        const TunnelSurroundings& around;
        ConnectionControl& control;
        CoreRecovery& recovery;
    };
    explicit LivenessProbe(Services services);

    // For another connection, or another node of it.
    void reset();
    // Once it stands: whoever has chosen a dead node hears of it at once. Does nothing later on.
    void askFirst();
    // Every 30 s while the core is well. The first two ask, then every fourth does, and each one while the
    // node does not answer.
    void tick();
    // The next tick asks. The reason is for the log and the reports.
    void expedite(QString reason);

private:
    // Of one connection to one node
    struct Run {
        int ticks = 0;
        int ticksSinceProbe = 0;
        int failures = 0; // in a row, with no traffic in between
        int silences = 0; // the same of answers that never came, which need not be the node's fault
        std::optional<EgressTrafficCheckpoint> traffic;
        QString wakeReason;
        bool isProbing = false;
        bool hasAskedFirst = false;
    };
    Task<> probe(std::shared_ptr<Run> run);
    Task<> askFirst(std::shared_ptr<Run> run);
    bool isCurrent(const std::shared_ptr<Run>& run, std::uint64_t epoch) const;
    std::optional<EgressTrafficCheckpoint> traffic() const;
    void noteAlive();
    // To a better entry of the node, when one works again.
    Task<> goBack(std::shared_ptr<Run> run, std::uint64_t epoch);
    void noteFailure(Run& run, const ProbeOutcome& result, const QString& wakeReason,
                     std::chrono::milliseconds time);
    void log(const QString& line) const { m_services.around.log(QStringLiteral("[NativeCore] ") + line); }

    const Services m_services;
    std::shared_ptr<Run> m_run;
};

} // namespace vossik

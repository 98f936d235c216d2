// Tells the service of the core's closed connections, each once. The core forgets them only when the disk
// knows that the service has them.
#pragma once

#include "connection/flow_observability_outbox.h"
#include "core_bridge/core_flows.h"
#include "foundation/account_bound.h"
#include "foundation/airport_config.h"
#include "foundation/telemetry_sender.h"

namespace vossik {

class FlowObservability final : public AccountBound {
public:
    struct Services {
        AccountBoundList& accountBound;
        TelemetrySender& sender;
        CoreFlows& core;
        const AirportConfig& airport;
        std::function<std::optional<QString>()> userId; // also while he signs out
        Clock& clock;
        RandomSource& random;
        StoredKey& journalKey;
        QString logFolder;
        LogLine log;
    };
    explicit FlowObservability(Services services);

    // Sends what there is, and from then on again and again. Gives whether the service has all of it. Never
    // fails; callers side by side share one run.
    Task<bool> runUploadCycle();
    // No flow of this account is ever sent for the next one.
    Task<> leaveAccount() override;

private:
    enum class Progress { allSent, hasMore, abandoned };

    Task<bool> run();
    Task<Progress> sendAll(std::uint64_t generation);
    // False when the account has changed meanwhile, or when the core still holds flows of another one.
    Task<bool> loadOutbox(std::uint64_t generation);
    std::optional<FlowBatch> buildBatch();
    Task<> sendBatch(FlowBatch batch);
    Json payloadOf(const FlowBatch& batch) const;
    bool acknowledge(QStringList keys);
    bool drainCorePendingFlows();
    QString currentAccountScope() const;
    void log(const QString& line) const { m_services.log(QStringLiteral("[FlowObservability] ") + line); }

    const Services m_services;
    FlowObservabilityOutbox m_outbox;
    std::uint64_t m_generation = 0;         // of the account
    std::optional<FlowOutboxState> m_state; // as on the disk
    QStringList m_uploaded;                 // the service has them, and the core does not know it yet
    SingleFlight<bool> m_run;
    Timer m_next;
};

} // namespace vossik

// Keeps the list of what goes past the tunnel in step with reality, without touching the tunnel itself.
#pragma once

#include "tunnel/connection_cleanup.h"
#include "tunnel/core_changes.h"
#include "tunnel/tun_addresses.h"
#include "tunnel/tun_session.h"

namespace vossik {

class BypassReconcile {
public:
    struct Services {
        Clock& clock;
        ConnectionControl& control;
        RustFfiBindings& bindings;
        CoreChanges& changes;
        CoreRuntime& core;
        TunSession& session;
        const ConnectionEpoch& epoch;
        TunAddresses& addresses;
        const TunBypass& bypass;
        ServiceHosts& hosts;
        ConnectionReports& reports;
        LogLine log;
    };
    explicit BypassReconcile(Services services);

    // With the session: from here on changes of the service's hosts are followed. The first full list comes 2
    // s later, since the start takes a short one.
    void start();
    void stop();

    // Never fails. What has become out of date while it ran changes nothing, so one waits for the other.
    Task<> reconcileBypass(QString reason);
    // Escalating ones come after 30, 60, 120, 240 and then every 300 s; the others after 30 s.
    void scheduleBypassRetry(QString reason, bool escalates);

    // Lets a latency test reach its nodes past the tunnel, for as long as it holds the result.
    Task<std::shared_ptr<const void>> openForBatch(QStringList hosts);
    // Whether what is sent to this address stays out of the tunnel, or there is none.
    bool isPastTunnel(const QString& address) const;

private:
    struct Run {
        QString reason;
        std::shared_ptr<const QStringList> baseline;
        std::uint64_t generation;
        std::uint64_t epoch;
    };
    struct Lists {
        QStringList node;
        QStringList service;
        QStringList all;
    };
    bool isStale(const Run& run, const char* stage);
    Task<> reconcileNow(QString reason);
    Task<> reconcileRun(Run run);
    Lists merge(const Run& run, const QStringList& node, const TunAddresses::Result& service);
    Task<> apply(Run run, Lists lists);
    Task<bool> update(QString reason, QStringList addresses);
    void settle(Lists lists);
    void closeBatch(const QStringList& addresses);
    void log(const Run& run, const QString& line) const {
        m_services.log(QStringLiteral("[NativeCore] Bypass reconcile (%1): ").arg(run.reason) + line);
    }

    const Services m_services;
    Serial m_runs;
    Subscription m_changes;
    Timer m_first;
    Timer m_retry;
    std::size_t m_retries = 0;
};

} // namespace vossik

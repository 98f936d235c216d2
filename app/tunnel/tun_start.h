// Starts the core's own TUN, through which all traffic of the computer goes.
#pragma once

#include "tunnel/core_runtime.h"
#include "tunnel/tun_addresses.h"
#include "tunnel/tun_session.h"

namespace vossik {

class TunStart {
public:
    struct Services {
        Clock& clock;
        ConnectionControl& control;
        RustFfiBindings& bindings;
        CoreRuntime& core;
        TunSession& session;
        TunAddresses& addresses;
        const TunBypass& bypass;
        ConnectionReports& reports;
        LogLine log;
    };
    explicit TunStart(Services services);

    // Found before the core starts, which can ask for no names once the tunnel stands.
    struct Preparation {
        ServerNode node; // at an address, when one was found
        QStringList serviceAddresses;
        QString fingerprint; // of what these depend on
        std::chrono::nanoseconds begin{};
    };
    Task<Preparation> prepare(ServerNode node);
    // Why there can be no tunnel to the node; none when there can.
    std::optional<QString> refusal(const ServerNode& wanted, const Preparation& preparation) const;

    // False with the state's last error set, or with the failure of a call.
    Task<bool> startNativeDesktopTun(Preparation preparation, std::uint64_t epoch);

private:
    struct Outcome {
        int status = -1;
        std::optional<QString> coreError;
    };
    Task<QStringList> serviceAddresses(Preparation preparation);
    Task<Outcome> startNativeTunWithTimeout(QStringList addresses, QString target);
    Task<Outcome> startBlocking(QStringList addresses, QString target);
    bool isBlockedByProbe(const QString& target);
    Task<Outcome> startPolled(QStringList addresses, QString target);
    Task<int> poll(std::int64_t task);
    Outcome judge(std::int64_t task, int status, std::chrono::nanoseconds duration, const QString& target);
    void fail(const QString& error, const QString& line);
    void log(const QString& line) const { m_services.log(QStringLiteral("[NativeCore] ") + line); }

    const Services m_services;
};

} // namespace vossik

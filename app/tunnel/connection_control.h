// What the parts that make, watch and end the connection share: its state and its lock.
#pragma once

#include "base/async/flow.h"
#include "base/async/notifier.h"
#include "base/log_line.h"
#include "tunnel/closed_ports.h"
#include "tunnel/connection_state.h"

#include <QSet>

namespace vossik {

class ConnectionControl {
public:
    const ConnectionState& state() const { return m_state.value(); }
    [[nodiscard]] Subscription observe(std::function<void(const ConnectionState&)> observer) {
        return m_state.observe(std::move(observer));
    }

    void change(const std::function<void(ConnectionState&)>& change) {
        ConnectionState state = m_state.value();
        change(state);
        m_state.set(std::move(state));
    }
    template <class T>
    void set(T ConnectionState::* member, std::type_identity_t<T> value) {
        change([&](ConnectionState& state) { state.*member = std::move(value); });
    }

    // Traffic may go out directly again.
    void releaseHold(const QString& reason, const LogLine& log) {
        if (!state().isHoldingTraffic)
            return;
        set(&ConnectionState::isHoldingTraffic, false);
        log(QStringLiteral("[NativeCore] fail-closed cleared: ") + reason);
    }

    // The system's proxy leads to the core, or nowhere that is ours.
    void proxyIsSettled(std::optional<int> port) {
        proxyPort = port;
        closedPorts.openAll();
    }

    // Held by whoever starts, changes or ends the connection. What runs under it must not acquire it again.
    Lock lock;
    // Of the recovery, since a connection last worked: its attempts at the present address of the node, and
    // all addresses that it has tried.
    int reconnectAttempts = 0;
    QSet<QString> triedAddresses;
    // Where the system's proxy leads while its settings are ours, at least in part.
    std::optional<int> proxyPort;
    // Those of the connection while the core does not have them and traffic is held.
    ClosedPorts closedPorts;

private:
    Notifier<ConnectionState> m_state;
};

} // namespace vossik

// What reports to the service tell of the account, the device and the connection.
#pragma once

#include "base/async/task.h"
#include "base/json.h"

namespace vossik {

class ReportContext {
public:
    virtual ~ReportContext() = default;

    // None while it is not known, or nobody is signed in.
    virtual std::optional<QString> deviceId() const = 0;
    virtual std::optional<QString> userId() const = 0;

    // Of the connection that is up or being made; none without one.
    virtual std::optional<QString> connectionSessionId() const = 0;
    // Counts the events of that connection.
    virtual std::optional<std::int64_t> nextEventSequence() = 0;
    // The core's last flows, a list.
    virtual Json recentFlows() const = 0;

    virtual Task<bool> isTunnelConnected() = 0;
    // "protocol", "route_mode", "tunnel_mode" and "tunnel_running".
    virtual Json connection() const = 0;
    virtual int socksPort() const = 0;
    virtual int httpPort() const = 0;
};

} // namespace vossik

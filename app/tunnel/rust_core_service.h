// Connects through the native core, watches the connection, gets it back when it is lost, and ends it. It
// only conducts: each step is a class of its own beside this one.
#pragma once

#include "tunnel/connect_request.h"
#include "tunnel/connection_state.h"
#include "tunnel/surroundings.h"

namespace vossik {

class RustCoreService {
public:
    explicit RustCoreService(TunnelSurroundings surroundings);
    ~RustCoreService();

    const ConnectionState& state() const;
    [[nodiscard]] Subscription observe(std::function<void(const ConnectionState&)> observer);

    // Never fails. Ends a running connection first. One connects at a time, the others wait.
    Task<ConnectResult> connect(ConnectRequest request);
    // Call it when the user asks for a connection: connects that still wait for their turn are refused.
    void refuseWaitingConnects();
    // True when the core has stopped and the system's settings are the user's again. After 5 s it gives false
    // and goes on; `ConnectionState::isCleanupPending` tells when it is done.
    Task<bool> disconnect();
    // Whether nothing of a former connection is left, waiting for it at most so long.
    Task<bool> awaitCleanupConfirmed(std::chrono::milliseconds limit);

    // Loads the core's library and sets the core up, once; false when that fails.
    Task<bool> ensureInitialized();
    std::optional<QString> coreBinaryVersion();

private:
    struct Parts;
    std::unique_ptr<Parts> m_parts;
};

} // namespace vossik

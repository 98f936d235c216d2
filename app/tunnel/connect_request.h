// What a connect is asked for, and what became of it.
#pragma once

#include "foundation/enumerations.h"
#include "proxy_config/server_node.h"
#include "tunnel/connect_wish.h"

#include <optional>

namespace vossik {

// How a switch to another node in a running connection ended.
struct SwitchResult {
    EgressSwitchStatus status = EgressSwitchStatus::failed;
    QString operationId;
    std::int64_t generationId = 0; // by which the core knows the switch
};

struct ConnectRequest {
    ServerNode node;
    QString connectionSessionId; // of the record under which the connection is filed
    ConnectWish wish;
    std::optional<RouteMode> routeMode = {}; // none: as it is
    QString traceId = {};                    // names the attempt in reports, and a switch for the core
    // Never in place: the client gets a lost connection back, and the user has asked for nothing.
    bool forceRestart = false;
};

struct ConnectResult {
    // Traffic goes through the node asked for. If not, `ConnectionState::lastErrorMessage` tells why.
    bool targetActivated = false;
    // Given up because nobody wants it any more.
    bool isOvertaken = false;
    // The new node could not be had, and the connection before it stands.
    bool switchFailed = false;
    // In a running connection, which began anew without it.
    std::optional<SwitchResult> switchOutcome;
    // What the user must know although it worked.
    std::optional<QString> message;
};

} // namespace vossik

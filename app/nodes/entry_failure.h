// Why a connection to a node failed, as far as that says something about the entry that it dialled.
#pragma once

#include "core_bridge/latency_probe.h"
#include "proxy_config/server_node.h"

namespace vossik {

// What a connection has found out about the entry that it dialled.
struct EntryFailure {
    ServerNode node;
    std::optional<ServerNode> dialled;
    QString kind; // "connect_failed", or what has set off the recovery
    std::optional<QString> error;
    std::optional<ProbeOutcome> probe;
    QString tunnelMode;
    QString attemptId;
    std::optional<std::chrono::milliseconds> duration;
    std::optional<QString> coreVersion;
};

// What went wrong, in the words of the service.
struct EntryFailureClass {
    QString stage;
    QString reason;
    QString scope; // "local" says nothing about the entry

    Json toJson() const { return {{"stage", stage}, {"reason", reason}, {"scope", scope}}; }
};

EntryFailureClass classify(const EntryFailure& failure);

} // namespace vossik

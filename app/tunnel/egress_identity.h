// Names an account, an airport and a node for the core and for files without telling which they are.
#pragma once

#include "proxy_config/server_node.h"

namespace vossik {

// One user of one airport on one installation.
struct EgressScope {
    QString installationKey; // never leaves the client
    QString accountScope;    // 64 hexadecimal digits, as the next
    QString airportScope;
    QString scopeId; // by which the core knows the scope: "sha256:" and 64 digits

    bool operator==(const EgressScope&) const = default;
};

// None without an account or a device identifier.
std::optional<EgressScope> deriveEgressScope(const std::optional<QString>& accountDigest,
                                             const QString& airportId, const QString& deviceId);

// Stays the same when the subscription is read again, also under another name where the panel numbers its
// nodes.
QString stableNodeId(const ServerNode& node, const EgressScope& scope);

// A short name for a node in reports: "cored_id:ab-12", or "sha256:" and a digest.
QString nodeIdentityKey(const ServerNode& node);

} // namespace vossik

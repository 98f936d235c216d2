// Other addresses at which the account's nodes can be reached, as the service lists them.
#pragma once

#include "base/json.h"

#include <chrono>
#include <map>
#include <vector>

namespace vossik {

struct EntryPoolMember {
    QString addr;
    int port = 0;              // 0: that of the node
    std::int64_t priority = 0; // the higher, the better
    bool probeOnly = false;    // measured, but never dialled

    QString key() const { return addr + u'|' + QString::number(port); }
    bool operator==(const EntryPoolMember&) const = default;
};

// When the client goes back to a better entry.
struct EntryProbePolicy {
    std::vector<std::chrono::milliseconds> backoff = {std::chrono::seconds(30), std::chrono::minutes(1),
                                                      std::chrono::minutes(5), std::chrono::minutes(15)};
    int failbackSuccesses = 3;
    std::chrono::milliseconds dwell = std::chrono::minutes(1);

    static std::optional<EntryProbePolicy> parse(const Json* value);
    Json toJson() const;
    bool operator==(const EntryProbePolicy&) const = default;
};

struct EntryPoolManifest {
    QString version;
    EntryProbePolicy probePolicy;
    std::map<QString, std::vector<EntryPoolMember>> pools; // by their ids; the best member first
    std::map<QString, QString> hosts;                      // "host" or "host:port" of a node, and its pool
    std::chrono::system_clock::time_point fetchedAt;
    bool isTruncated = false;

    // Leaves out what is invalid in it; none when that is the whole. One made of pages may be larger.
    static std::optional<EntryPoolManifest>
    fromJson(const Json& document, std::chrono::system_clock::time_point fetchedAt, bool isPaged);
    Json toJson() const;
};

} // namespace vossik

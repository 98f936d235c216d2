#include "nodes/entry_pool_manifest.h"

#include <algorithm>

namespace vossik {

namespace {

using std::chrono::milliseconds;

bool isWithin(const std::optional<std::int64_t>& number, std::int64_t least, std::int64_t most) {
    return number && *number >= least && *number <= most;
}

std::optional<EntryPoolMember> readMember(const Json& item) {
    const QString address = readOptionalText(member(item, "addr")).value_or(QString());
    const std::optional<std::int64_t> port = asInt(member(item, "port"));
    const std::optional<std::int64_t> priority = asInt(member(item, "priority"));
    if (address.isEmpty() || address.size() > 64 || !isWithin(port, 0, 65535) || !priority)
        return std::nullopt;
    return EntryPoolMember{address, int(*port), *priority,
                           boolOf(member(item, "probe_only")).value_or(false)};
}

std::vector<EntryPoolMember> readMembers(const Json& list) {
    std::vector<EntryPoolMember> members;
    if (!list.is_array() || list.size() > 16)
        return members;
    for (const Json& item : list)
        if (const std::optional<EntryPoolMember> member = readMember(item))
            members.insert(std::ranges::upper_bound(members, member->priority, std::greater(),
                                                    &EntryPoolMember::priority),
                           *member);
    return members;
}

} // namespace

std::optional<EntryProbePolicy> EntryProbePolicy::parse(const Json* value) {
    const Json* const delays = value ? member(*value, "backoff_ms") : nullptr;
    if (!delays || !delays->is_array() || delays->empty() || delays->size() > 8)
        return std::nullopt;
    EntryProbePolicy policy;
    policy.backoff.clear();
    for (const Json& delay : *delays) {
        const std::optional<std::int64_t> ms = asInt(&delay);
        if (!isWithin(ms, policy.backoff.empty() ? 1000 : policy.backoff.back().count(), 3'600'000))
            return std::nullopt;
        policy.backoff.emplace_back(*ms);
    }
    const std::optional<std::int64_t> successes = asInt(member(*value, "failback_successes"));
    const std::optional<std::int64_t> dwell = asInt(member(*value, "dwell_ms"));
    if (!isWithin(successes, 1, 20) || !isWithin(dwell, 0, 3'600'000))
        return std::nullopt;
    policy.failbackSuccesses = int(*successes);
    policy.dwell = milliseconds(*dwell);
    return policy;
}

Json EntryProbePolicy::toJson() const {
    Json delays = Json::array();
    for (const milliseconds delay : backoff)
        delays.push_back(delay.count());
    return {{"backoff_ms", delays}, {"failback_successes", failbackSuccesses}, {"dwell_ms", dwell.count()}};
}

std::optional<EntryPoolManifest> EntryPoolManifest::fromJson(const Json& document,
                                                             std::chrono::system_clock::time_point fetchedAt,
                                                             bool isPaged) {
    const QString version = readOptionalText(member(document, "version")).value_or(QString());
    const Json* const pools = member(document, "pools");
    const Json* const hosts = member(document, "hosts");
    if (version.isEmpty() || version.size() > 128 || !pools || !pools->is_object() || !hosts ||
        !hosts->is_object() || pools->size() > (isPaged ? 16384u : 256u) ||
        hosts->size() > (isPaged ? 16384u : 4096u))
        return std::nullopt;
    EntryPoolManifest manifest;
    manifest.version = version;
    manifest.fetchedAt = fetchedAt;
    for (const auto& [name, list] : pools->items()) {
        const QString id = QString::fromStdString(name);
        if (std::vector<EntryPoolMember> members = readMembers(list);
            !id.isEmpty() && id.size() <= 64 && !members.empty())
            manifest.pools.emplace(id, std::move(members));
    }
    for (const auto& [name, pool] : hosts->items()) {
        const QString host = QString::fromStdString(name).trimmed().toLower();
        const QString id = asText(&pool).value_or(QString());
        if (!host.isEmpty() && host.size() <= 261 && manifest.pools.contains(id))
            manifest.hosts.emplace(host, id);
    }
    manifest.probePolicy = EntryProbePolicy::parse(member(document, "probe")).value_or(EntryProbePolicy());
    const Json* const extension = member(document, "ext");
    manifest.isTruncated = extension && boolOf(member(*extension, "truncated")).value_or(false);
    return manifest;
}

Json EntryPoolManifest::toJson() const {
    JsonMembers all, byHost;
    for (const auto& [id, members] : pools) {
        Json list = Json::array();
        for (const EntryPoolMember& member : members)
            list.push_back({{"addr", member.addr},
                            {"port", member.port},
                            {"priority", member.priority},
                            {"probe_only", member.probeOnly}});
        all.put(id.toStdString(), std::move(list));
    }
    for (const auto& [host, pool] : hosts)
        byHost.put(host.toStdString(), pool);
    const auto time = std::chrono::duration_cast<milliseconds>(fetchedAt.time_since_epoch());
    return {{"version", version},     {"probe", probePolicy.toJson()}, {"pools", all.take()},
            {"hosts", byHost.take()}, {"fetched_at", time.count()},    {"ext", {{"truncated", isTruncated}}}};
}

} // namespace vossik

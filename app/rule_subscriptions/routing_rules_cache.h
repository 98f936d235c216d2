// The airport's rules on the disk, for the next start and for times without a network.
#pragma once

#include "base/async/flow.h"
#include "base/log_line.h"
#include "routing_rules/routing_rules_pack.h"

#include <functional>

namespace vossik {

// What the service said about a pack when it gave it.
struct PackIdentity {
    QString airportId;
    QString manifestVersion;
    QString packVersion; // that within the pack
    QString url;
    std::optional<QString> sha256;
    std::optional<QString> etag;

    bool operator==(const PackIdentity&) const = default;

    // None without an airport, a version or an address.
    static std::optional<PackIdentity> fromJson(const Json& record);
    Json toJson() const;
};

struct KeptRules {
    RoutingRulesPack pack;
    std::optional<PackIdentity> identity; // none for rules that came within an answer
};

// All its work happens in the order in which it was asked for.
class RoutingRulesCache {
public:
    // Asked before each step that touches a file: rules of an account that has gone are not written.
    using IsCurrent = std::function<bool()>;

    RoutingRulesCache(QString folder, Clock& clock, LogLine log);

    // None when there is nothing of this airport. Never fails: what cannot be read is removed.
    Task<std::optional<KeptRules>> loadFromDisk(QString airportId, IsCurrent isCurrent);
    // Fails when the disk does not take the pack; the former one stays then.
    Task<> saveCache(KeptRules rules, IsCurrent isCurrent);
    // Fails when a file cannot be removed.
    Task<> clear();

private:
    Task<std::optional<KeptRules>> loadNow(QString airportId, IsCurrent isCurrent);
    Task<std::optional<RoutingRulesPack>> loadLegacyPack();
    Task<std::optional<PackIdentity>> loadPackIdentity(QString airportId, QString packVersion);
    Task<> writeCache(KeptRules rules, IsCurrent isCurrent);
    Task<> savePackIdentity(std::optional<PackIdentity> identity);
    // Turns the file of older versions into that of this one.
    Task<> migrate(RoutingRulesPack pack, IsCurrent isCurrent);
    void log(const QString& line) const { m_log(QStringLiteral("[RoutingRules] ") + line); }

    const QString m_packFile;
    const QString m_identityFile;
    const QString m_legacyFile;
    Clock& m_clock;
    const LogLine m_log;
    Serial m_disk;
};

} // namespace vossik

// Which names of sites and countries the core can look up, for the service that writes the rules and for the
// log: a rule with an unknown name silently matches nothing.
#pragma once

#include "base/async/task.h"
#include "base/log_line.h"
#include "routing_rules/routing_rules_pack.h"

#include <functional>

namespace vossik {

class GeoCapability {
public:
    // `readCore` gives the core's capabilities, none without a loaded core. The file is the one that the
    // program was installed with; the core may read it later than the service has to know of it.
    GeoCapability(std::function<std::optional<Json>()> readCore, QString siteDataFile, LogLine log);

    // What queries about rules carry; empty when nothing is known.
    Json geoCapsBlock();
    // What a query for the airport's rules tells of this client.
    Task<Json> ruleCapabilities();
    // Logs the names in the pack's rules that the core does not know. False while nothing is known of the
    // core.
    Task<bool> diffPackReferences(RoutingRulesPack pack);

private:
    const std::optional<Json>& capabilities();
    const std::optional<Json>& readAfresh();
    Task<> hashPackagedGeosite();

    const std::function<std::optional<Json>()> m_readCore;
    const QString m_siteDataFile;
    const LogLine m_log;
    std::optional<Json> m_capabilities; // as last read
    std::optional<QString> m_siteDataHash;
    std::optional<Task<>> m_hashing;
    bool m_isAbsenceLogged = false;
};

struct GeoDiagState {
    bool isIpLoaded = false;
    bool isSiteLoaded = false;
    std::int64_t countryCount = 0;
    std::int64_t categoryCount = 0;
    QStringList categories;
    QStringList missingCategories; // of those that the client's own rules need

    bool operator==(const GeoDiagState&) const = default;
};

// Logs whether the core has its data, once for each change.
class GeoDiagnosis {
public:
    explicit GeoDiagnosis(LogLine log)
        : m_log(std::move(log)) {}

    void check(const Json& coreCapabilities);

private:
    const LogLine m_log;
    std::optional<GeoDiagState> m_state; // as last logged
};

} // namespace vossik

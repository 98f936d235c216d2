// Asks the service for the airport's rules. It answers with the lists themselves or with the address and the
// digest of a pack.
#pragma once

#include "foundation/service_calls.h"
#include "rule_subscriptions/geo_capability.h"
#include "rule_subscriptions/routing_rules_cache.h"
#include "rule_subscriptions/rule_blob_downloads.h"

namespace vossik {

struct RoutingRulesRefreshOutcome {
    std::optional<KeptRules> rules;
    bool isNotModified = false; // the former ones are the newest
    // Neither: nothing better than the former ones could be had.
};

class RoutingRulesQuery {
public:
    struct Services {
        ServiceCalls& calls;
        RuleBlobDownloads& downloads;
        GeoCapability& geo;
        bool isLegacy;
        Clock& clock;
        LogLine log;
    };
    explicit RoutingRulesQuery(Services services);

    // Fails when the service cannot be asked.
    Task<RoutingRulesRefreshOutcome> ask(QString airportId, std::optional<KeptRules> former);

    // The next pack is downloaded although the last was bad.
    void forgetFailure() { m_failure.reset(); }

private:
    struct Manifest {
        QString url;
        QString version;
        std::optional<QString> sha256;
    };
    struct Failure {
        QString url;
        QString sha256;
        std::chrono::nanoseconds time;
    };

    Task<Json> queryRoutingRules();
    Task<RoutingRulesRefreshOutcome> applyRoutingResponse(Json answer, QString airportId,
                                                          std::optional<KeptRules> former);
    Task<RoutingRulesRefreshOutcome> follow(Manifest manifest, QString airportId,
                                            std::optional<KeptRules> former);
    Task<RuleBlobBody> download(Manifest manifest, QString airportId, std::optional<QString> etag);
    Task<bool> hasDigest(Manifest manifest, RuleBlobBody body);
    void rememberFailure(const Manifest& manifest);
    void log(const QString& line) const { m_services.log(QStringLiteral("[RoutingRules] ") + line); }

    const Services m_services;
    std::optional<Failure> m_failure;
};

} // namespace vossik

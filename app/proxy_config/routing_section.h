// Which traffic goes through the proxy, goes direct or is blocked.
#pragma once

#include "base/error.h"
#include "base/json.h"
#include "base/log_line.h"
#include "foundation/enumerations.h"
#include "routing_rules/routing_rules_pack.h"

namespace vossik {

// The compiled rules of one rule subscription of the user.
struct UserRuleGroup {
    QString subscriptionId;
    RoutingRulesPack pack;
};

struct RoutingSettings {
    RouteMode routeMode = RouteMode::rule;
    // What the loaded core can do.
    bool ipIfNonMatchSupported = false;
    bool regexSupported = false;
    std::optional<RoutingRulesPack> rulesPack;
    QList<UserRuleGroup> userRuleGroups;
};

// Rules with regular expressions for a core that takes none.
class RoutingRegexUnsupported : public Error {
public:
    explicit RoutingRegexUnsupported(qsizetype ruleCount);
    QString typeName() const override { return QStringLiteral("RoutingRegexUnsupported"); }
    static QString code() { return QStringLiteral("routing_regex_unsupported"); }
    qsizetype ruleCount() const { return m_ruleCount; }

private:
    qsizetype m_ruleCount;
};

// `chainActive`: traffic leaves through a chain, which carries TCP alone.
Json buildRouting(const RoutingSettings& settings, bool chainActive, const LogLine& log);
qsizetype countRegexpRules(const Json& ruleList);

} // namespace vossik

// What the routing section of the core's configuration needs while it lays out rules in tiers, of which
// the first match wins: reports of rules that an earlier tier shadows, and the domain rules of user
// subscriptions under a shared budget.
#pragma once

#include "base/json.h"
#include "routing_rules/rule_text.h"

namespace vossik {

// The built-in geo sets that always go direct in rule mode.
const ParsedRuleSet& cnDirectRules();

struct TierWinners {
    QString blockAgainstDirect = QStringLiteral("block");
    QString blockAgainstProxy = QStringLiteral("block");
};

// Logs which rules stand in several of the three sets, and which tier wins them.
void reportTierOverlaps(const ParsedRuleSet& block, const ParsedRuleSet& direct, const ParsedRuleSet& proxy,
                        const LogLine& log, const TierWinners& winners = {});

// Logs which of the airport's rules the built-in direct tier shadows.
void reportCnDirectShadowing(const ParsedRuleSet& airportBlock, const ParsedRuleSet& airportProxy,
                             const LogLine& log);

// The outbound that leads past the tunnel.
inline constexpr char directTag[] = "d0";

// Appends the domain rules of user subscriptions to a routing rule list. The core takes only so many
// regular expressions: those beyond the budget are dropped and counted, unless a plain rule does as well.
class UserDomainRules {
public:
    UserDomainRules(Json& ruleList, int regexpBudget)
        : m_ruleList(ruleList)
        , m_regexpBudget(regexpBudget) {}

    void append(const QString& outboundTag, const ParsedRuleSet& rules);
    int droppedCount() const { return m_droppedCount; }

private:
    Json& m_ruleList;
    int m_regexpBudget;
    int m_droppedCount = 0;
};

} // namespace vossik

#include "routing_rules/rule_tiers.h"

#include <QSet>
#include <QStringBuilder>
#include <algorithm>

namespace vossik {

namespace {

QSet<QString> textsOf(const ParsedRuleSet& rules) {
    QSet<QString> texts(rules.domains.begin(), rules.domains.end());
    texts.unite(QSet<QString>(rules.ips.begin(), rules.ips.end()));
    return texts;
}

QStringList sharedTexts(const ParsedRuleSet& rules, const QSet<QString>& others) {
    QStringList shared;
    for (const QStringList& list : {rules.domains, rules.ips}) {
        std::copy_if(list.begin(), list.end(), std::back_inserter(shared),
                     [&others](const QString& rule) { return others.contains(rule); });
    }
    return shared;
}

QString quotedList(const QStringList& texts) {
    return u'"' % texts.join(QStringLiteral("\", \"")) % u'"';
}

} // namespace

const ParsedRuleSet& cnDirectRules() {
    static const ParsedRuleSet rules{{QStringLiteral("geosite:cn"), QStringLiteral("geosite:apple-cn"),
                                      QStringLiteral("geosite:google-cn"), QStringLiteral("geosite:tld-cn"),
                                      QStringLiteral("geosite:category-games@cn")},
                                     {QStringLiteral("geoip:cn")}};
    return rules;
}

void reportTierOverlaps(const ParsedRuleSet& block, const ParsedRuleSet& direct, const ParsedRuleSet& proxy,
                        const LogLine& log, const TierWinners& winners) {
    const auto report = [&log](QStringView tiers, const QStringList& shared, const QString& winner) {
        if (shared.isEmpty())
            return;
        log(u"[RoutingRulesParse] " % tiers % u" = " % QString::number(shared.size()) % u" entries (" %
            winner % u"). Samples: " % quotedList(shared.first(std::min<qsizetype>(shared.size(), 3))));
    };
    const QSet<QString> directTexts = textsOf(direct);
    const QSet<QString> proxyTexts = textsOf(proxy);
    report(u"block ∩ direct", sharedTexts(block, directTexts),
           winners.blockAgainstDirect % u" wins by tier order");
    report(u"block ∩ proxy", sharedTexts(block, proxyTexts), winners.blockAgainstProxy % u" wins");
    report(u"direct ∩ proxy", sharedTexts(direct, proxyTexts), QStringLiteral("direct wins by tier order"));
}

void reportCnDirectShadowing(const ParsedRuleSet& airportBlock, const ParsedRuleSet& airportProxy,
                             const LogLine& log) {
    const QSet<QString> cnDirect = textsOf(cnDirectRules());
    const auto report = [&log, &cnDirect](QStringView tier, const ParsedRuleSet& rules) {
        const QStringList shadowed = sharedTexts(rules, cnDirect);
        if (shadowed.isEmpty())
            return;
        log(u"[RoutingRulesParse] Tier 2B (Local CN-direct) shadows " % QString::number(shadowed.size()) %
            u" airport " % tier % u" entries — these will always go direct, never " % tier % u": " %
            quotedList(shadowed));
    };
    report(u"proxy", airportProxy);
    report(u"block", airportBlock);
}

void UserDomainRules::append(const QString& outboundTag, const ParsedRuleSet& rules) {
    Json domains = Json::array();
    for (const QString& rule : rules.domains) {
        if (RoutingRulesParse::isRegexp(rule)) {
            if (m_regexpBudget < 1) {
                ++m_droppedCount;
                continue;
            }
            --m_regexpBudget;
        }
        domains.push_back(rule);
    }
    if (!domains.empty())
        m_ruleList.push_back({{"tp", "f"}, {"do", std::move(domains)}, {"ot", outboundTag}});
}

} // namespace vossik

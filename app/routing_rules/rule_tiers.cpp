/*
 * Logs where the rule sets of different tiers hold the same text, and builds the routing rules for
 * the user's domains. The reports change no set, and they compare whole texts, so
 * "full:example.com" and "domain:example.com" do not count as shared. The calls of append draw on
 * one budget of expressions and add to one list and one count of dropped rules, so an earlier call
 * has the first claim on the budget.
 */
#include "routing_rules/rule_tiers.h"

#include <QSet>
#include <QStringBuilder>
#include <algorithm>

namespace vossik {

namespace {

// Refers to the texts of the rules.
using TextSet = QSet<QByteArrayView>;

// The set holds views into the blocks of `rules`, which must therefore outlive it and stay
// unchanged.
TextSet textsOf(const ParsedRuleSet& rules) {
    TextSet texts(rules.domains.begin(), rules.domains.end());
    texts.unite(TextSet(rules.ips.begin(), rules.ips.end()));
    return texts;
}

QStringList sharedTexts(const ParsedRuleSet& rules, const TextSet& others) {
    QStringList shared;
    for (const RuleTextList& list : {rules.domains, rules.ips}) {
        for (const std::string_view rule : list) {
            if (others.contains(rule))
                shared += QString::fromUtf8(rule);
        }
    }
    return shared;
}

// Of a rule such as "*.example.com", which the core gets as an expression. To the service it means the whole
// domain.
std::optional<std::string> domainOfWildcard(std::string_view rule) {
    // This is the beginning that nameForCore writes for "domain:*.". The rest, "example\.com",
    // loses its backslash and becomes "domain:example.com".
    constexpr std::string_view start = R"(regexp:^(?:[^.]+\.)*[^.]+\.)", end = "$";
    if (!rule.starts_with(start) || !rule.ends_with(end))
        return std::nullopt;
    // The length cannot fall below zero: `start` does not end in "$", so a rule that passed both
    // tests is at least as long as the two together.
    std::string domain(rule.substr(start.size(), rule.size() - start.size() - end.size()));
    std::erase(domain, '\\');
    // "*.a.*.com" leaves the brackets of its second wildcard here, and no plain domain can stand
    // for it.
    if (domain.find_first_of("^$|?*+()[]{}") != std::string::npos)
        return std::nullopt;
    return "domain:" + domain;
}

QString quotedList(const QStringList& texts) {
    return u'"' % texts.join(QStringLiteral("\", \"")) % u'"';
}

} // namespace

const ParsedRuleSet& cnDirectRules() {
    // Built at the first call and kept until the program ends, so views into it stay valid.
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
        // The number is that of all shared texts, though at most three are shown.
        log(u"[RoutingRulesParse] " % tiers % u" = " % QString::number(shared.size()) % u" entries (" %
            winner % u"). Samples: " % quotedList(shared.first(std::min<qsizetype>(shared.size(), 3))));
    };
    // The block rules need no set, since they are only walked through. The proxy set serves two
    // comparisons.
    const TextSet directTexts = textsOf(direct);
    const TextSet proxyTexts = textsOf(proxy);
    report(u"block ∩ direct", sharedTexts(block, directTexts),
           winners.blockAgainstDirect % u" wins by tier order");
    report(u"block ∩ proxy", sharedTexts(block, proxyTexts), winners.blockAgainstProxy % u" wins");
    report(u"direct ∩ proxy", sharedTexts(direct, proxyTexts), QStringLiteral("direct wins by tier order"));
}

void reportCnDirectShadowing(const ParsedRuleSet& airportBlock, const ParsedRuleSet& airportProxy,
                             const LogLine& log) {
    const TextSet cnDirect = textsOf(cnDirectRules());
    const auto report = [&log, &cnDirect](QStringView tier, const ParsedRuleSet& rules) {
        const QStringList shadowed = sharedTexts(rules, cnDirect);
        if (shadowed.isEmpty())
            return;
        // All texts are listed without a cut, as the built-in set has just six that could be
        // shared.
        log(u"[RoutingRulesParse] Tier 2B (Local CN-direct) shadows " % QString::number(shadowed.size()) %
            u" airport " % tier % u" entries — these will always go direct, never " % tier % u": " %
            quotedList(shadowed));
    };
    report(u"proxy", airportProxy);
    report(u"block", airportBlock);
}

// Takes the domains only and leaves rules.ips unread.
void UserDomainRules::append(const QString& outboundTag, const ParsedRuleSet& rules) {
    const bool isDirect = outboundTag == QLatin1StringView(directTag);
    Json routingRule{{"tp", "f"}, {"do", Json::array()}, {"ot", outboundTag}};
    Json& domains = routingRule["do"]; // filled in its place, since an object that grows copies its members
    for (const std::string_view rule : rules.domains) {
        if (RoutingRulesParse::isRegexp(rule)) {
            // With the budget spent, an expression is replaced by its domain, which costs none, or
            // else dropped and counted. For direct rules the replacement is ruled out.
            if (m_regexpBudget < 1) {
                // It also means the domain itself, which must not go past the tunnel for that.
                const auto domain = isDirect ? std::nullopt : domainOfWildcard(rule);
                if (domain)
                    domains.push_back(*domain);
                else
                    ++m_droppedCount;
                continue;
            }
            --m_regexpBudget;
        }
        domains.push_back(rule);
    }
    // A set without domains, or one whose rules were all dropped, adds no routing rule. `domains`
    // refers into the moved object and must not be used after this.
    if (!domains.empty())
        m_ruleList.push_back(std::move(routingRule));
}

} // namespace vossik

#include "proxy_config/routing_section.h"

#include "base/error.h"
#include "proxy_config/domestic_domains.h"
#include "routing_rules/rule_text.h"
#include "routing_rules/rule_tiers.h"

namespace vossik {

namespace {

constexpr int regexpBudget = 128;

const char* const proxyTag = "p0";
const char* const blockTag = "x0";

void append(Json& rules, const char* matcher, Json value, const char* tag) {
    Json rule{{"tp", "f"}, {matcher, nullptr}, {"ot", tag}};
    rule[matcher] = std::move(value); // last, since an object that grows copies its members
    rules.push_back(std::move(rule));
}

void appendFilled(Json& rules, const char* matcher, const RuleTextList& values, const char* tag) {
    if (!values.isEmpty())
        append(rules, matcher, values, tag);
}

struct ParsedPack {
    ParsedRuleSet block;
    ParsedRuleSet direct;
    ParsedRuleSet proxy;
};

// Each list is logged under its name between `before` and `after`.
ParsedPack parsePack(const RoutingRulesPack& pack, const QString& before, const QString& after,
                     const LogLine& log) {
    const auto parse = [&](const RuleTextList& domains, const RuleTextList& ips, const QString& list) {
        return RoutingRulesParse::parseRules(domains + ips, before + list + after, log);
    };
    ParsedPack parsed;
    parsed.block = parse(pack.blockDomains, pack.blockIps, QStringLiteral("block"));
    parsed.direct = parse(pack.directDomains, pack.directIps, QStringLiteral("direct"));
    parsed.proxy = parse(pack.proxyDomains, pack.proxyIps, QStringLiteral("proxy"));
    return parsed;
}

bool isEmpty(const ParsedRuleSet& rules) {
    return rules.domains.isEmpty() && rules.ips.isEmpty();
}

void appendUserRules(Json& rules, const RoutingSettings& settings, const LogLine& log) {
    UserDomainRules domainRules(rules, regexpBudget);
    for (const UserRuleGroup& group : settings.userRuleGroups) {
        const QString& id = group.subscriptionId;
        const ParsedPack parsed =
            parsePack(group.pack, QStringLiteral("user_sub(") + id + QStringLiteral(")."), {}, log);
        reportTierOverlaps(parsed.block, parsed.direct, parsed.proxy, log,
                           {QStringLiteral("direct"), QStringLiteral("proxy")});
        if (settings.routeMode == RouteMode::rule) {
            domainRules.append(QString::fromLatin1(directTag), parsed.direct);
            domainRules.append(QString::fromLatin1(proxyTag), parsed.proxy);
            domainRules.append(QString::fromLatin1(blockTag), parsed.block);
            appendFilled(rules, "ip", parsed.direct.ips, directTag);
            appendFilled(rules, "ip", parsed.proxy.ips, proxyTag);
        } else {
            if (!isEmpty(parsed.direct) || !isEmpty(parsed.proxy))
                log(QStringLiteral(
                        "[ProxyConfig] Global mode suppresses user routing overrides for subscription ") +
                    id + QStringLiteral(" (direct/proxy rules ignored; block kept)"));
            domainRules.append(QString::fromLatin1(blockTag), parsed.block);
        }
        appendFilled(rules, "ip", parsed.block.ips, blockTag);
    }
    if (domainRules.droppedCount() > 0)
        log(QStringLiteral(
                "[ProxyConfig] Dropped %1 user-subscription regexp rule(s) over the kernel budget of %2; "
                "the remaining rules still apply. Emitting them would have made vlk_begin fail outright, "
                "i.e. no connection at all.")
                .arg(domainRules.droppedCount())
                .arg(regexpBudget));
}

} // namespace

RoutingRegexUnsupported::RoutingRegexUnsupported(qsizetype ruleCount)
    : Error(code() +
            QStringLiteral(": the active kernel did not advertise regular-expression routing support for "
                           "%1 rule(s). Update the app runtime or remove regexp:, DOMAIN-REGEX, and "
                           "wildcard domain rules.")
                .arg(ruleCount))
    , m_ruleCount(ruleCount) {}

Json buildRouting(const RoutingSettings& settings, bool chainActive, const LogLine& log) {
    const bool isRuleMode = settings.routeMode == RouteMode::rule;
    Json rules = Json::array();
    if (chainActive)
        append(rules, "network", "udp", blockTag);

    ParsedPack airport;
    if (settings.rulesPack && settings.rulesPack->hasAnyEntries()) {
        airport = parsePack(*settings.rulesPack, {}, QStringLiteral("(combined)"), log);
        reportTierOverlaps(airport.block, airport.direct, airport.proxy, log);
        if (isRuleMode)
            reportCnDirectShadowing(airport.block, airport.proxy, log);
    }
    appendUserRules(rules, settings, log);

    appendFilled(rules, "do", airport.block.domains, blockTag);
    appendFilled(rules, "ip", airport.block.ips, blockTag);
    append(rules, "ip",
           Json::array({"10.0.0.0/8", "172.16.0.0/12", "192.168.0.0/16", "127.0.0.0/8", "169.254.0.0/16",
                        "100.64.0.0/10", "::1/128", "fc00::/7", "fe80::/10"}),
           directTag);
    if (isRuleMode) {
        append(rules, "ip", cnDirectRules().ips, directTag);
        append(rules, "do", cnDirectRules().domains + builtinDomesticDomains(), directTag);
        appendFilled(rules, "do", airport.direct.domains, directTag);
        appendFilled(rules, "ip", airport.direct.ips, directTag);
        appendFilled(rules, "do", airport.proxy.domains, proxyTag);
        appendFilled(rules, "ip", airport.proxy.ips, proxyTag);
        append(rules, "do", Json::array({"geosite:category-ads-all"}), blockTag);
    }
    if (!isRuleMode || !settings.ipIfNonMatchSupported)
        append(rules, "network", chainActive ? "tcp" : "tcp,udp", proxyTag);

    const qsizetype regexpRules = countRegexpRules(rules);
    if (regexpRules > 0 && !settings.regexSupported)
        throw RoutingRegexUnsupported(regexpRules);
    Json section;
    section["ds"] = isRuleMode || isEmpty(airport.block) ? "in" : "as";
    section["rl"] = std::move(rules);
    return section;
}

qsizetype countRegexpRules(const Json& ruleList) {
    qsizetype count = 0;
    for (const Json& rule : ruleList) {
        const Json* domains = member(rule, "do");
        if (!domains)
            continue;
        count += std::count_if(domains->begin(), domains->end(), [](const Json& domain) {
            return domain.is_string() && RoutingRulesParse::isRegexp(domain.get_ref<const std::string&>());
        });
    }
    return count;
}

} // namespace vossik

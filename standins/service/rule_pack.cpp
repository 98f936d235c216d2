// Here alone the service uses the client's own code: a pack has one writer.
#include "rule_pack.h"
#include "routing_rules/routing_rules_pack.h"

namespace standin {

std::string encodeRulePack(const std::string& json, const std::string& airport) {
    return vossik::RoutingRulesPack::fromInlineJson(
               vossik::Json::parse(json), QString::fromStdString(airport), std::chrono::system_clock::now())
        .encodeBinary()
        .toStdString();
}

} // namespace standin

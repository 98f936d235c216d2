/*
 * Converts an entry to and from JSON: a missing host becomes empty and a missing `deliverable`
 * true, but a missing action throws.
 */
#include "routing_rules/rule_entry.h"

#include "base/text.h"

namespace vossik {

Json RuleEntry::toJson() const {
    return {{"host", host}, {"action", wireText(action)}};
}

RuleEntry RuleEntry::fromJson(const Json& map) {
    return {.host = trimmed(asText(member(map, "host")).value_or(QString())),
            .action = parseRuleAction(member(map, "action")),
            .deliverable = boolOf(member(map, "deliverable")).value_or(true)};
}

} // namespace vossik

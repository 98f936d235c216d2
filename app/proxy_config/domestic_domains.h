// The domains that the client itself knows to be domestic.
#pragma once

#include "routing_rules/rule_text_list.h"

namespace vossik {

// Domains that always go direct in rule mode and are resolved by domestic name servers.
const RuleTextList& builtinDomesticDomains();

} // namespace vossik

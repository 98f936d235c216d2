// Any bytes either are refused as a pack, or give one that survives being written and read again.
#include "routing_rules/routing_rules_pack.h"

using namespace vossik;

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
    std::optional<RoutingRulesPack> pack;
    try {
        pack = RoutingRulesPack::decodeBinary({data, qsizetype(size)});
    } catch (const Error&) {
        return 0;
    }
    if (RoutingRulesPack::decodeBinary(pack->encodeBinary()) != *pack)
        std::abort();
    return 0;
}

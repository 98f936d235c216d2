// Whatever a rule file holds, each of its entries is in match form: reading it again changes nothing.
#include "routing_rules/local_rule_changes.h"
#include "routing_rules/rule_file_parse.h"

using namespace vossik;

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
    const QString content = QString::fromUtf8(data, qsizetype(size));
    const RuleFileParseResult file = parseRuleFileText(content, RuleAction::direct);
    for (const RuleEntry& entry : file.entries) {
        ParseStats stats;
        const auto rule = RoutingRulesParse::parseLine(entry.host, stats);
        if (!rule || rule->text != entry.host)
            std::abort();
    }
    const auto changed = applyLocalChanges({}, {.add = file.entries}, {});
    if (changed.report.survivingEntries(file.entries) != file.entries)
        std::abort();
    return 0;
}

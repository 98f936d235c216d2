// Turns rule texts of three dialects into the match forms that the core's routing understands:
// "domain:", "full:", "keyword:", "regexp:", "geosite:" and "geoip:" with their value, or a bare IP
// address or CIDR block.
#pragma once

#include "base/log_line.h"
#include "routing_rules/rule_text_list.h"

#include <optional>

namespace vossik {

// Which of the core's lists a rule belongs to.
enum class RuleKind { domain, ip };

struct ParsedRule {
    RuleKind kind;
    QString text;
};

// Rules without repetitions, in order of first appearance.
struct ParsedRuleSet {
    RuleTextList domains;
    RuleTextList ips;
};

// What became of the lines of one list.
struct ParseStats {
    QString label;
    qsizetype accepted = 0;
    qsizetype converted = 0;
    qsizetype comments = 0;
    qsizetype directives = 0;
    qsizetype rejected = 0;
    qsizetype unfit = 0; // accepted, but left out because the core would refuse all rules for it
    QStringList samples; // of the rejected lines
};

struct RoutingRulesParse {
    // Reads one rule a line, for the core, and logs what was skipped or converted, if anything was.
    static ParsedRuleSet parseRules(const RuleTextList& lines, const QString& label, const LogLine& log);

    static std::optional<ParsedRule> parseLine(QStringView line, ParseStats& stats);

    // The identity of a rule text: equal for all ways to write the same rule.
    static QString entryKey(QStringView text);
    // The same for a text that already is in match form.
    static QString matchFormKey(const QString& rule);

    // The core refuses its whole configuration for one rule that it cannot read, such as "1.2.3.4:443" or
    // "010.0.0.1". Others could never match, such as "||ads.example^" of an ad blocker.
    static bool isFitForCore(const ParsedRule& rule);
    static bool isRegexp(std::string_view rule);
    static bool isEmptyOrComment(QStringView trimmedLine);
};

// A text of more than `limit` characters cut to that length, its last three being "...".
QString clipped(QStringView text, qsizetype limit);

} // namespace vossik

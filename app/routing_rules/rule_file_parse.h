// Reads a rule file that the user imports and sorts its lines: what becomes an entry, what the service can
// keep as well, and what was skipped or refused, with samples to show.
#pragma once

#include "routing_rules/rule_entry.h"
#include "routing_rules/rule_entry_validator.h"

namespace vossik {

// A line that the service takes for the same rule as an earlier one, whose action then counts.
struct FoldedRule {
    QString line;
    RuleEntry earlier;

    bool operator==(const FoldedRule&) const = default;
};

struct RuleFileParseResult {
    QList<RuleEntry> entries;
    QList<RuleEntry> uploadableEntries;
    QStringList rejectedLines;
    QList<LocalOnlyRule> serverRejectedLines;
    qsizetype skippedLines = 0;
    QStringList skippedDirectiveSamples;
    qsizetype duplicateLines = 0;
    QStringList conflictingLines; // repeat an earlier entry with another action
    qsizetype serverFoldedCount = 0;
    QList<FoldedRule> serverFoldedConflicts; // samples with another action

    bool operator==(const RuleFileParseResult&) const = default;

    qsizetype localOnlyCount() const { return serverRejectedLines.size(); }
    QList<LocalOnlyRule> localOnlySamples() const { return serverRejectedLines.mid(0, 5); }
};

constexpr qsizetype maximumRuleFileSize = 5'242'880;

// Lines without an action of their own get the default one. Fails with a RuleRefusal when the file or the
// number of its entries is too large, or when bytes are no text in UTF-8, or in UTF-16 with its mark.
RuleFileParseResult parseRuleFileText(QStringView content, RuleAction defaultAction);
RuleFileParseResult parseRuleFileBytes(QByteArrayView bytes, RuleAction defaultAction);

} // namespace vossik

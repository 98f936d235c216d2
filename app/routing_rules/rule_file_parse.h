// Reads a rule file that the user imports and sorts its lines: what becomes an entry, what the service can
// keep as well, and what was skipped or refused, with samples to show.
#pragma once

#include "routing_rules/rule_entry.h"

namespace vossik {

struct RuleFileParseResult {
    QList<RuleEntry> entries;
    QList<RuleEntry> uploadableEntries;
    QStringList rejectedLines;
    QStringList serverRejectedLines; // each with the reason why it stays on this device
    qsizetype skippedLines = 0;
    QStringList skippedDirectiveSamples;
    qsizetype duplicateLines = 0;
    QStringList conflictingLines; // repeat an earlier entry with another action
    qsizetype serverFoldedCount = 0;
    QStringList serverFoldedConflicts;

    bool operator==(const RuleFileParseResult&) const = default;

    qsizetype localOnlyCount() const { return serverRejectedLines.size(); }
    QStringList localOnlySamples() const { return serverRejectedLines.mid(0, 5); }
};

constexpr qsizetype maximumRuleFileSize = 5'242'880;

// Lines without an action of their own get the default one. Fails with a FormatError when the file or the
// number of its entries is too large, or when bytes are no UTF-8.
RuleFileParseResult parseRuleFileText(QStringView content, RuleAction defaultAction);
RuleFileParseResult parseRuleFileBytes(QByteArrayView bytes, RuleAction defaultAction);

} // namespace vossik

// Reads a rule file that the user imports and sorts its lines: what becomes an entry, what the service can
// keep as well, and what was skipped or refused, with samples to show.
#pragma once

#include "routing_rules/rule_entry.h"

#include <QHash>

namespace vossik {

struct RuleFileParseResult {
    QList<RuleEntry> entries;
    QList<RuleEntry> uploadableEntries;
    QStringList rejectedLines;
    QStringList serverRejectedLines; // each with the reason why it stays on this device
    qsizetype localOnlyCount = 0;
    QStringList localOnlySamples;
    qsizetype skippedLines = 0;
    QStringList skippedDirectiveSamples;
    qsizetype duplicateLines = 0;
    QStringList conflictingLines; // repeat an earlier entry with another action
    qsizetype serverFoldedCount = 0;
    QStringList serverFoldedConflicts;

    bool operator==(const RuleFileParseResult&) const = default;

    Json toMap() const;
    static RuleFileParseResult fromMap(const Json& map);
};

class RuleFileParse {
public:
    static constexpr qsizetype maximumSize = 5'242'880;
    static constexpr qsizetype maximumEntries = 200'000;

    // Fails with a FormatError when the text or the number of its entries is too large. Lines without an
    // action of their own get the default one.
    static RuleFileParseResult run(QStringView content, RuleAction defaultAction);

private:
    explicit RuleFileParse(RuleAction defaultAction)
        : m_defaultAction(defaultAction) {}

    void addLine(QStringView rawLine);
    void addToService(const RuleEntry& entry, const QString& line);

    RuleAction m_defaultAction;
    RuleFileParseResult m_result;
    QHash<QString, qsizetype> m_entryByKey;
    QHash<QString, qsizetype> m_uploadableByServiceForm;
};

// Entry points for background workers: {"default_action": index, "content": text} or
// {"bytes": bytes, "default_action": index}, answered with the map of RuleFileParseResult.
Json parseRuleFileText(const Json& payload);
Json parseRuleFileBytes(const Json& payload);

} // namespace vossik

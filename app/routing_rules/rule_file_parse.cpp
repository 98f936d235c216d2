#include "routing_rules/rule_file_parse.h"

#include "base/error.h"
#include "base/text.h"
#include "routing_rules/rule_entry_validator.h"
#include "routing_rules/rule_text.h"
#include "routing_rules/worker_values.h"

#include <QStringBuilder>

namespace vossik {

namespace {

constexpr qsizetype sampleCount = 5;

void addSample(QStringList& samples, const QString& text) {
    if (samples.size() < sampleCount)
        samples += text;
}

QString clippedLine(QStringView line) {
    return clipped(line, 160);
}

// The rule of a line such as "  - 'DOMAIN,example.test'".
QString unwrapYamlItem(QStringView line) {
    QStringView text = trimmedView(line);
    if (text == u"payload:" || text == u"rules:")
        return {};
    if (text.startsWith(u'-'))
        text = trimmedView(text.mid(1));
    const auto isWrappedIn = [text](QChar quote) {
        return text.size() >= 2 && text.startsWith(quote) && text.endsWith(quote);
    };
    const bool isSingleQuoted = isWrappedIn(u'\'');
    if (!isSingleQuoted && !isWrappedIn(u'"'))
        return text.toString();
    QString inner = trimmed(text.sliced(1, text.size() - 2));
    return isSingleQuoted ? inner.replace(QStringLiteral("''"), QStringLiteral("'")) : inner;
}

std::optional<RuleAction> lineAction(QStringView line) {
    for (qsizetype comma = line.lastIndexOf(u','); comma >= 0; comma = line.lastIndexOf(u',')) {
        const QStringView part = trimmedView(line.mid(comma + 1));
        if (part.compare(u"no-resolve", Qt::CaseInsensitive) != 0)
            return ruleActionOf(part);
        line = line.first(comma);
    }
    return std::nullopt;
}

Json entryMaps(const QList<RuleEntry>& entries) {
    Json maps = Json::array();
    for (const RuleEntry& entry : entries)
        maps.push_back(entry.toJson());
    return maps;
}

QList<RuleEntry> readEntries(const Json* value) {
    if (!value || !value->is_array())
        throw FormatError(QStringLiteral("Invalid rule file worker entries"));
    QList<RuleEntry> entries;
    entries.reserve(qsizetype(value->size()));
    for (const Json& map : *value)
        entries += RuleEntry::fromJson(readWorkerMap(&map));
    return entries;
}

qsizetype readCount(const Json* value) {
    const auto count = intOf(value);
    if (!count)
        throw FormatError(QStringLiteral("Invalid rule file worker counter"));
    return *count;
}

RuleAction readDefaultAction(const Json& payload) {
    const auto index = intOf(member(payload, "default_action"));
    if (!index)
        throw FormatError(QStringLiteral("Invalid rule file worker payload"));
    return ruleActionAt(*index);
}

} // namespace

RuleFileParseResult RuleFileParse::run(QStringView content, RuleAction defaultAction) {
    if (content.size() > maximumSize)
        throw FormatError(QStringLiteral("Rule file exceeds the 5 MiB local limit"));
    RuleFileParse parse(defaultAction);
    for (const QStringView line : content.tokenize(u'\n'))
        parse.addLine(line);
    return std::move(parse.m_result);
}

void RuleFileParse::addLine(QStringView rawLine) {
    const QString line = unwrapYamlItem(rawLine);
    if (RoutingRulesParse::isEmptyOrComment(line)) {
        ++m_result.skippedLines;
        return;
    }
    ParseStats stats;
    const auto rule = RoutingRulesParse::parseLine(line, stats);
    if (!rule && stats.directives == 0) {
        m_result.rejectedLines += clippedLine(line);
        return;
    }
    if (!rule) {
        ++m_result.skippedLines;
        addSample(m_result.skippedDirectiveSamples, clippedLine(line));
        return;
    }

    const RuleEntry entry{rule->text, lineAction(line).value_or(m_defaultAction)};
    const QString key = RoutingRulesParse::matchFormKey(entry.host);
    if (const auto known = m_entryByKey.constFind(key); known != m_entryByKey.cend()) {
        if (m_result.entries[*known].action == entry.action)
            ++m_result.duplicateLines;
        else
            m_result.conflictingLines += clippedLine(line);
        return;
    }
    if (m_result.entries.size() == maximumEntries)
        throw FormatError(QStringLiteral("Rule file exceeds the 200,000 entry limit"));
    m_entryByKey.insert(key, m_result.entries.size());
    m_result.entries += entry;
    addToService(entry, line);
}

void RuleFileParse::addToService(const RuleEntry& entry, const QString& line) {
    const UploadCheck check = RuleEntryValidator::checkUploadable(entry.host, entry.host);
    if (!check.isUploadable()) {
        const QString refused = clippedLine(line) % u"（" % check.reason % u"）";
        ++m_result.localOnlyCount;
        m_result.serverRejectedLines += refused;
        addSample(m_result.localOnlySamples, refused);
        return;
    }
    const auto known = m_uploadableByServiceForm.constFind(check.serviceForm);
    if (known == m_uploadableByServiceForm.cend()) {
        m_uploadableByServiceForm.insert(check.serviceForm, m_result.uploadableEntries.size());
        m_result.uploadableEntries += entry;
        return;
    }
    ++m_result.serverFoldedCount;
    const RuleEntry& earlier = m_result.uploadableEntries[*known];
    if (earlier.action != entry.action) {
        addSample(m_result.serverFoldedConflicts, clippedLine(line) % u"（云端会与 \"" % earlier.host %
                                                      u"\" 合并为同一条，动作以先出现的 " %
                                                      wireText(earlier.action).toUpper() % u" 为准）");
    }
}

Json RuleFileParseResult::toMap() const {
    return {{"entries", entryMaps(entries)},
            {"uploadable_entries", entryMaps(uploadableEntries)},
            {"rejected_lines", rejectedLines},
            {"server_rejected_lines", serverRejectedLines},
            {"local_only_count", localOnlyCount},
            {"local_only_samples", localOnlySamples},
            {"skipped_lines", skippedLines},
            {"skipped_directive_samples", skippedDirectiveSamples},
            {"duplicate_lines", duplicateLines},
            {"conflicting_lines", conflictingLines},
            {"server_folded_count", serverFoldedCount},
            {"server_folded_conflicts", serverFoldedConflicts}};
}

RuleFileParseResult RuleFileParseResult::fromMap(const Json& map) {
    readWorkerMap(&map);
    const auto texts = [&map](std::string_view name) { return readWorkerStringList(member(map, name)); };
    const auto count = [&map](std::string_view name) { return readCount(member(map, name)); };
    return {.entries = readEntries(member(map, "entries")),
            .uploadableEntries = readEntries(member(map, "uploadable_entries")),
            .rejectedLines = texts("rejected_lines"),
            .serverRejectedLines = texts("server_rejected_lines"),
            .localOnlyCount = count("local_only_count"),
            .localOnlySamples = texts("local_only_samples"),
            .skippedLines = count("skipped_lines"),
            .skippedDirectiveSamples = texts("skipped_directive_samples"),
            .duplicateLines = count("duplicate_lines"),
            .conflictingLines = texts("conflicting_lines"),
            .serverFoldedCount = count("server_folded_count"),
            .serverFoldedConflicts = texts("server_folded_conflicts")};
}

Json parseRuleFileText(const Json& payload) {
    const RuleAction defaultAction = readDefaultAction(payload);
    const auto content = textOf(member(payload, "content"));
    if (!content)
        throw FormatError(QStringLiteral("Invalid rule file worker payload"));
    return RuleFileParse::run(*content, defaultAction).toMap();
}

Json parseRuleFileBytes(const Json& payload) {
    const RuleAction defaultAction = readDefaultAction(payload);
    const Json* bytes = member(payload, "bytes");
    if (!bytes || !bytes->is_binary())
        throw FormatError(QStringLiteral("Invalid rule file worker payload"));
    const auto content = decodeUtf8(QByteArrayView(bytes->get_binary()));
    if (!content)
        throw FormatError(QStringLiteral("Rule file is not valid UTF-8"));
    return RuleFileParse::run(*content, defaultAction).toMap();
}

} // namespace vossik

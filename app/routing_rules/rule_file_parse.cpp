/*
 * Reads a rule file into entries and accounts for the lines that did not become one. Bytes are
 * decoded and split into lines; addLine unwraps each line, parses it and sorts it into entries,
 * skipped or rejected. addEntry then drops repeats by match key, and addUploadable finds those
 * that only the service would merge. Both keep a hash beside their list, which must grow together
 * with it. finish() moves the result out, so it has to be the last call.
 */
#include "routing_rules/rule_file_parse.h"

#include "base/error.h"
#include "base/text.h"
#include "routing_rules/rule_refusal.h"
#include "routing_rules/rule_text.h"

#include <QHash>
#include <QStringDecoder>

namespace vossik {

namespace {

constexpr qsizetype maximumEntries = 200'000;

// Keeps the first five and silently drops the rest.
template <class Sample>
void addSample(QList<Sample>& samples, const Sample& sample) {
    if (samples.size() < 5)
        samples += sample;
}

QString clippedLine(QStringView line) {
    return clipped(line, 160);
}

// A comment may follow a rule after a blank, which no domain or address holds.
QStringView withoutComment(QStringView line) {
    // Starts at 1 because a mark needs a blank before it; one in the middle of a word stays part
    // of the rule.
    for (qsizetype i = 1; i < line.size(); ++i) {
        if (line[i - 1].isSpace() && RoutingRulesParse::isEmptyOrComment(line.mid(i)))
            return line.first(i - 1);
    }
    return line;
}

// The rule of a line such as "  - 'DOMAIN,example.test'"; `unescaped` holds it when it is not in the line.
QStringView unwrapYamlItem(QStringView line, QString& unescaped) {
    QStringView text = trimmedView(line);
    // The heading of a list holds no rule; the empty view makes addLine skip it.
    if (text == u"payload:" || text == u"rules:")
        return {};
    if (text.startsWith(u'-'))
        text = trimmedView(text.mid(1));
    // A comment behind the closing quote has to go first, or the text would not end with its
    // quote. Without quotes it stays, and addLine removes it later.
    if (text.startsWith(u'\'') || text.startsWith(u'"'))
        text = trimmedView(withoutComment(text));
    const auto isWrappedIn = [text](QChar quote) {
        // The size matters for a lone quote, which both starts and ends with itself.
        return text.size() >= 2 && text.startsWith(quote) && text.endsWith(quote);
    };
    const bool isSingleQuoted = isWrappedIn(u'\'');
    if (!isSingleQuoted && !isWrappedIn(u'"'))
        return text;
    const QStringView inner = trimmedView(text.sliced(1, text.size() - 2));
    if (!isSingleQuoted || !inner.contains(u"''"))
        return inner;
    // In single quotes YAML doubles a quote to mean one. The returned view then points into the
    // caller's `unescaped`, which has to live as long as the view.
    unescaped = inner.toString().replace(QStringLiteral("''"), QStringLiteral("'"));
    return unescaped;
}

// The action that the line itself names, behind its type and its value.
std::optional<RuleAction> lineAction(QStringView line) {
    const qsizetype value = line.indexOf(u',');
    for (qsizetype comma = line.lastIndexOf(u','); comma > value; comma = line.lastIndexOf(u',')) {
        const QStringView part = trimmedView(line.mid(comma + 1));
        if (part.compare(u"no-resolve", Qt::CaseInsensitive) != 0)
            return ruleActionOf(part);
        line = line.first(comma);
    }
    return std::nullopt;
}

std::optional<QString> decodeFile(QByteArrayView bytes) {
    if (!bytes.startsWith(QByteArrayView("\xFF\xFE")) && !bytes.startsWith(QByteArrayView("\xFE\xFF")))
        return decodeUtf8(bytes);
    // As some editors on Windows save it, with a mark at its beginning.
    QStringDecoder decoder(QStringDecoder::Utf16, QStringDecoder::Flag::Stateless);
    // decode() does its work only when turned into a QString, so hasError() must be asked after
    // this line. The size test below refuses an odd last byte.
    const QString text = decoder.decode(bytes);
    return decoder.hasError() || bytes.size() % 2 != 0 ? std::nullopt : std::optional(text);
}

class RuleFileParse {
public:
    RuleFileParse(RuleAction defaultAction, qsizetype expectedEntries)
        : m_defaultAction(defaultAction) {
        m_result.entries.reserve(expectedEntries);
        m_result.uploadableEntries.reserve(expectedEntries);
        m_actionByKey.reserve(expectedEntries);
        m_uploadableByServiceForm.reserve(expectedEntries);
    }

    void addLine(QStringView rawLine) {
        QString unescaped;
        const QStringView line = unwrapYamlItem(rawLine, unescaped);
        if (RoutingRulesParse::isEmptyOrComment(line)) {
            ++m_result.skippedLines;
            return;
        }
        const QStringView ruleText = withoutComment(line);
        ParseStats stats;
        const auto rule = RoutingRulesParse::parseLine(ruleText, stats);
        if (rule && RoutingRulesParse::isFitForCore(*rule)) {
            // The line's own action wins over the default. Reports get `line`, with its comment,
            // while parsing uses the text without it.
            addEntry({rule->text, lineAction(ruleText).value_or(m_defaultAction)}, line);
        } else if (stats.directives > 0) {
            ++m_result.skippedLines;
            addSample(m_result.skippedDirectiveSamples, clippedLine(line));
        } else {
            m_result.rejectedLines += clippedLine(line);
        }
    }

    RuleFileParseResult finish() { return std::move(m_result); }

private:
    void addEntry(const RuleEntry& entry, QStringView line) {
        const QString key = RoutingRulesParse::matchFormKey(entry.host);
        // The first entry for a key stays. A repeat with the same action is only counted; one with
        // another action is reported and changes nothing.
        if (const auto known = m_actionByKey.constFind(key); known != m_actionByKey.cend()) {
            if (*known == entry.action)
                ++m_result.duplicateLines;
            else
                m_result.conflictingLines += clippedLine(line);
            return;
        }
        // Checked after the repeats are gone, so a longer file passes as long as its distinct
        // rules stay within the limit.
        if (m_result.entries.size() == maximumEntries)
            throw RuleRefusal(u"规则文件超过 200,000 条规则", u"Rule file exceeds the 200,000 entry limit");
        m_actionByKey.insert(key, entry.action);
        m_result.entries += entry;

        // The match form serves as the raw text too, so quotes and comments of the line do not
        // count against the entry.
        const UploadCheck check = RuleEntryValidator::checkUploadable(entry.host, entry.host);
        if (check.isUploadable())
            addUploadable(entry, check.serviceForm, line);
        else
            m_result.serverRejectedLines += {clippedLine(line), check.reason};
    }

    void addUploadable(const RuleEntry& entry, const QString& serviceForm, QStringView line) {
        const auto known = m_uploadableByServiceForm.constFind(serviceForm);
        if (known == m_uploadableByServiceForm.cend()) {
            // The size before the append is the index that the entry is about to get. Indexes stay
            // right because the list only grows at its end.
            m_uploadableByServiceForm.insert(serviceForm, m_result.uploadableEntries.size());
            m_result.uploadableEntries += entry;
            return;
        }
        // The entry remains in `entries` and is missing only from the uploadable ones. Different
        // match forms can meet here, since the service form is a separate normalisation.
        ++m_result.serverFoldedCount;
        const RuleEntry& earlier = m_result.uploadableEntries[*known];
        if (earlier.action != entry.action)
            addSample(m_result.serverFoldedConflicts, {clippedLine(line), earlier});
    }

    RuleAction m_defaultAction;
    RuleFileParseResult m_result;
    QHash<QString, RuleAction> m_actionByKey;
    QHash<QString, qsizetype> m_uploadableByServiceForm;
};

} // namespace

RuleFileParseResult parseRuleFileText(QStringView content, RuleAction defaultAction) {
    if (content.size() > maximumRuleFileSize)
        throw RuleRefusal(u"文件超过 5 MiB", u"Rule file exceeds the 5 MiB local limit");
    // With "\r\n" the lines are split at "\n", and the "\r" left at the end goes when
    // unwrapYamlItem trims.
    const QChar lineEnd = content.contains(u'\n') ? u'\n' : u'\r';
    // Three line ends make four lines, the most entries that could come of them. The cap keeps a
    // file of countless blank lines from reserving more than the entry limit.
    RuleFileParse parser(defaultAction, std::min(content.count(lineEnd) + 1, maximumEntries));
    for (const QStringView line : content.tokenize(lineEnd))
        parser.addLine(line);
    return parser.finish();
}

RuleFileParseResult parseRuleFileBytes(QByteArrayView bytes, RuleAction defaultAction) {
    const auto content = decodeFile(bytes);
    if (!content)
        throw RuleRefusal(u"规则文件不是 UTF-8 编码，请另存为 UTF-8 后重试",
                          u"Rule file is not valid UTF-8. Save it as UTF-8, then try again.");
    return parseRuleFileText(*content, defaultAction);
}

} // namespace vossik

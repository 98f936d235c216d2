/*
 * Decides in two stages whether an entry can be uploaded. checkRawEntry looks at the text as
 * written, and only if it finds nothing does serviceForm pick a function by the prefix of the
 * value. That function cleans the value and returns either the normalised text, by which callers
 * can find entries that the service would merge, or the cause that keeps the entry local.
 * checkHost puts the line parser in front, for texts that are not yet in match form.
 */
#include "routing_rules/rule_entry_validator.h"

#include "base/text.h"
#include "routing_rules/rule_text.h"

#include <QStringBuilder>
#include <algorithm>

namespace vossik {

namespace {

// Leaves serviceForm empty, so isUploadable() has to be asked before the text is used.
UploadCheck localOnly(LocalOnlyCause cause, const QString& blamed = {}) {
    return {.reason = {cause, blamed}};
}

// `part` must not be empty, as every text starts with an empty one and the loop would not end.
void stripLeading(QStringView& text, QStringView part) {
    while (text.startsWith(part))
        text = text.mid(part.size());
}

void stripTrailing(QStringView& text, QChar c) {
    while (text.endsWith(c))
        text.chop(1);
}

// Takes off any number of quotes at either end, paired or not, double ones before single ones.
QStringView withoutQuotes(QStringView text) {
    text = trimmedView(text);
    for (const QStringView quote : {u"\"", u"'"}) {
        stripLeading(text, quote);
        stripTrailing(text, quote.front());
    }
    return trimmedView(text);
}

bool isLongerThan(QStringView text, qsizetype utf8Bytes) {
    // A UTF-16 unit needs at most three UTF-8 bytes, so the first test settles short texts without
    // a conversion: for a limit of 253, anything up to 84 units.
    return text.size() * 3 > utf8Bytes && text.toUtf8().size() > utf8Bytes;
}

bool hasControlCharacter(QStringView text) {
    return std::any_of(text.begin(), text.end(),
                       [](QChar c) { return c.category() == QChar::Other_Control; });
}

// The first of `forbidden`, in its order, that the text holds.
std::optional<QChar> firstContained(QStringView forbidden, QStringView text) {
    const auto found =
        std::find_if(forbidden.begin(), forbidden.end(), [text](QChar c) { return text.contains(c); });
    return found == forbidden.end() ? std::nullopt : std::optional(*found);
}

// Capital letters fail, so callers lower the text first. An empty text fails as well.
bool isLowerName(QStringView text, QStringView moreCharacters) {
    return !text.isEmpty() && std::all_of(text.begin(), text.end(), [moreCharacters](QChar c) {
        return (c >= u'a' && c <= u'z') || (c >= u'0' && c <= u'9') || moreCharacters.contains(c);
    });
}

// Wildcard starts and outer dots are dropped, whatever the prefix: "*.Example.com." after
// "domain:" becomes "domain:example.com".
UploadCheck domainForm(QStringView prefix, QStringView value) {
    QStringView name = withoutQuotes(value);
    for (const QStringView start : {u"+.", u"*.", u"."})
        stripLeading(name, start);
    stripTrailing(name, u'.');
    if (name.isEmpty())
        return localOnly(LocalOnlyCause::emptyDomain);
    if (isLongerThan(name, 253))
        return localOnly(LocalOnlyCause::longDomain);
    // The order of the forbidden characters decides which one is blamed: for "a b/c" it is the
    // slash, though the blank comes first.
    if (const auto c = firstContained(u"/\\:* ", name))
        return localOnly(LocalOnlyCause::characterInDomain, *c);
    for (const QStringView label : name.tokenize(u'.')) {
        // The outer dots are gone by now, so this means two dots in a row, as in "a..b".
        if (label.isEmpty())
            return localOnly(LocalOnlyCause::emptyLabel);
        if (isLongerThan(label, 63))
            return localOnly(LocalOnlyCause::longLabel, asciiLower(label));
    }
    return {prefix % asciiLower(name)};
}

UploadCheck keywordForm(QStringView prefix, QStringView value) {
    const QStringView word = withoutQuotes(value);
    if (word.isEmpty())
        return localOnly(LocalOnlyCause::emptyKeyword);
    if (isLongerThan(word, 128))
        return localOnly(LocalOnlyCause::longKeyword);
    if (const auto c = firstContained(u"/\\, ", word))
        return *c == u' ' ? localOnly(LocalOnlyCause::spaceInKeyword)
                          : localOnly(LocalOnlyCause::characterInKeyword, *c);
    return {prefix % asciiLower(word)};
}

// Letter case and quotes stay, as both can carry meaning in an expression. The length is counted
// in code points here, not in bytes.
UploadCheck regexpForm(QStringView prefix, QStringView value) {
    const QStringView expression = trimmedView(value);
    if (expression.isEmpty())
        return localOnly(LocalOnlyCause::emptyExpression);
    if (codePointCount(expression) > 480)
        return localOnly(LocalOnlyCause::longExpression);
    if (hasControlCharacter(expression))
        return localOnly(LocalOnlyCause::controlInExpression);
    return {prefix % expression};
}

// The result goes under "ip:", unlike the prefix that was read: "geoip:CN" becomes "ip:geoip:cn".
UploadCheck geoipForm(QStringView value) {
    QStringView tag = trimmedView(value);
    stripLeading(tag, u":");
    if (tag.isEmpty())
        return localOnly(LocalOnlyCause::emptyGeoip);
    if (isLongerThan(tag, 64))
        return localOnly(LocalOnlyCause::longGeoip);
    const QString lower = asciiLower(tag);
    if (!isLowerName(lower, u"_-"))
        return localOnly(LocalOnlyCause::invalidGeoip);
    return {u"ip:geoip:" % lower};
}

UploadCheck geositeForm(QStringView prefix, QStringView value) {
    const QString tag = asciiLower(trimmedView(value));
    const qsizetype at = tag.indexOf(u'@');
    // One "@" may split the tag, as in "news@cn", and neither side may be empty. A second "@"
    // fails, because it is not among the characters allowed after the first.
    const bool isTag = isLowerName(QStringView(tag).first(at < 0 ? tag.size() : at), u"_-!") &&
                       (at < 0 || isLowerName(QStringView(tag).mid(at + 1), u"_-!"));
    if (tag.size() > 480 || !isTag)
        return localOnly(LocalOnlyCause::invalidGeosite);
    return {prefix % tag};
}

QString ipForm(QStringView value) {
    const QString address = asciiLower(withoutQuotes(value));
    const qsizetype slash = address.indexOf(u'/');
    if (slash < 0)
        return u"ip:" % address % (address.contains(u':') ? u"/128" : u"/32");
    const auto prefixLength = parseInteger(QStringView(address).mid(slash + 1));
    if (!prefixLength)
        return u"ip:" % address;
    return u"ip:" % QStringView(address).first(slash + 1) % QString::number(*prefixLength);
}

} // namespace

UploadCheck RuleEntryValidator::checkUploadable(QStringView value, QStringView raw) {
    // The raw text goes first, since quotes, comment signs and control characters may no longer
    // show in the match form.
    if (const LocalOnlyReason reason = checkRawEntry(raw); reason != LocalOnlyReason())
        return {.reason = reason};
    return serviceForm(trimmedView(value));
}

UploadCheck RuleEntryValidator::checkHost(const QString& host) {
    ParseStats unused;
    const auto rule = RoutingRulesParse::parseLine(host, unused);
    // A text that the parser does not take as a rule is judged as it stands.
    return checkUploadable(rule ? rule->text : host, host);
}

LocalOnlyReason RuleEntryValidator::checkRawEntry(QStringView raw) {
    // Counts anywhere in the entry, even inside an expression.
    if (raw.contains(u'#'))
        return {LocalOnlyCause::commentSign, {}};
    const QStringView line = trimmedView(raw);
    // Has to come before line.front(), which needs at least one character.
    if (line.isEmpty())
        return {LocalOnlyCause::emptyEntry, {}};
    if (QStringView(u";![").contains(line.front()))
        return {LocalOnlyCause::firstCharacter, line.front()};
    const QStringView text = withoutQuotes(line);
    // Catches a line of nothing but quotes, which was not empty above.
    if (text.isEmpty())
        return {LocalOnlyCause::emptyEntry, {}};
    if (hasControlCharacter(text))
        return {LocalOnlyCause::controlCharacter, {}};
    if (isLongerThan(text, 512))
        return {LocalOnlyCause::longEntry, {}};
    return {};
}

// Prefixes are compared with their letter case, so the value should be in match form. Whatever has
// no known prefix is treated as an address.
UploadCheck RuleEntryValidator::serviceForm(QStringView value) {
    const auto valueAfter = [value](QStringView prefix) { return value.mid(prefix.size()); };
    if (value.startsWith(u"geosite:"))
        return geositeForm(u"geosite:", valueAfter(u"geosite:"));
    if (value.startsWith(u"geoip:"))
        return geoipForm(valueAfter(u"geoip:"));
    for (const QStringView prefix : {u"domain:", u"full:"}) {
        if (value.startsWith(prefix))
            return domainForm(prefix, valueAfter(prefix));
    }
    if (value.startsWith(u"keyword:"))
        return keywordForm(u"keyword:", valueAfter(u"keyword:"));
    if (value.startsWith(u"regexp:"))
        return regexpForm(u"regexp:", valueAfter(u"regexp:"));
    return {ipForm(value)};
}

} // namespace vossik

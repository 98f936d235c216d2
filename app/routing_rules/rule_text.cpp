/*
 * Reads rule lines in several notations and writes them as match forms for the core. parseLine
 * tries a comment, a "type:" form, a "TYPE," form, an address and a plain domain in that order,
 * and counts the outcome in the caller's ParseStats. parseRules then rewrites names with
 * nameForCore, leaves out what isFitForCore refuses, and drops repetitions, in that order.
 * entryKey shares parseLine but not those later steps; matchFormKey evens out its result.
 */
#include "routing_rules/rule_text.h"

#include "base/text.h"
#include "routing_rules/rule_action.h"

#include <QHostAddress>
#include <QRegularExpression>
#include <QSet>
#include <QStringBuilder>
#include <QUrl>
#include <algorithm>

namespace vossik {

namespace {

// Selects the test that fits() runs on a value. With "unused", a type is known but has no
// counterpart here, so parseLine counts its lines as directives and not as rejected.
enum class ValueForm { text, name, geoTag, address, unused };

// `name` is what a line is recognized by, `prefix` what is written before the value in the result.
struct RuleForm {
    QStringView name;
    QStringView prefix;
    RuleKind kind;
    ValueForm value;
};

// Each prefix is its name with a colon. parseLine cuts the value off by the length of the prefix,
// so the two must stay in step.
constexpr RuleForm matchForms[] = {
    {u"domain", u"domain:", RuleKind::domain, ValueForm::name},
    {u"full", u"full:", RuleKind::domain, ValueForm::name},
    {u"keyword", u"keyword:", RuleKind::domain, ValueForm::name},
    {u"regexp", u"regexp:", RuleKind::domain, ValueForm::text},
    {u"geosite", u"geosite:", RuleKind::domain, ValueForm::geoTag},
    {u"geoip", u"geoip:", RuleKind::ip, ValueForm::geoTag},
};

// Has a name of its own because clashValue treats this type differently.
constexpr QStringView domainRegex = u"DOMAIN-REGEX";

// The empty prefix of the two address types leaves a bare address or block. Names need no test for
// commas here, since clashValue has already cut them at the first one.
constexpr RuleForm clashForms[] = {
    {u"DOMAIN", u"full:", RuleKind::domain, ValueForm::text},
    {u"DOMAIN-SUFFIX", u"domain:", RuleKind::domain, ValueForm::text},
    {u"DOMAIN-KEYWORD", u"keyword:", RuleKind::domain, ValueForm::text},
    {domainRegex, u"regexp:", RuleKind::domain, ValueForm::text},
    {u"IP-CIDR", u"", RuleKind::ip, ValueForm::address},
    {u"IP-CIDR6", u"", RuleKind::ip, ValueForm::address},
    {u"GEOIP", u"geoip:", RuleKind::ip, ValueForm::geoTag},
    {u"GEOSITE", u"geosite:", RuleKind::domain, ValueForm::geoTag},
    {u"MATCH", u"", RuleKind::domain, ValueForm::unused},
    {u"RULE-SET", u"", RuleKind::domain, ValueForm::unused},
    {u"SRC-IP-CIDR", u"", RuleKind::domain, ValueForm::unused},
    {u"DST-PORT", u"", RuleKind::domain, ValueForm::unused},
    {u"SRC-PORT", u"", RuleKind::domain, ValueForm::unused},
    {u"PROCESS-NAME", u"", RuleKind::domain, ValueForm::unused},
    {u"PROCESS-PATH", u"", RuleKind::domain, ValueForm::unused},
};

// The form whose name stands before the first `separator`, in any letter case.
template <std::size_t count>
const RuleForm* formBefore(QChar separator, QStringView text, const RuleForm (&forms)[count]) {
    // The longest name, "DOMAIN-KEYWORD", has 14 characters, so its separator is still found among
    // the first 16. A longer name in a table could need more. The minimum is there because first()
    // must not go past the end of a short text.
    const qsizetype end = text.first(std::min<qsizetype>(text.size(), 16)).indexOf(separator);
    if (end < 1)
        return nullptr;
    const QStringView name = text.first(end);
    const auto* form = std::find_if(std::begin(forms), std::end(forms), [name](const RuleForm& candidate) {
        return name.compare(candidate.name, Qt::CaseInsensitive) == 0;
    });
    return form == std::end(forms) ? nullptr : form;
}

// ASCII digits only, while QChar::isDigit would also take those of other scripts.
bool isDigit(QChar c) {
    return c >= u'0' && c <= u'9';
}

bool isAsciiLetterOrDigit(QChar c) {
    return isDigit(c) || (c >= u'a' && c <= u'z') || (c >= u'A' && c <= u'Z');
}

bool isIpv4(QStringView text) {
    int parts = 1;
    int digits = 0;
    int value = 0;
    for (const QChar c : text) {
        // A dot needs a digit before it, so "1..2.3" ends in the last branch and fails.
        if (c == u'.' && digits > 0) {
            ++parts;
            digits = value = 0;
        } else if (isDigit(c) && digits < 3) {
            ++digits;
            value = value * 10 + (c.unicode() - u'0');
            if (value > 255)
                return false;
        } else {
            return false;
        }
    }
    return parts == 4 && digits > 0;
}

// Deliberately loose: the core has the last word on what an IPv6 address is.
bool isIpv6(QStringView text) {
    return text.contains(u':') && std::all_of(text.begin(), text.end(), [](QChar c) {
               return isDigit(c) || (c >= u'a' && c <= u'f') || (c >= u'A' && c <= u'F') || c == u':' ||
                      c == u'.';
           });
}

bool isAddressOrBlock(QStringView text) {
    const qsizetype slash = text.indexOf(u'/');
    const QStringView address = slash < 0 ? text : text.first(slash);
    const bool isFour = isIpv4(address);
    if (!isFour && !isIpv6(address))
        return false;
    if (slash < 0)
        return true;
    // The core gets the text as it is, and refuses all rules for one blank.
    const QStringView digits = text.mid(slash + 1);
    const auto prefixLength = parseInteger(digits);
    return prefixLength && std::all_of(digits.begin(), digits.end(), isDigit) &&
           *prefixLength <= (isFour ? 32 : 128);
}

bool looksLikeDomain(QStringView text) {
    if (text.size() < 3 || text.size() > 253 || text.startsWith(u'.') || text.endsWith(u'.'))
        return false;
    bool hasDot = false;
    bool isNumeric = true;
    for (const QChar c : text) {
        // The comma keeps out lines "TYPE,value" of a type that clashForms lacks. Signs such as
        // "*" and "+" pass, since nameForCore can deal with "*.example.com" and "+.example.com".
        if (QStringView(u" \t/\\?#,:").contains(c))
            return false;
        hasDot |= c == u'.';
        isNumeric &= c == u'.' || isDigit(c);
    }
    return hasDot && !isNumeric;
}

bool isGeoName(QStringView text) {
    return !text.isEmpty() && std::all_of(text.begin(), text.end(), [](QChar c) {
        return isAsciiLetterOrDigit(c) || c == u'_' || c == u'-' || c == u'!';
    });
}

// Takes "cn" and "category-games@cn". Both sides of the "@" must have text, and a second "@" fails
// since isGeoName does not know it.
bool isGeoTag(QStringView text) {
    const qsizetype at = text.indexOf(u'@');
    return at < 0 ? isGeoName(text) : isGeoName(text.first(at)) && isGeoName(text.mid(at + 1));
}

bool fits(ValueForm form, QStringView value) {
    switch (form) {
    case ValueForm::text:
        return !value.isEmpty();
    case ValueForm::name: // an action behind a comma would become part of it
        return !value.isEmpty() && !value.contains(u',');
    case ValueForm::geoTag:
        return isGeoTag(value);
    case ValueForm::address:
        return isAddressOrBlock(value);
    case ValueForm::unused:
        break;
    }
    return false;
}

// The value of a line "TYPE,value,action,no-resolve"; an expression may hold commas of its own.
QStringView clashValue(const RuleForm& type, QStringView line) {
    // The 1 is for the comma. The name in the line may differ in letter case but has the same
    // length.
    QStringView value = trimmedView(line.mid(type.name.size() + 1));
    if (type.name != domainRegex) {
        const qsizetype comma = value.indexOf(u',');
        return trimmedView(comma < 0 ? value : value.first(comma));
    }
    // Commas are taken from the end here, and only if a known option follows, so "a{1,3}b" stays
    // whole.
    const auto cutLastPart = [&value](auto isOption) {
        const qsizetype comma = value.lastIndexOf(u',');
        if (comma >= 0 && isOption(trimmedView(value.mid(comma + 1))))
            value = value.first(comma);
    };
    // This goes first because the option stands behind the action, which becomes the last part
    // only when the option is gone.
    cutLastPart([](QStringView part) { return part.compare(u"no-resolve", Qt::CaseInsensitive) == 0; });
    cutLastPart([](QStringView part) { return ruleActionOf(part).has_value(); });
    return trimmedView(value);
}

// Gives none in every case, so that parseLine can count a line and leave in one statement. Only
// the first five lines are kept as samples, to bound the log.
std::nullopt_t reject(QStringView line, ParseStats& stats) {
    ++stats.rejected;
    if (stats.samples.size() < 5)
        stats.samples += clipped(line, 120);
    return std::nullopt;
}

QString escapedForRegexp(QStringView text) {
    QString escaped;
    for (const QChar c : text) {
        if (QStringView(u"\\^$.|?*+()[]{}").contains(c))
            escaped += u'\\';
        escaped += c;
    }
    return escaped;
}

// As connections have it: a name in other letters than Latin ones goes over the wire as "xn--…".
QString wireForm(QStringView name) {
    // A name in ASCII passes with its letter case unchanged.
    if (std::ranges::all_of(name, [](QChar c) { return c.unicode() < 0x80; }))
        return name.toString();
    const QByteArray ascii = QUrl::toAce(name.toString());
    // toAce gives nothing for a name that it cannot convert; the name then stays as it was
    // written.
    return ascii.isEmpty() ? name.toString() : QString::fromLatin1(ascii);
}

// The core compares names as they are, and knows no "*" in them: a label "*" becomes an expression for
// exactly one label. "+." or "." before a name means the name and all below it, which is what "domain:" does.
QString nameForCore(const QString& rule) {
    const bool isDomain = rule.startsWith(u"domain:");
    if (!isDomain && !rule.startsWith(u"full:"))
        return rule;
    const QStringView prefix = QStringView(rule).first(rule.indexOf(u':') + 1);
    QStringView name = QStringView(rule).sliced(prefix.size());
    for (const QStringView start : {u"+.", u"."})
        if (isDomain && name.startsWith(start))
            name = name.sliced(start.size());
    // The dot of a fully written name goes, so "example.com." and "example.com" become the same
    // rule.
    if (name.endsWith(u'.'))
        name.chop(1);
    // "domain:." has nothing left by now, and a prefix alone would be a rule without a name.
    if (name.isEmpty())
        return rule;
    if (!name.contains(u'*'))
        return prefix % wireForm(name);
    QStringList labels;
    // Small letters are needed because the expression has no flag to ignore case.
    for (const QStringView label : name.split(u'.'))
        labels += label == u"*" ? QStringLiteral("[^.]+") : escapedForRegexp(wireForm(label).toLower());
    // "domain:*.example.com" becomes "regexp:^(?:[^.]+\.)*[^.]+\.example\.com$", which also
    // matches a.b.example.com; with "full:" just one label may stand before example.com.
    // domainOfWildcard in rule_tiers.cpp looks for this exact beginning and end, so both must
    // change together.
    const QStringView start = isDomain ? u"regexp:^(?:[^.]+\\.)*" : u"regexp:^";
    return start % labels.join(QStringLiteral("\\.")) % u'$';
}

void logStats(const ParseStats& stats, const LogLine& log) {
    // A list of which every line was taken as it stood leaves no log line.
    if (stats.rejected + stats.comments + stats.directives + stats.converted + stats.unfit == 0)
        return;
    QString line = u"[RoutingRulesParse] " % stats.label % u": accepted=" % QString::number(stats.accepted);
    const auto add = [&line](QStringView name, qsizetype count) {
        if (count > 0)
            line += u' ' % name % u'=' % QString::number(count);
    };
    add(u"clash→v2ray", stats.converted);
    add(u"skip(comment)", stats.comments);
    add(u"skip(directive)", stats.directives);
    add(u"rejected", stats.rejected);
    add(u"unreadable for the core", stats.unfit);
    if (stats.rejected > 0)
        line += u"; samples=\"" % stats.samples.join(QStringLiteral("\", \"")) % u'"';
    log(line);
}

} // namespace

QString clipped(QStringView text, qsizetype limit) {
    if (text.size() <= limit)
        return text.toString();
    // A limit of 120 leaves 117 for the text. The limit must be at least 3, or the length would be
    // negative.
    return cutUnits(text, limit - 3) % u"...";
}

bool RoutingRulesParse::isRegexp(std::string_view rule) {
    return rule.starts_with("regexp:");
}

bool RoutingRulesParse::isEmptyOrComment(QStringView trimmedLine) {
    return trimmedLine.isEmpty() || trimmedLine.startsWith(u'#') || trimmedLine.startsWith(u';') ||
           trimmedLine.startsWith(u"//");
}

bool RoutingRulesParse::isFitForCore(const ParsedRule& rule) {
    // 7 is the length of "regexp:". Expressions that nameForCore made pass through here as well.
    if (rule.text.startsWith(u"regexp:"))
        return QRegularExpression(rule.text.mid(7)).isValid();
    if (rule.kind == RuleKind::domain)
        return !rule.text.contains(u'|') && !rule.text.contains(u'^');
    if (rule.text.startsWith(u"geoip:"))
        return true;
    const QString address = rule.text.section(u'/', 0, 0);
    // QHostAddress does the strict reading that isIpv6 leaves out.
    if (address.contains(u':'))
        return QHostAddress(address).protocol() == QAbstractSocket::IPv6Protocol;
    const QList<QStringView> parts = QStringView(address).split(u'.');
    // A part "0" is fine, while "00" or "010" is not.
    return std::ranges::none_of(parts,
                                [](QStringView part) { return part.size() > 1 && part.startsWith(u'0'); });
}

std::optional<ParsedRule> RoutingRulesParse::parseLine(QStringView line, ParseStats& stats) {
    const QStringView text = trimmedView(line);
    if (isEmptyOrComment(text)) {
        ++stats.comments;
        return std::nullopt;
    }
    // Once the type is known, the line is taken or rejected by it and no other reading is tried.
    // "IP-CIDR6,2001:db8::/32" gets past this step, as the text before its colon is no name in the
    // table.
    if (const RuleForm* form = formBefore(u':', text, matchForms)) {
        const QStringView value = trimmedView(text.mid(form->prefix.size()));
        if (!fits(form->value, value))
            return reject(text, stats);
        ++stats.accepted;
        return ParsedRule{form->kind, form->prefix % value};
    }
    if (const RuleForm* form = formBefore(u',', text, clashForms)) {
        if (form->value == ValueForm::unused) {
            ++stats.directives;
            return std::nullopt;
        }
        const QStringView value = clashValue(*form, text);
        if (!fits(form->value, value))
            return reject(text, stats);
        ++stats.accepted;
        ++stats.converted;
        return ParsedRule{form->kind, form->prefix % value};
    }
    if (isAddressOrBlock(text)) {
        ++stats.accepted;
        return ParsedRule{RuleKind::ip, text.toString()};
    }
    if (looksLikeDomain(text)) {
        ++stats.accepted;
        // A bare name thus stands for itself and all names below it.
        return ParsedRule{RuleKind::domain, u"domain:" % text};
    }
    return reject(text, stats);
}

ParsedRuleSet RoutingRulesParse::parseRules(const RuleTextList& lines, const QString& label,
                                            const LogLine& log) {
    ParseStats stats{.label = label};
    ParsedRuleSet rules;
    QSet<QString> seen;
    seen.reserve(lines.size());
    for (const std::string_view line : lines) {
        std::optional<ParsedRule> rule = parseLine(QString::fromUtf8(line), stats);
        if (!rule)
            continue;
        // Must come before the test and the set: "+.example.com" and "example.com" both become
        // "domain:example.com", and only then is the second seen as a repetition.
        if (rule->kind == RuleKind::domain)
            rule->text = nameForCore(rule->text);
        if (!isFitForCore(*rule)) {
            // The line was already counted as accepted, so this number is a part of that one.
            ++stats.unfit;
            continue;
        }
        const qsizetype known = seen.size();
        seen.insert(rule->text);
        if (seen.size() > known)
            (rule->kind == RuleKind::domain ? rules.domains : rules.ips).push_back(rule->text.toUtf8());
    }
    logStats(stats, log);
    return rules;
}

// The counts are thrown away. A text that parseLine cannot read is its own key, trimmed, so it
// still equals its own repetition.
QString RoutingRulesParse::entryKey(QStringView text) {
    ParseStats unused;
    const auto rule = parseLine(text, unused);
    return matchFormKey(rule ? rule->text : trimmed(text));
}

QString RoutingRulesParse::matchFormKey(const QString& rule) {
    // Letter case carries meaning in an expression: "\d" and "\D" are opposites. parseLine writes
    // the prefix in small letters, so "REGEXP:" is recognized too.
    if (rule.startsWith(u"regexp:"))
        return rule;
    QString key = rule.toLower();
    const QStringView single = key.contains(u':') ? u"/128" : u"/32"; // so the service writes one address
    if (key.endsWith(single) && isAddressOrBlock(key))
        key.chop(single.size());
    return key;
}

} // namespace vossik

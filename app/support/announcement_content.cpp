/*
 * Turns a text from the service into something a view can show: it strips or rewrites active
 * mark-up, links and pictures, judges whether the rest is HTML, Markdown or plain text, and writes
 * HTML anew from a short list of elements. The cleaning steps run over the whole text in rounds
 * until one changes nothing. When an expression gives up, an exception ends the work and the
 * public readers return the uncleaned text instead. The checks of links and picture hosts also
 * serve callers that already hold a parsed URL.
 */
#include "support/announcement_content.h"

#include "base/regex.h"
#include "base/text.h"
#include "foundation/product_settings.h"

#include <algorithm>
#include <array>
#include <optional>

namespace vossik {

namespace {

// The last round must change nothing, so at most 49 rounds may still alter the text before clean()
// gives up.
constexpr int mostRounds = 50;
constexpr qsizetype mostMarks = 4000; // the time for a paragraph grows with their square
constexpr auto anyCase = QRegularExpression::CaseInsensitiveOption;

// An expression gave up on the text, so nobody knows what stands in it.
struct TooHard {};

// Tells "no match" from "gave up": the latter makes the match invalid and must not pass for a text
// without findings. The check for well-formed UTF-16 is skipped here for speed, so callers have to
// pass text that went through wellFormed().
QRegularExpressionMatch find(const QRegularExpression& expression, const QString& text, qsizetype from = 0) {
    const QRegularExpressionMatch match = expression.match(
        text, from, QRegularExpression::NormalMatch, QRegularExpression::DontCheckSubjectStringMatchOption);
    if (!match.isValid())
        throw TooHard();
    return match;
}

// Searches the old text throughout and builds the new one beside it, so a replacement is not
// searched again in the same call. The expression must take at least one character per match, or
// the loop would stand still.
template <class Replacement>
void replaceAll(QString& text, const QRegularExpression& expression, Replacement replacement) {
    QString result;
    qsizetype end = 0;
    for (auto match = find(expression, text); match.hasMatch(); match = find(expression, text, end)) {
        result += QStringView(text).sliced(end, match.capturedStart() - end);
        result += replacement(match);
        end = match.capturedEnd();
    }
    result += QStringView(text).sliced(end);
    text = std::move(result);
}

void removeAll(QString& text, const QRegularExpression& expression) {
    replaceAll(text, expression, [](const auto&) { return QString(); });
}

// None for a relative target.
std::optional<QString> schemeOf(const QString& target) {
    static const QRegularExpression control = regex(u"[\\x00-\\x1f\\x7f]");
    static const QRegularExpression scheme = regex(u"^[a-zA-Z][a-zA-Z0-9+\\-.]*$");
    // Control characters go first, so that a scheme with a line break inside is still recognised:
    // "ht\ntps:" counts as "https".
    const QString clean = trimmed(QString(target).remove(control));
    const qsizetype colon = clean.indexOf(u':');
    // A colon alone makes no scheme: in "a/b:c" the part before it holds a slash, so the target
    // counts as relative.
    if (colon <= 0 || !scheme.match(clean.first(colon)).hasMatch())
        return std::nullopt;
    return clean.first(colon).toLower();
}

bool isLinkScheme(QStringView scheme) {
    return scheme == u"http" || scheme == u"https" || scheme == u"mailto";
}

// Relative targets pass here, whereas isAnnouncementLink() refuses them because their scheme is
// empty.
bool isAllowedTarget(const QString& target) {
    const std::optional<QString> scheme = schemeOf(target);
    return !scheme || isLinkScheme(*scheme);
}

// Unlike a link, a picture needs a scheme of its own: a relative source gives none, which never
// equals "https".
bool isAllowedSource(const QString& source) {
    return schemeOf(source) == u"https" && isAnnouncementPicture(QUrl(source));
}

// Of an attribute whose value the expression captures in one of three forms.
QString valueOf(const QRegularExpression& attribute, const QString& attributes) {
    const QRegularExpressionMatch match = find(attribute, attributes);
    // The groups stand for double quotes, single quotes and no quotes. Those that took no part are
    // empty, so the first filled one is the value; a missing attribute gives an empty string.
    for (int form = 1; form <= 3; ++form)
        if (const QString value = trimmed(match.captured(form)); !value.isEmpty())
            return value;
    return {};
}

// For a value that comes from HTML and goes back into it between double quotes.
QString quoted(QString value) {
    // The ampersand stays as it is, since the value is already HTML. Escaping it would turn
    // "&quot;" into "&amp;quot;" in one round and lengthen it in the next, and clean() would never
    // settle.
    return value.replace(u'"', QLatin1StringView("&quot;"))
        .replace(u'<', QLatin1StringView("&lt;"))
        .replace(u'>', QLatin1StringView("&gt;"));
}

void removeActiveParts(QString& text) {
    // The order matters: whole script elements go first, together with their content. Were the
    // lone tags taken out before them, the script's content would stay behind as text.
    static const std::array expressions{
        regex(u"<\\s*script\\b[^>]*>[\\s\\S]*?<\\s*/\\s*script\\s*>", anyCase),
        regex(u"<\\s*script\\b[^>]*>", anyCase),
        regex(u"<\\s*/\\s*script\\s*>", anyCase),
        regex(u"<\\s*(iframe|embed|object|form|input|style|link|meta|base)\\b[^>]*"
              u"(?:/\\s*>|>[\\s\\S]*?<\\s*/\\s*\\1\\s*>|>)",
              anyCase),
        regex(u"\\s+on[a-zA-Z]+\\s*=\\s*(?:\"[^\"]*\"|'[^']*'|[^\\s>]+)", anyCase),
    };
    for (const QRegularExpression& expression : expressions)
        removeAll(text, expression);
}

// Reduces anchors and pictures to their one target. What it writes must come out the same when
// read again, or clean() would find a change in every round. For example, <A class=c
// href='/x'>y</A> becomes <a href="/x">y</a>, which then stays so.
void rebuildElements(QString& text) {
    static const QRegularExpression anchor = regex(u"<\\s*a\\b([^>]*)>([\\s\\S]*?)<\\s*/\\s*a\\s*>", anyCase);
    static const QRegularExpression href =
        regex(u"\\bhref\\s*=\\s*(?:\"([^\"]*)\"|'([^']*)'|([^\\s>]+))", anyCase);
    static const QRegularExpression image = regex(u"<\\s*img\\b([^>]*)/?\\s*>", anyCase);
    static const QRegularExpression src =
        regex(u"\\bsrc\\s*=\\s*(?:\"([^\"]*)\"|'([^']*)'|([^\\s>]+))", anyCase);
    replaceAll(text, anchor, [](const QRegularExpressionMatch& match) {
        const QString target = valueOf(href, match.captured(1));
        // A refused link loses its element but keeps its content, so the reader still sees the
        // words.
        if (target.isEmpty() || !isAllowedTarget(target))
            return match.captured(2);
        return QStringLiteral("<a href=\"%1\">").arg(quoted(target)) + match.captured(2) +
               QStringLiteral("</a>");
    });
    replaceAll(text, image, [](const QRegularExpressionMatch& match) {
        const QString source = valueOf(src, match.captured(1));
        if (source.isEmpty())
            return QString();
        return isAllowedSource(source) ? QStringLiteral("<img src=\"%1\">").arg(quoted(source))
                                       : refusedPictureText();
    });
}

void filterMarkdown(QString& text) {
    // Possessive, since a link that never ends would else be tried in all ways to part it.
    static const QString target =
        QStringLiteral("\\(((?:[^()\\s]++|\\([^()\\s]*\\))++)(?:\\s+\"[^\"]*\")?\\)");
    // The look-behind leaves pictures, which begin with "![", to the next expression. The label is
    // group 1 and the target group 2; the target may hold one level of parentheses, as in
    // [a](x_(b)).
    static const QRegularExpression link = regex(QStringLiteral("(?<!\\!)\\[([^\\]]*)\\]") + target);
    static const QRegularExpression image = regex(QStringLiteral("!\\[([^\\]]*)\\]") + target);
    replaceAll(text, link, [](const QRegularExpressionMatch& match) {
        // Group 0 keeps the link as written, group 1 only its label: [go](file:/x) becomes "go".
        return match.captured(isAllowedTarget(match.captured(2)) ? 0 : 1);
    });
    replaceAll(text, image, [](const QRegularExpressionMatch& match) {
        return isAllowedSource(match.captured(2)) ? match.captured() : refusedPictureText();
    });
}

QString clean(QString text) {
    // What one pass takes out may join two harmless halves.
    for (int round = 0; round < mostRounds; ++round) {
        const QString before = text;
        removeActiveParts(text);
        rebuildElements(text);
        filterMarkdown(text);
        // Only a round that all three steps leave untouched proves that nothing is left for them,
        // so even a harmless text takes one full round and a changed one at least two.
        if (text == before)
            return text;
    }
    throw TooHard();
}

// Expects cleaned text. HTML is tested first and wins over Markdown: "**a** <b>c</b>" is HTML.
AnnouncementContentKind kindOf(const QString& text) {
    static const std::array htmlSigns{
        regex(
            u"<(div|span|p|br|a|img|ul|ol|li|table|tr|td|th|h[1-6]|strong|em|b|i|u|s|pre|code|blockquote|hr)"
            u"[^>]*>",
            anyCase),
        regex(u"</[a-zA-Z]+>"),
    };
    constexpr auto lines = QRegularExpression::MultilineOption;
    static const std::array markdownSigns{
        regex(u"\\[([^\\]]+)\\]\\(([^)]+)\\)"),
        regex(u"\\*\\*[^*]+\\*\\*"),
        regex(u"^#{1,6}\\s+.+", lines),
        regex(u"^\\s*[-*+]\\s+", lines),
        regex(u"^\\s*\\d+\\.\\s+", lines),
        regex(u"`[^`]+`"),
        regex(u"^```", lines),
        regex(u"\\*[^*]+\\*"),
        regex(u"^>\\s+", lines),
        regex(u"!\\[([^\\]]*)\\]\\(([^)]+)\\)"),
        regex(u"__[^_]+__"),
        regex(u"_[^_]+_"),
        regex(u"^\\|.+\\|$", lines),
        regex(u"^---+$|^\\*\\*\\*+$|^___+$", lines),
    };
    const QString tested = trimmed(text);
    const auto isMark = [](QChar character) { return QStringView(u"*_`[").contains(character); };
    const auto matches = [&tested](const QRegularExpression& sign) { return find(sign, tested).hasMatch(); };
    if (std::ranges::any_of(htmlSigns, matches))
        return AnnouncementContentKind::html;
    // The marks are counted only once a sign is found. A text with more than 4000 of them is shown
    // as plain text, which spares the Markdown parser.
    const bool isMarkdown =
        std::ranges::any_of(markdownSigns, matches) && std::ranges::count_if(tested, isMark) <= mostMarks;
    return isMarkdown ? AnnouncementContentKind::markdown : AnnouncementContentKind::plainText;
}

// Writes the elements that a view shows anew, with no other attributes than the targets that
// rebuildElements() has left. Each ends where its parent ends, and none stands deeper than a view can lay
// out.
class AllowedMarkup {
public:
    explicit AllowedMarkup(const QString& html) {
        // Takes comments, declarations and tags. Quoted values are read whole, so a ">" inside
        // quotes does not end the tag. The possessive repeats keep a tag that never ends from
        // being tried in many ways.
        static const QRegularExpression tag =
            regex(u"<(?:!--[\\s\\S]*?--|![^>]*|(/?)([a-z][a-z0-9]*)((?:[^\"'>]++|\"[^\"]*\"|'[^']*')*+))>",
                  anyCase);
        qsizetype end = 0;
        for (auto match = find(tag, html); match.hasMatch(); match = find(tag, html, end)) {
            addText(QStringView(html).sliced(end, match.capturedStart() - end));
            const QString name = match.captured(2).toLower();
            // Comments and declarations leave the name empty; open() finds it in neither list and
            // writes nothing.
            match.captured(1).isEmpty() ? open(name, match.captured(3)) : close(name);
            end = match.capturedEnd();
        }
        addText(QStringView(html).sliced(end));
    }

    // Moves the result out, so it can be called only once.
    QString take() { return std::move(m_result); }

private:
    static constexpr int deepest = 16, deepestTable = 2;
    static constexpr int mostItems = 2000; // the time for a list grows with their square

    // A "<" that began no tag, as in "1 < 2", must not begin one in the result. Ampersands stay,
    // because the text may hold entities.
    void addText(QStringView text) { m_result += text.toString().replace(u'<', QLatin1StringView("&lt;")); }

    void open(const QString& name, const QString& attributes) {
        // Fits only the form that rebuildElements() writes: one space, the name, a value in double
        // quotes and nothing after it. An anchor or picture in any other form is dropped, while
        // the text around it stays.
        static const QRegularExpression target = regex(u"^ (?:href|src)=\"([^\"]*)\"$");
        QString written = name;
        if (name == u"a" || name == u"img") {
            const QRegularExpressionMatch match = find(target, attributes);
            if (!match.hasMatch())
                return;
            written += match.captured();
        }
        if (containers.contains(name)) {
            // A table lays its cells out several times, and with them the tables in them.
            if (m_open.size() == deepest || (name == u"table" && m_open.count(name) == deepestTable))
                return;
            m_open += name;
        } else if (!others.contains(name) || (name == u"li" && ++m_items > mostItems)) {
            // Unknown elements and list items after the 2000th lose their tag here, but their text
            // is still written.
            return;
        }
        m_result += u'<' + written + u'>';
    }

    // Also closes whatever was opened inside the element: for <div><b>x</div> the stack holds div
    // and b, and "</b></div>" is written. An end without a beginning is dropped, except for the
    // elements that are not kept on the stack.
    void close(const QString& name) {
        if (!m_open.contains(name)) {
            if (others.contains(name))
                m_result += QStringLiteral("</%1>").arg(name);
            return;
        }
        // Ends for certain, since the name was found on the stack above.
        for (QString last; last != name;) {
            last = m_open.takeLast();
            m_result += QStringLiteral("</%1>").arg(last);
        }
    }

    static inline const QStringList containers =
        QStringLiteral("a div span ul ol table h1 h2 h3 h4 h5 h6 strong em b i u s pre code blockquote")
            .split(u' ');
    // These have no end, or end with the next of their kind.
    static inline const QStringList others = QStringLiteral("br hr img p li tr td th").split(u' ');

    QString m_result;
    QStringList m_open;
    int m_items = 0;
};

} // namespace

AnnouncementContent readAnnouncement(const QString& text) {
    // Needed before any search, because find() does not check the text itself.
    const QString whole = wellFormed(text);
    try {
        const QString cleaned = clean(whole);
        // Judges what is left after cleaning: a text whose only mark-up was a script is not HTML
        // any more.
        const AnnouncementContentKind kind = kindOf(cleaned);
        return {kind, kind == AnnouncementContentKind::html ? AllowedMarkup(cleaned).take() : cleaned};
    } catch (const TooHard&) {
        return {AnnouncementContentKind::plainText, whole};
    }
}

// Stops after clean(), without judging the kind or writing elements anew, so a tag such as <b>
// stays in the title as characters.
QString cleanedAnnouncementTitle(const QString& text) {
    const QString whole = wellFormed(text);
    try {
        return clean(whole);
    } catch (const TooHard&) {
        return whole;
    }
}

QString refusedPictureText() {
    return QStringLiteral("[image: host-not-allowed]");
}

bool isAnnouncementLink(const QUrl& link) {
    return isLinkScheme(link.scheme().toLower());
}

bool isAnnouncementPicture(const QUrl& link) {
    const QString host = link.host().toLower();
    if (link.scheme() != u"https" || host.isEmpty())
        return false;
    // Takes a listed host or one below it. With "b.c" in the list, "a.b.c" passes and "ab.c" does
    // not, because of the added dot. Entries are compared as they stand with a lower-case host, so
    // they must be in lower case and without spaces.
    return std::ranges::any_of(
        product::announcementPictureHosts.split(u',', Qt::SkipEmptyParts),
        [&host](QStringView allowed) { return host == allowed || host.endsWith(u'.' + allowed.toString()); });
}

} // namespace vossik

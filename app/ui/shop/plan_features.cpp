/*
 * Turns the description of a plan, in whatever form it comes, into a short list of distinct lines.
 * The text is parsed as JSON if possible and walked recursively; each piece of text found is
 * stripped of markup and split. The plan's limits in days, devices and speed are added last,
 * through the same check for duplicates.
 */
#include "ui/shop/plan_features.h"

#include "base/text.h"

#include <QRegularExpression>

namespace vossik {

// A card that is longer than the window hides the other plans and their prices.
constexpr qsizetype mostLines = 30, longestText = 5'000;

// The comparison is exact, so lines that differ in case or inner spacing both stay. The order of
// first appearance is kept.
static void addOnce(QStringList& lines, const QString& line) {
    if (!line.isEmpty() && !lines.contains(line))
        lines += line;
}

static void addText(QStringList& lines, const QString& whole) {
    static const QRegularExpression lineBreak(QStringLiteral("<br\\s*/?>"),
                                              QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression tag(QStringLiteral("<[^>]+>"));
    static const QRegularExpression ends(QStringLiteral("[\\r\\n;]+"));
    static const QRegularExpression bullet(QStringLiteral("^\\s*(?:check-|[•·✓✔-])\\s*"));
    // Cut before the patterns run, which bounds their work too. Line breaks are replaced before
    // the other tags, which would otherwise swallow them as spaces. "check-Fast<br>• 3
    // devices;check-Fast" gives "Fast" and "3 devices".
    QString text = cutUnits(whole, longestText);
    text.replace(lineBreak, QStringLiteral("\n")).replace(tag, QStringLiteral(" "));
    for (QString& line : text.split(ends))
        if (lines.size() < mostLines)
            addOnce(lines, trimmed(line.remove(bullet)));
}

static void visit(QStringList& lines, const Json& value) {
    if (value.is_array()) {
        for (const Json& element : value)
            visit(lines, element);
    } else if (value.is_object()) {
        // The label of an object comes before its nested contents, so a heading stands above its
        // details.
        const Json* label = firstMember(value, {"feature", "name", "label"});
        if (label)
            addText(lines, textForm(*label));
        for (const char* name : {"features", "content", "content_extra"})
            if (const Json* more = member(value, name); more && more != label)
                visit(lines, *more);
    } else if (!value.is_null()) {
        addText(lines, textForm(value));
    }
}

QStringList parsePlanContent(const std::optional<QString>& content) {
    QStringList lines;
    // Text that is not JSON is wrapped as a JSON string, so that it takes the same path through
    // visit.
    if (content && !trimmedView(*content).isEmpty())
        visit(lines, parseJson(*content).value_or(Json(*content)));
    return lines;
}

QStringList planFeatures(const PlanRecord& plan, const AppLocalizations& strings) {
    QStringList lines = parsePlanContent(plan.content);
    // A limit that is missing, zero or negative gives no line. These lines are not held to
    // mostLines, so a full description of 30 can grow to 33.
    if (const std::int64_t days = plan.expireDays.value_or(0); days > 0)
        addOnce(lines, QString::number(days) + strings.daysSuffix());
    if (const std::int64_t devices = plan.deviceLimit.value_or(0); devices > 0)
        addOnce(lines, QString::number(devices) + strings.devicesSuffix());
    if (const std::int64_t speed = plan.speedLimitMbps.value_or(0); speed > 0)
        addOnce(lines, QStringLiteral("%1: %2 Mbps").arg(strings.speedLimit()).arg(speed));
    return lines;
}

} // namespace vossik

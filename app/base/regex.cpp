#include "base/regex.h"

#include "base/error.h"

namespace vossik {

QRegularExpression regex(QStringView pattern, QRegularExpression::PatternOptions options) {
    const bool multiline = options.testFlag(QRegularExpression::MultilineOption);
    const bool dotIsAny = options.testFlag(QRegularExpression::DotMatchesEverythingOption);
    const QString blanks = QStringLiteral(
        "\\s\\x{a0}\\x{1680}\\x{2000}-\\x{200a}\\x{2028}\\x{2029}\\x{202f}\\x{205f}\\x{3000}\\x{feff}");
    QString translated;
    const auto add = [&translated](QStringView text) { translated += text; };
    bool inClass = false;
    for (qsizetype i = 0; i < pattern.size(); ++i) {
        const QChar c = pattern[i];
        if (c == u'\\' && i + 1 < pattern.size()) {
            const QChar escaped = pattern[++i];
            if (escaped == u's')
                add(inClass ? blanks : QStringLiteral("[%1]").arg(blanks));
            else if (escaped == u'S' && !inClass)
                add(QStringLiteral("[^%1]").arg(blanks));
            else
                add(pattern.sliced(i - 1, 2));
        } else if (inClass) {
            inClass = c != u']';
            add(c == u'[' ? QStringView(u"\\[") : pattern.sliced(i, 1));
        } else if (c == u'$') {
            add(multiline ? u"(?![^\\n\\r\\x{2028}\\x{2029}])" : u"\\z");
        } else if (c == u'^' && multiline) {
            add(u"(?<![^\\n\\r\\x{2028}\\x{2029}])");
        } else if (c == u'.' && !dotIsAny) {
            add(u"[^\\n\\r\\x{2028}\\x{2029}]");
        } else {
            inClass = c == u'[';
            add(pattern.sliced(i, 1));
        }
    }
    QRegularExpression result(translated, options);
    if (!result.isValid())
        throw ArgumentError(
            QStringLiteral("%1 is no regular expression: %2").arg(pattern, result.errorString()));
    return result;
}

} // namespace vossik

#include "base/regex.h"

#include "base/error.h"
#include "base/text.h"

#include <gtest/gtest.h>

using namespace vossik;

TEST(Regex, MeansWhatEcmaScriptMeans) {
    const auto ignoreCase = QRegularExpression::CaseInsensitiveOption;
    const auto multiline = QRegularExpression::MultilineOption;
    const struct {
        QString pattern;
        QString text;
        bool matches;
        QRegularExpression::PatternOptions options = {};
    } cases[] = {
        {QStringLiteral("^[a-z]+$"), QStringLiteral("abc"), true},
        {QStringLiteral("^[a-z]+$"), QStringLiteral("abc\n"), false},
        {QStringLiteral("^b$"), QStringLiteral("a\r\nb\r\nc"), true, multiline},
        {QStringLiteral("^b$"), QStringLiteral("a\nbc"), false, multiline},
        {QStringLiteral("a\\sb"), QStringLiteral("a\u3000b"), true},
        {QStringLiteral("a[\\s,]b"), QStringLiteral("a\uFEFFb"), true},
        {QStringLiteral("a\\Sb"), QStringLiteral("a\u00A0b"), false},
        {QStringLiteral("^[\\s\\S]$"), QStringLiteral("\n"), true},
        {QStringLiteral("a.b"), QStringLiteral("a\rb"), false},
        {QStringLiteral("^.$"), QStringLiteral("\U0001F600"), true},
        {QStringLiteral("^\\d$"), QStringLiteral("\u0663"), false},
        {QStringLiteral("\\bé"), QStringLiteral("xé"), true},
        {QStringLiteral("[$.^[]x\\$"), QStringLiteral("[x$"), true},
        {QStringLiteral("ÄB"), QStringLiteral("äb"), true, ignoreCase},
        {QStringLiteral("ÄB"), QStringLiteral("äb"), false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(regex(c.pattern, c.options).match(c.text).hasMatch(), c.matches)
            << c.pattern.toStdString() << " on " << c.text.toStdString();
    }
    EXPECT_THROW(regex(u"(a"), ArgumentError);
}

TEST(Regex, HalfPairsAreMadeWholeFirst) {
    const QString half = QStringLiteral("\U0001F600x") + QChar(0xD83D) + QStringLiteral("token");
    EXPECT_EQ(wellFormed(half), QStringLiteral("\U0001F600x\uFFFDtoken"));
    EXPECT_TRUE(regex(u"token").match(wellFormed(half)).hasMatch());
}

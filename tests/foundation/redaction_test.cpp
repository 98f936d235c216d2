/*
 * Compares redacted texts with the exact result expected, for secrets, addresses and user names,
 * and also for lookalikes that must stay. Very long and ill-formed texts are tried separately,
 * because there a regular expression may give up instead of matching. The last test covers the
 * friendly error texts, which are redacted as well.
 */
#include "foundation/redaction.h"

#include "base/error.h"
#include "base/regex.h"

#include <gtest/gtest.h>

using namespace vossik;

TEST(Redaction, LeavesNothingThatIdentifiesOrGrantsAccess) {
    // The value after "token=" ends at "&", while one after "password" runs on past it. Empty
    // quoted values stay, as do "monkey" and "keys". An IPv4 address is masked without a check of
    // its range, as 999 shows, but the time 12:30:45 is not taken for IPv6.
    const struct {
        const char* text;
        const char* redacted;
    } cases[] = {
        {"", ""},
        {"get https://h.example/a?token=x&y=1, then", "get <url-redacted>, then"},
        {"Authorization: Bearer abc.DEF-1", "Authorization: Bearer <redacted>"},
        {"Authorization: Basic dXNlcjpwYXNz", "Authorization: <redacted>"},
        {"token=abc&x=1", "token=<redacted>&x=1"},
        {"password: abc&x=1", "password: <redacted>"},
        {"password=&hunter2 passwd=hun&ter2", "password=<redacted> passwd=<redacted>"},
        {"token=\"a\nkey=\"SECRET\"", "token=\"<redacted>\nkey=\"<redacted>\""},
        {R"({"body":"{\"token\":\"a \\\"b\",\"sid\":\"\",\"n\":1}"})",
         R"({"body":"{\"token\":\"<redacted>\",\"sid\":\"\",\"n\":1}"})"},
        {R"({"token": "a \"b, c","n":1})", R"({"token": "<redacted>","n":1})"},
        {R"({"Secret_Key":"abc","n":1})", R"({"Secret_Key":"<redacted>","n":1})"},
        {R"({"token":"","n":1})", R"({"token":"","n":1})"},
        {"password='a b' secret=\"a b", "password='<redacted>' secret=\"<redacted> b"},
        {"monkey=1 keys: 2", "monkey=1 keys: 2"},
        {"to ME@EXAMPLE.COM.", "to <email-redacted>."},
        {"at 999.1.22.3:80", "at <ip-redacted>:80"},
        {"[12:30:45] dial [2001:db8::1]:443", "[12:30:45] dial <ip-redacted>:443"},
        {R"(in C:\Users\ann\App Data\x)", R"(in C:\Users\<user>\App Data\x)"},
        {R"(in d:\users\Ann Smith\x)", R"(in d:\users\<user>\x)"},
        {R"(in C:\\Users\\Ann Smith\\x)", R"(in C:\\Users\\<user>\\x)"},
        {R"(in C:\Users\ann and more)", R"(in C:\Users\<user> and more)"},
        {"/home/ann/x /Users/ann", "/home/<user>/x /Users/<user>"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(redactSensitiveText(QString::fromUtf8(c.text)).toStdString(), c.redacted);
}

TEST(Redaction, HoldsForLargeAndForIllFormedTexts) {
    // The secret comes after two million characters. A pattern that hits the matching limit
    // reports no match, which would leave the token in the text.
    const QString large = QString(2'000'000, u'x') + QStringLiteral(" token=abc");
    EXPECT_TRUE(redactSensitiveText(large).endsWith(QStringLiteral(" token=<redacted>")));
    // 200,000 characters of escapes inside one quoted value. The token after it shows that the
    // search goes on behind the closing quote.
    const QString escapes = QStringLiteral("\\n").repeated(100'000);
    EXPECT_EQ(redactSensitiveText(QStringLiteral("secret=\"%1\" token: abc").arg(escapes)),
              QStringLiteral("secret=\"<redacted>\" token: <redacted>"));
    // QRegularExpression does not match in invalid UTF-16, such as this lone surrogate, so the
    // text has to be mended first. What becomes of the surrogate is left open.
    EXPECT_TRUE(redactSensitiveText(QChar(0xD800) + QStringLiteral(" token=abc"))
                    .endsWith(QStringLiteral("<redacted>")));
}

TEST(Redaction, MakesFriendlyTexts) {
    // Replacements work in order, each on the result of the one before: "Exception:" becomes
    // "failure:" and then "why:". White space is trimmed and joined.
    const TextReplacements table = {{regex(u"Exception"), QStringLiteral("failure")},
                                    {regex(u"failure:"), QStringLiteral("why:")}};
    EXPECT_EQ(friendlyErrorText(QStringLiteral(" Exception: \n 1.2.3.4 "), table),
              QStringLiteral("why: <ip-redacted>"));
    // A hint is just the replacement of the entry that matches, without the text around it, and is
    // empty if none does.
    EXPECT_EQ(friendlyErrorHint(QStringLiteral("a failure: x"), table), QStringLiteral("why:"));
    EXPECT_EQ(friendlyErrorHint(QStringLiteral("fine"), table), QString());
}

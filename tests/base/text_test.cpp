#include "base/text.h"

#include <gtest/gtest.h>

using namespace vossik;

TEST(Text, CutsNeverSplitAPair) {
    const QString face = QStringLiteral("ab\U0001F600c");
    EXPECT_EQ(cutUnits(face, 3), QStringLiteral("ab"));
    EXPECT_EQ(cutUnits(face, 4), QStringLiteral("ab\U0001F600"));
    EXPECT_EQ(cutCodePoints(face, 3), QStringLiteral("ab\U0001F600"));
    EXPECT_EQ(codePointCount(face), 4);
}

TEST(Text, FixedDecimalsRoundTiesAwayFromZero) {
    const struct {
        double value;
        int decimals;
        const char* text;
    } cases[] = {{12.5, 0, "13"},    {1.25, 1, "1.3"},
                 {-1.25, 1, "-1.3"}, {1.005, 2, "1.01"},
                 {9.99, 1, "10.0"},  {0.5, 0, "1"},
                 {-0.04, 1, "0.0"},  {1e21, 0, "1000000000000000000000"},
                 {3, 2, "3.00"},     {1234.5678, 2, "1234.57"}};
    for (const auto& c : cases)
        EXPECT_EQ(fixedDecimals(c.value, c.decimals).toStdString(), c.text) << c.value;
}

TEST(Text, NumbersAreReadWholeOrNotAtAll) {
    EXPECT_EQ(parseInteger(u" -42 "), -42);
    EXPECT_EQ(parseInteger(u"+7"), 7);
    for (const char16_t* bad : {u"", u" ", u"4x", u"4.0", u"+-4", u"0x10", u"9223372036854775808"})
        EXPECT_FALSE(parseInteger(bad)) << QStringView(bad).toString().toStdString();
    EXPECT_EQ(parseReal(u"2.50"), 2.5);
    EXPECT_FALSE(parseReal(u"inf"));
    EXPECT_EQ(realText(2), QStringLiteral("2.0"));
    EXPECT_EQ(realText(0.1), QStringLiteral("0.1"));
}

TEST(Text, StrictDecodersRefuseWhatTheyCannotRead) {
    EXPECT_EQ(decodeUtf8("h\xC3\xA9"), QStringLiteral("hé"));
    for (const char* bad : {"\xC3", "\xC0\xAF", "\xED\xA0\x80", "a\xFFz"})
        EXPECT_FALSE(decodeUtf8(bad));
    EXPECT_EQ(decodeBase64("aGk="), QByteArray("hi"));
    EXPECT_FALSE(decodeBase64("aGk"));
    EXPECT_FALSE(decodeBase64("a*k="));
    EXPECT_EQ(decodeBase64Url("_-8"), QByteArray("\xFF\xEF"));
    EXPECT_EQ(decodeHex("0aFF"), QByteArray("\x0A\xFF"));
    EXPECT_FALSE(decodeHex("0"));
    EXPECT_FALSE(decodeHex("0g"));
}

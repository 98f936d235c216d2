#include "base/json.h"

#include "base/error.h"

#include <gtest/gtest.h>

using namespace vossik;

TEST(JsonValue, KeepsOrderAndNumberKinds) {
    const char* text = R"({"b":1,"a":[1.0,9223372036854775807,null],"é":"\u0001\"/"})";
    const auto value = parseJson(QByteArrayView(text));
    ASSERT_TRUE(value);
    EXPECT_EQ(jsonBytes(*value).toStdString(), text);
    EXPECT_EQ(member(*value, "missing"), nullptr);
    EXPECT_TRUE(member((*value)["a"], "x") == nullptr && (*value)["a"][2].is_null());
}

TEST(JsonValue, CanonicalTextSortsByUtf16Unit) {
    // U+1F600 begins with the unit D83D, which sorts before U+FF5E, though its UTF-8 sorts after.
    const auto value = parseJson(QStringView(u"{\"\uFF5E\":1,\"\U0001F600\":{\"b\":1,\"a\":2}}"));
    ASSERT_TRUE(value);
    EXPECT_EQ(canonicalJsonText(*value), QStringLiteral(u"{\"\U0001F600\":{\"a\":2,\"b\":1},\"\uFF5E\":1}"));
}

TEST(JsonValue, CanonicalTextTellsAllKeysApart) {
    const QByteArray marked = "{\"\xEF\xBB\xBF"
                              "a\":1}"; // begins with a byte-order mark
    EXPECT_EQ(canonicalJsonBytes(*parseJson(QByteArrayView(marked))).toStdString(), marked.toStdString());
}

TEST(JsonValue, StrictReadingRefusesAndNeverQuotes) {
    for (const char* bad : {"", "\xEF\xBB\xBF{}", "{} x", "\"\xFF\"", "[1,]"})
        EXPECT_FALSE(parseJson(QByteArrayView(bad))) << bad;
    EXPECT_FALSE(parseJson(QByteArrayView(QByteArray(200, '['))));
    EXPECT_TRUE(parseJson(QByteArrayView(R"("[[[[")"), {.depth = 1}));
    try {
        parseJsonOrThrow(R"({"token":"secret" oops)");
        FAIL();
    } catch (const FormatError& error) {
        EXPECT_FALSE(error.text().contains(QStringLiteral("secret")));
    }
}

TEST(JsonValue, LosesOnlyWhatNoTypeCanHold) {
    const auto value = parseJson(
        QByteArrayView(R"({"half\\":"\ud83c|\udf1e|\ud83c\udf1e|\\ud83c","huge":[-1e400,"1e400"],"n":1})"));
    ASSERT_TRUE(value);
    EXPECT_EQ(jsonBytes(*value).toStdString(),
              "{\"half\\\\\":\"\uFFFD|\uFFFD|\U0001F31E|\\\\ud83c\",\"huge\":[null,\"1e400\"],\"n\":1}");
}

TEST(JsonValue, KeepsTheLastOfEqualKeysInTheFirstOnesPlace) {
    for (const int count : {3, 100}) {
        QByteArray text = "{";
        for (int i = 0; i < count; ++i)
            text += "\"k" + QByteArray::number(i) + "\":0,";
        const auto value = parseJson(QByteArrayView(text + R"("k1":1,"k2":2})"));
        ASSERT_TRUE(value);
        EXPECT_EQ(value->size(), count);
        EXPECT_TRUE(jsonBytes(*value).startsWith(R"({"k0":0,"k1":1,"k2":2)"));
    }
}

TEST(JsonValue, LooseReaders) {
    const Json object = {{"int", 3},     {"real", 3.9},  {"text", " 12 "},  {"word", "x"},
                         {"yes", "YES"}, {"flag", true}, {"null", nullptr}, {"list", {1, "a", 2.0}}};
    const auto at = [&](const char* name) { return member(object, name); };
    EXPECT_EQ(asInt(at("real")), 3);
    EXPECT_EQ(asInt(at("text")), 12);
    EXPECT_FALSE(asInt(at("word")) || asInt(at("flag")) || asInt(at("null")) || asInt(nullptr));
    EXPECT_EQ(asText(at("flag")), QStringLiteral("true"));
    EXPECT_EQ(asText(at("list")), QStringLiteral("[1, a, 2.0]"));
    EXPECT_FALSE(asText(at("null")));
    EXPECT_EQ(parseTruthy(asText(at("yes"))), true);
    EXPECT_FALSE(parseTruthy(QStringLiteral(" true")));
    EXPECT_TRUE(isTruthy(at("real")) && isTruthy(at("yes")) && !isTruthy(at("word")) &&
                !isTruthy(at("null")));
    EXPECT_EQ(readFlexibleFlag(object, {"int", "word", "flag"}), true);
}

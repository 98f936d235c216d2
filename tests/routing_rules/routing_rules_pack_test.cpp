#include "routing_rules/routing_rules_pack.h"

#include "tests/routing_rules/errors.h"

#include <gtest/gtest.h>

using namespace vossik;
using namespace std::chrono_literals;

namespace {

const SystemTime now = std::chrono::sys_seconds(1'700'000'000s) + 123456us;

RoutingRulesPack somePack() {
    RoutingRulesPack pack = RoutingRulesPack::emptyLocalFile(QStringLiteral("airport"), now);
    pack.version = QStringLiteral("v7");
    pack.directDomains = {QStringLiteral("geosite:cn"), QStringLiteral("domain:例.test")};
    pack.directIps = {QStringLiteral("geoip:cn")};
    pack.blockDomains = {QStringLiteral("keyword:ads")};
    pack.proxyDomains = {QStringLiteral("domain:p.test")};
    return pack;
}

std::string decodeError(const QByteArray& bytes) {
    return errorOf([&bytes] { RoutingRulesPack::decodeBinary(bytes); });
}

// A pack without texts up to the time, which follows.
QByteArray header(char format) {
    return QByteArray("RLRB") + format + QByteArray(3, '\0');
}

} // namespace

TEST(RoutingRulesPack, TheBinaryFormKeepsAllButFractionsOfASecond) {
    RoutingRulesPack pack = somePack();
    EXPECT_EQ(pack.encodeBinary().toHex(),
              "524c52420107616972706f727402007637"
              "00f1536500000000"
              "020000000a0067656f736974653a636e0f00646f6d61696e3ae4be8b2e74657374"
              "01000000080067656f69703a636e"
              "010000000b006b6579776f72643a616473"
              "010000000d00646f6d61696e3a702e74657374");

    pack.proxyIps = {QStringLiteral("10.0.0.0/8"), QString(70'000, u'x'), QStringLiteral("::1")};
    const QByteArray bytes = pack.encodeBinary();
    EXPECT_EQ(bytes[4], 2);
    pack.proxyIps = {QStringLiteral("10.0.0.0/8"), QStringLiteral("::1")};
    pack.fetchedAt -= 123456us;
    EXPECT_EQ(RoutingRulesPack::decodeBinary(bytes), pack);
    EXPECT_EQ(RoutingRulesPack::decodeBinary(somePack().encodeBinary() + "surplus").blockIps, RuleTextList());
}

TEST(RoutingRulesPack, DamagedBytesAreRefusedWithTheirFault) {
    const QByteArray time(8, '\0');
    const QByteArray emptyList(4, '\0');
    const struct {
        QByteArray bytes;
        const char* error;
    } cases[] = {
        {"RLR", "truncated at offset 0 (need 4, have 3)"},
        {"RLRX\x01", "bad magic 524c5258"},
        {"RLRB\x01", "truncated at offset 5 (need 1, have 0)"},
        {header(3), "unsupported format version 3 (expected 1 or 2)"},
        {header(0), "unsupported format version 0 (expected 1 or 2)"},
        {header(1) + QByteArray::fromHex("0500000000002000"),
         "u64 at offset 8 exceeds the exactly-representable integer range (hi=2097152, lo=5)"},
        {header(1) + time + QByteArray::fromHex("030000000000000000"),
         "section count 3 exceeds upper bound 2 (remaining bytes 5)"},
        {header(1) + time + QByteArray::fromHex("ffffffff00000000"),
         "section count 4294967295 exceeds upper bound 2 (remaining bytes 4)"},
        {header(1) + time + QByteArray::fromHex("0200000000000300"),
         "truncated at offset 24 (need 3, have 0)"},
        {header(2) + time + emptyList.repeated(4), "truncated at offset 32 (need 4, have 0)"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(decodeError(c.bytes), std::string("RoutingRulesBinaryDecodeException: ") + c.error);
    EXPECT_EQ(decodeError(header(1) + QByteArray::fromHex("ffffffffffff1f00")),
              "time out of range: 9007199254740991 s");
    EXPECT_EQ(decodeError(header(1) + time + QByteArray::fromHex("010000000200c3ff")), "malformed UTF-8");
    EXPECT_EQ(RoutingRulesPack::decodeBinary(header(1) + time + QByteArray::fromHex("0200000000000000") +
                                             emptyList.repeated(3))
                  .directDomains.size(),
              2);
}

TEST(RoutingRulesPack, HeaderTextsThatDoNotFitAreNotWritten) {
    RoutingRulesPack pack = somePack();
    pack.airportId = QString(255, u'a');
    EXPECT_EQ(RoutingRulesPack::decodeBinary(pack.encodeBinary()).airportId, pack.airportId);
    pack.airportId += u'a';
    EXPECT_EQ(errorOf([&pack] { pack.encodeBinary(); }),
              "airport_id too long for binary cache format (256 > 255 bytes)");
    pack = somePack();
    pack.version = QString(65'536, u'v');
    EXPECT_THROW(pack.encodeBinary(), ArgumentError);
}

TEST(RoutingRulesPack, JsonListsAreReadLoosely) {
    Json map{{"version", " 3 "},
             {"airport_id", 12},
             {"fetched_at", "1600000000"},
             {"direct_domains", {" a.test ", "", nullptr, "a.test", 5}},
             {"proxy_ips", "10.0.0.1"}};
    const auto pack = RoutingRulesPack::fromLegacyJson(map, now);
    ASSERT_TRUE(pack);
    EXPECT_EQ(pack->version, QStringLiteral("3"));
    EXPECT_EQ(pack->airportId, QStringLiteral("12"));
    EXPECT_EQ(pack->fetchedAt, Instant(1'600'000'000s));
    EXPECT_EQ(pack->directDomains, (RuleTextList{QStringLiteral("a.test"), QStringLiteral("5")}));
    EXPECT_EQ(pack->proxyIps, RuleTextList());

    map["fetched_at"] = "yesterday";
    EXPECT_EQ(RoutingRulesPack::fromLegacyJson(map, now)->fetchedAt, now);
    map["airport_id"] = nullptr;
    EXPECT_FALSE(RoutingRulesPack::fromLegacyJson(map, now));
    EXPECT_EQ(RoutingRulesPack::fromInlineJson(map, QStringLiteral("x"), now).version, QStringLiteral(" 3 "));
}

TEST(RoutingRulesPack, IsFreshForAnHourAndLosesDisabledGroups) {
    const RoutingRulesPack pack = somePack();
    EXPECT_TRUE(pack.isFresh(now + 1h));
    EXPECT_FALSE(pack.isFresh(now + 1h + 1us));
    EXPECT_TRUE(pack.isFresh(now - 1h));
    EXPECT_FALSE(pack.isFresh(now - 1h - 1us));
    EXPECT_TRUE(pack.belongsTo(QStringLiteral(" airport ")));

    EXPECT_EQ(pack.withoutDisabledAirportGroups({QStringLiteral("other")}), pack);
    RoutingRulesPack expected = pack;
    expected.directDomains = {};
    expected.directIps = {};
    EXPECT_EQ(pack.withoutDisabledAirportGroups({QStringLiteral("airport_direct")}), expected);
    EXPECT_TRUE(expected.hasAnyEntries());
    EXPECT_FALSE(RoutingRulesPack::emptyLocalFile(QStringLiteral("a"), now).hasAnyEntries());
}

/*
 * Checks what is made of the core's report on its geosite and geoip data: the capabilities told to
 * the service, the log of names that rules use but the core lacks, and the diagnosis of that data.
 * The first two tests go through RulesClient, where setting coreCapabilities turns a silent core
 * into one that has reported. The last drives GeoDiagnosis directly with a series of reports.
 */
#include "tests/rule_subscriptions/fake_rule_service.h"

namespace vossik {

// The category count is the text "12" whatever list is given, while the country count is usually a
// number, so both forms must be readable.
static Json capabilities(const QStringList& categories, const Json& countryCount) {
    return {{"geo",
             {{"site", {{"loaded", true}, {"available_categories", categories}, {"category_count", "12"}}},
              {"ip", {{"loaded", true}, {"available_countries", {"CN"}}, {"country_count", countryCount}}}}}};
}

TEST(GeoCapability, TellsTheServiceWhatTheCoreKnows) {
    RulesClient client;
    EXPECT_EQ(await(client.geo.ruleCapabilities()),
              Json::parse(R"({"builtin_geosite_v":0,"builtin_geoip_v":0,"clash_compat":true})"));
    // The names come back trimmed, in lower case and sorted. Before any report the versions are 0
    // and no category list is sent.
    client.coreCapabilities = capabilities({QStringLiteral("tld-cn"), QStringLiteral(" CN ")}, 1);
    const Json told = await(client.geo.ruleCapabilities());
    EXPECT_EQ(told["builtin_geosite_v"], 1);
    EXPECT_EQ(told["available_geosite_categories"], Json({"cn", "tld-cn"}));
}

TEST(GeoCapability, LogsTheNamesInRulesThatTheCoreLacks) {
    RulesClient client;
    RoutingRulesPack pack;
    // The tag counts as "cn", without its attribute and whatever its case. That is why 9 names are
    // missing below and not 10.
    pack.directDomains = {QStringLiteral("GEOSITE:CN@ads"), QStringLiteral("domain:a.example")};
    for (int i = 0; i < 9; ++i)
        pack.proxyDomains.push_back("geosite:x" + QByteArray::number(i));
    await(client.geo.diffPackReferences(pack));
    await(client.geo.diffPackReferences(pack));
    EXPECT_EQ(client.logged("not available yet"), 1);

    client.coreCapabilities = capabilities({QStringLiteral("cn")}, 1);
    await(client.geo.diffPackReferences(pack));
    EXPECT_EQ(client.logged("panel referenced 9 geosite: tags missing"), 1);
    // The samples end with the eighth name, so "x8" is only counted. The 1 is the length of the
    // name list, not the reported count of 12.
    EXPECT_EQ(client.logged("\"x7\". Loaded: 1 categories."), 1);
    EXPECT_EQ(client.logged("geoip: tags missing"), 0);
}

TEST(GeoDiagnosis, LogsEachStateOnce) {
    QStringList lines;
    GeoDiagnosis diagnosis([&lines](const QString& line) { lines += line; });
    const QStringList all{QStringLiteral("CN"), QStringLiteral("apple-cn"), QStringLiteral("google-cn"),
                          QStringLiteral("tld-cn"), QStringLiteral("category-games@cn")};
    // Four checks give three lines, because the repeated report is silent. The third lacks the
    // fifth name, and the last has no data at all, so every wanted name is missing and both counts
    // are 0.
    diagnosis.check(capabilities(all, 240));
    diagnosis.check(capabilities(all, 240));
    diagnosis.check(capabilities(all.first(4), 241));
    diagnosis.check({{"geo", Json::object()}});
    EXPECT_EQ(lines, QStringList({QStringLiteral("[GeoDiag] ok: rd_countries=240, rs_categories=12"),
                                  QStringLiteral("[GeoDiag] ISSUE: missing categories=category-games@cn "
                                                 "(rd_countries=241, rs_categories=12)"),
                                  QStringLiteral("[GeoDiag] ISSUE: rd.bin not loaded; rs.bin not loaded; "
                                                 "missing categories=cn,apple-cn,google-cn,tld-cn,"
                                                 "category-games@cn (rd_countries=0, rs_categories=0)")}));
}

} // namespace vossik

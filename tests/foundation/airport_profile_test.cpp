/*
 * The tests read airport profiles from JSON text and check which values are forgiven, which refuse
 * the whole document and what is written back. Reading accepts several names for some values,
 * while writing settles on one name for each. The last tests cover the choice of an invite domain
 * and AirportConfig, which holds the profile in force and tells its listeners.
 */
#include "base/error.h"
#include "foundation/airport_config.h"
#include "foundation/product_settings.h"

#include <gtest/gtest.h>

using namespace vossik;

namespace {

AirportProfile profileOf(const char* text) {
    return AirportProfile::fromJson(parseJsonOrThrow(QByteArrayView(text)));
}

} // namespace

TEST(AirportProfile, ReadsWhatIsAbsentAsItsDefault) {
    // Null counts as absent, and so does a contract that is a list instead of an object.
    for (const char* text : {"{}", R"({"service_id":null,"features":null,"branding":null,"dns_list":null,
                                      "announcement":null,"provider_v3_contract":[1]})"})
        EXPECT_EQ(profileOf(text), AirportProfile()) << text;
}

TEST(AirportProfile, ReadsLooseValues) {
    // One JSON value goes into three fields that read it differently. The multiplier takes a
    // number or a text holding one, but only if it is finite and above zero, else 1.0. The theme
    // version takes whole numbers, also 0 and -2, else 1. The site key takes any value as its
    // text, and null as empty. So 2.5 gives 2.5, 1 and "2.5", while "1e999" is too large for a
    // double and gives 1.0.
    const struct {
        const char* value;
        double multiplier;
        std::int64_t themeVersion;
        const char* siteKey;
    } cases[] = {
        {"2", 2.0, 2, "2"},
        {"2.5", 2.5, 1, "2.5"},
        {"\" 1.5 \"", 1.5, 1, " 1.5 "},
        {"\"x\"", 1.0, 1, "x"},
        {"0", 1.0, 0, "0"},
        {"-2", 1.0, -2, "-2"},
        {"\"1e999\"", 1.0, 1, "1e999"},
        {"true", 1.0, 1, "true"},
        {"null", 1.0, 1, ""},
    };
    for (const auto& [value, multiplier, themeVersion, siteKey] : cases) {
        const AirportProfile profile =
            profileOf(QStringLiteral(R"({"features":{"latency_multiplier":%1,"recaptcha_site_key":%1},
                                         "branding":{"theme_version":%1}})")
                          .arg(QString::fromLatin1(value))
                          .toUtf8());
        EXPECT_EQ(profile.features.latencyMultiplier, multiplier) << value;
        EXPECT_EQ(profile.branding.themeVersion, themeVersion) << value;
        EXPECT_EQ(profile.features.recaptchaSiteKey, QString::fromLatin1(siteKey)) << value;
    }
}

TEST(AirportProfile, RefusesTheWholeDocumentForOneWrongType) {
    // Each text has a single wrong type. The second is refused although service_id already
    // supplies the id, so a value that would not be used is checked too.
    for (const char* text :
         {R"({"airport_name":5})", R"({"service_id":"A","airport_id":5})", R"({"dns_list":["1.1.1.1",5]})",
          R"({"features":{"enable_payment":"yes"}})", R"({"features":{"max_devices":2.5}})",
          R"({"branding":{"logo_url":5}})", R"({"announcement":[]})"})
        EXPECT_THROW(profileOf(text), TypeError) << text;
}

TEST(AirportProfile, SurvivesWritingAndReading) {
    const AirportProfile profile = profileOf(R"({
        "service_id":"A1","airport_id":"A2","service_name":null,"airport_name":"Name","panel_url":"invite.example",
        "dns_list":["1.1.1.1"],"features":{"latency_multiplier":2,"cs_enabled":true},
        "branding":{"app_name":"N","gradient_end":"#000000","qq_group":"1"},
        "subscription":{"formats":["clash"],"update_interval":60},
        "announcement":{"id":1,"title":"T","important":true},"provider_v3_contract":{"b":1,"a":[]}})");
    // service_id wins over airport_id, but a null service_name gives way to airport_name.
    EXPECT_EQ(profile.airportId, QStringLiteral("A1"));
    EXPECT_EQ(profile.airportName, QStringLiteral("Name"));
    EXPECT_EQ(profile.inviteDomain, QStringLiteral("invite.example"));
    const Json written = profile.toJson();
    EXPECT_EQ(AirportProfile::fromJson(written), profile);
    // The first three names are read but not written, and the last two were not in the text at
    // all.
    for (const char* absent :
         {"service_id", "service_name", "panel_url", "api_domains", "provider_api_selection"})
        EXPECT_FALSE(written.contains(absent)) << absent;
    // The text gave three branding keys and two features, so the defaults are written as well. A
    // field added to either group changes these counts.
    EXPECT_EQ(written["branding"].size(), 7u);
    EXPECT_EQ(written["features"].size(), 11u);
    // The whole number 2 was read as a double and is written as one.
    EXPECT_EQ(jsonText(written["features"]["latency_multiplier"]), QStringLiteral("2.0"));
}

TEST(AirportProfile, KnowsWhichDomainsInvite) {
    // A missing or empty domain is of no use, nor is one with "api" in its name as in these rows,
    // whatever the case of the letters.
    const std::pair<std::optional<QString>, bool> cases[] = {
        {std::nullopt, false},
        {QString(), false},
        {QStringLiteral("join-api.example"), false},
        {QStringLiteral("API-1.example"), false},
        {QStringLiteral("join.example"), true},
    };
    for (const auto& [domain, isUsable] : cases)
        EXPECT_EQ(AirportProfile::isUsableInviteDomain(domain), isUsable);
}

TEST(AirportConfig, TellsTheDocumentAndTheAirportInForce) {
    AirportConfig config;
    EXPECT_EQ(config.effectiveAirportId(), product::defaultAirportId);
    config.setCurrentAirportId(QStringLiteral("A"));
    EXPECT_EQ(config.effectiveAirportId(), QStringLiteral("A"));

    int told = 0;
    // The listener compares its argument with current(), so the new profile must be in place
    // before anybody is told.
    const Subscription subscription = config.listen([&](const AirportProfile& profile) {
        ++told;
        EXPECT_EQ(config.current(), profile);
    });
    config.setConfig({.airportId = QStringLiteral("A")});
    // An equal profile is announced again, which makes two calls.
    config.setConfig({.airportId = QStringLiteral("A")});
    EXPECT_EQ(told, 2);
}

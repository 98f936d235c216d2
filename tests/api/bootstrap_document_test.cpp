/*
 * Checks how a bootstrap document becomes an airport's profile, and which text names the reason
 * when it is refused. The tests start from the valid document of bootstrapDocument(), and all but
 * the first alter or remove values in a copy of it. refusalOf() turns the outcome into a string to
 * compare. The airport asked for is the same throughout, so the document's service_id has to match
 * it.
 */
#include "api/bootstrap_document.h"
#include "tests/api/fake_service.h"

namespace vossik {

namespace {

// An accepted document gives the empty string, so comparing with QString() means that nothing was
// refused. Another type of exception passes through and fails the test.
QString refusalOf(const Json& document) {
    try {
        readBootstrapDocument(document, QStringLiteral("AIRPORT_0123456789AB"));
        return {};
    } catch (const ClientBootstrapException& failure) {
        return failure.message();
    }
}

} // namespace

TEST(BootstrapDocument, BecomesTheAirportsProfile) {
    const AirportProfile profile =
        readBootstrapDocument(bootstrapDocument(), QStringLiteral("AIRPORT_0123456789AB"));
    EXPECT_EQ(profile.airportId, QStringLiteral("AIRPORT_0123456789AB"));
    EXPECT_EQ(profile.branding.appName, QStringLiteral("Demo"));
    EXPECT_TRUE(profile.features.isCustomerServiceEnabled);
    EXPECT_EQ(profile.subscription.formats,
              QStringList({QStringLiteral("clash"), QStringLiteral("singbox")}));
}

TEST(BootstrapDocument, MayHoldLinksThatOnlyBrowsersUnderstand) {
    Json document = bootstrapDocument();
    // Neither link is a strict URL: this one has braces around a placeholder, the next a bare "|"
    // and a "%" without two hex digits after it.
    document["config"]["invite_domain"] = "https://a.example/{code}";
    document["config"]["branding"]["help_url"] = "https://a.example/a|b/100%";
    EXPECT_EQ(refusalOf(document), QString());
}

TEST(BootstrapDocument, NeedsEveryOneOfItsMembers) {
    const Json whole = bootstrapDocument();
    // The label is the name that a refusal uses, which is not the whole path: /config/features is
    // just "features". The empty pointer stands for the document itself.
    const std::pair<const char*, Json::json_pointer> objects[] = {
        {"root", Json::json_pointer("")},
        {"links", Json::json_pointer("/links")},
        {"config", Json::json_pointer("/config")},
        {"features", Json::json_pointer("/config/features")},
        {"branding", Json::json_pointer("/config/branding")},
        {"subscription", Json::json_pointer("/config/subscription")},
    };
    for (const auto& [label, place] : objects)
        for (const auto& [name, value] : whole[place].items()) {
            // A fresh copy for each member, so that one at a time is missing and the loop over
            // whole is not disturbed. Without max_devices the text is "schemaInvalid:
            // features.max_devices.missing".
            Json cut = whole;
            cut[place].erase(name);
            EXPECT_EQ(refusalOf(cut),
                      QStringLiteral("schemaInvalid: %1.%2.missing").arg(text(label), text(name.c_str())));
        }
}

TEST(BootstrapDocument, IsRefusedForTheFirstWrongValue) {
    // The parentheses make an array of 65 equal entries; braces would make a list of the number
    // and the text.
    const Json manyOrigins(65, "https://a.example");
    // An id of the right form that belongs to another airport is a scopeMismatch, while "A B"
    // already fails by its form. Types are strict: 1 is no boolean and 1.0 no integer.
    const struct {
        const char* place;
        Json value;
        const char* detail;
    } cases[] = {
        {"/schema", "client-bootstrap@2", "schemaInvalid: root.schema"},
        {"/config", 5, "schemaInvalid: config.type"},
        {"/config/service_id", "AIRPORT_0123456789AC", "scopeMismatch"},
        {"/config/service_id", "A B", "schemaInvalid: config.service_id.scope"},
        {"/config/service_name", "", "schemaInvalid: config.service_name.length"},
        {"/config/service_name", "a\u202Eb", "schemaInvalid: config.service_name.control"},
        {"/config/invite_domain", "https://a@b.example", "schemaInvalid: config.invite_domain.url"},
        {"/config/dns_list", Json::array({"1.1.1.1", "a/b"}), "schemaInvalid: config.dns_list.entry"},
        {"/config/api_domains", Json::array(), "schemaInvalid: config.api_domains.items"},
        {"/config/api_domains", manyOrigins, "schemaInvalid: config.api_domains.items"},
        {"/config/api_domains", Json::array({"http://a.example"}),
         "schemaInvalid: config.api_domains.origin"},
        {"/config/api_domains", Json::array({"https://a.example/x"}),
         "schemaInvalid: config.api_domains.origin"},
        {"/config/features/send_verify", 1, "schemaInvalid: features.send_verify.type"},
        {"/config/features/max_devices", 1.0, "schemaInvalid: features.max_devices.int"},
        {"/config/features/latency_multiplier", 0, "schemaInvalid: features.latency_multiplier"},
        {"/config/branding/theme_version", 2, "schemaInvalid: branding.theme_version"},
        {"/config/branding/primary_color", "#5b59c9", "schemaInvalid: branding.primary_color"},
        {"/config/branding/help_url", "https://a.example/?q", "schemaInvalid: branding.help_url.url"},
        {"/config/subscription/update_interval", -1, "schemaInvalid: subscription.update_interval.int"},
        {"/config/subscription/formats", Json::array({""}),
         "schemaInvalid: subscription.formats.entry.length"},
        {"/config/announcement", Json::object(), "schemaInvalid: config.announcement"},
    };
    for (const auto& wrong : cases) {
        Json document = bootstrapDocument();
        // Replaces one value and leaves the rest valid, so the refusal can only come from this
        // place.
        document[Json::json_pointer(wrong.place)] = wrong.value;
        EXPECT_EQ(refusalOf(document), text(wrong.detail)) << wrong.place;
    }
}

} // namespace vossik

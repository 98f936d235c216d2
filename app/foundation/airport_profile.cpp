/*
 * Turns the service's JSON into a profile and back. Reading starts from the structs' defaults and
 * overwrites a field only where the document has a value for it, so a sparse document still gives
 * a full profile. Nested objects go through the same helper as plain values, so an error deep
 * inside ends the whole read, while a few fields fall back instead of failing. Writing leaves out
 * optional values that are unset.
 */
#include "foundation/airport_profile.h"

#include "base/error.h"
#include "base/text.h"

#include <cmath>

namespace vossik {

namespace {

// Gives the member to `take`, unless it is absent or null. What `read` cannot take is a TypeError.
template <class T, class Field>
void take(const Json& object, const char* name, std::optional<T> (*read)(const Json*), Field& field) {
    const Json* value = firstMember(object, {name});
    if (!value)
        return;
    // The pointer is not null here, which textsOf and partOf rely on, since they use it unchecked.
    std::optional<T> result = read(value);
    if (!result)
        throw TypeError(QStringLiteral("\"%1\" is of the wrong type").arg(QLatin1StringView(name)));
    // T and Field are deduced apart, so a QString can land in a std::optional<QString> such as
    // logoUrl. The assignment follows the check, so a refused value leaves the field as it was.
    field = std::move(*result);
}

template <class Field>
void takeText(const Json& object, const char* name, Field& field) {
    take(object, name, textOf, field);
}

// One element that textOf refuses makes the whole list none, which take turns into a TypeError, so
// no shortened list gets through. An empty array is valid.
std::optional<QStringList> textsOf(const Json* value) {
    if (!value->is_array())
        return std::nullopt;
    QStringList texts;
    for (const Json& element : *value) {
        const std::optional<QString> text = textOf(&element);
        if (!text)
            return std::nullopt;
        texts += *text;
    }
    return texts;
}

// Has the signature that take expects of a reader. Anything but an object becomes a TypeError in
// take, and one thrown by Part::fromJson passes through unchanged.
template <class Part>
std::optional<Part> partOf(const Json* value) {
    return value->is_object() ? std::optional(Part::fromJson(*value)) : std::nullopt;
}

std::optional<Json> objectOrNone(const Json* value) {
    return value && value->is_object() ? std::optional(*value) : std::nullopt;
}

// Takes a number or a text that holds one, and falls back to 1.0 for what cannot serve as a
// factor, such as 0, -2, infinity or a text that parseReal refuses.
double latencyMultiplierOf(const Json* value) {
    double multiplier = 1.0;
    if (value && value->is_number())
        multiplier = value->get<double>();
    else if (const std::optional<QString> text = textOf(value))
        multiplier = parseReal(*text).value_or(1.0);
    return std::isfinite(multiplier) && multiplier > 0 ? multiplier : 1.0;
}

// Ties a JSON name to the member that holds its text. fromJson and toJson walk the same tables, so
// one new row is enough for a field to be both read and written.
struct OptionalText {
    const char* name;
    std::optional<QString> AirportBranding::* field;
};
constexpr OptionalText optionalColors[] = {
    {"secondary_color", &AirportBranding::secondaryColor},
    {"accent_color", &AirportBranding::accentColor},
    {"gradient_start", &AirportBranding::gradientStart},
    {"gradient_end", &AirportBranding::gradientEnd},
    {"surface_color", &AirportBranding::surfaceColor},
    {"card_color", &AirportBranding::cardColor},
    {"sidebar_color", &AirportBranding::sidebarColor},
    {"light_canvas_color", &AirportBranding::lightCanvasColor},
    {"light_surface_color", &AirportBranding::lightSurfaceColor},
    {"light_surface_raised_color", &AirportBranding::lightSurfaceRaisedColor},
    {"light_border_color", &AirportBranding::lightBorderColor},
    {"text_primary_color", &AirportBranding::textPrimaryColor},
    {"text_secondary_color", &AirportBranding::textSecondaryColor},
    {"success_color", &AirportBranding::successColor},
    {"warning_color", &AirportBranding::warningColor},
    {"error_color", &AirportBranding::errorColor},
    {"latency_low_color", &AirportBranding::latencyLowColor},
    {"latency_medium_color", &AirportBranding::latencyMediumColor},
    {"latency_high_color", &AirportBranding::latencyHighColor},
};
constexpr OptionalText links[] = {
    {"support_url", &AirportBranding::supportUrl},   {"website_url", &AirportBranding::websiteUrl},
    {"telegram_url", &AirportBranding::telegramUrl}, {"qq_group", &AirportBranding::qqGroup},
    {"help_url", &AirportBranding::helpUrl},         {"terms_url", &AirportBranding::termsUrl},
    {"privacy_url", &AirportBranding::privacyUrl},
};

} // namespace

AirportFeatures AirportFeatures::fromJson(const Json& object) {
    AirportFeatures features;
    take(object, "enable_register", boolOf, features.isRegistrationEnabled);
    take(object, "enable_payment", boolOf, features.isPaymentEnabled);
    take(object, "enable_invite", boolOf, features.isInvitationEnabled);
    take(object, "max_devices", intOf, features.maximumDevices);
    // Not read with take, so a multiplier of the wrong type costs only itself and not the whole
    // document.
    features.latencyMultiplier = latencyMultiplierOf(member(object, "latency_multiplier"));
    take(object, "enable_checkin", boolOf, features.isCheckInEnabled);
    take(object, "enable_transfer", boolOf, features.isTransferEnabled);
    take(object, "email_verify", boolOf, features.isEmailVerificationRequired);
    take(object, "recaptcha_enable", boolOf, features.isRecaptchaEnabled);
    features.recaptchaSiteKey = asText(member(object, "recaptcha_site_key")).value_or(QString());
    take(object, "cs_enabled", boolOf, features.isCustomerServiceEnabled);
    return features;
}

// Values that equal the defaults are written too, so a stored document keeps its meaning if a
// default changes. An empty site key becomes null.
Json AirportFeatures::toJson() const {
    return {
        {"enable_register", isRegistrationEnabled},
        {"enable_payment", isPaymentEnabled},
        {"enable_invite", isInvitationEnabled},
        {"max_devices", maximumDevices},
        {"latency_multiplier", latencyMultiplier},
        {"enable_checkin", isCheckInEnabled},
        {"enable_transfer", isTransferEnabled},
        {"email_verify", isEmailVerificationRequired},
        {"recaptcha_enable", isRecaptchaEnabled},
        {"recaptcha_site_key", recaptchaSiteKey.isEmpty() ? Json() : Json(recaptchaSiteKey)},
        {"cs_enabled", isCustomerServiceEnabled},
    };
}

AirportBranding AirportBranding::fromJson(const Json& object) {
    AirportBranding branding;
    takeText(object, "app_name", branding.appName);
    // A theme version of the wrong type becomes 1, where take would refuse the document.
    branding.themeVersion = intOf(member(object, "theme_version")).value_or(1);
    takeText(object, "primary_color", branding.primaryColor);
    takeText(object, "button_style", branding.buttonStyle);
    takeText(object, "home_layout", branding.homeLayout);
    takeText(object, "logo_url", branding.logoUrl);
    for (const auto& [name, field] : optionalColors)
        takeText(object, name, branding.*field);
    for (const auto& [name, field] : links)
        takeText(object, name, branding.*field);
    return branding;
}

Json AirportBranding::toJson() const {
    Json object = {{"app_name", appName}};
    // A text that is unset gets no member at all, while one that is set but empty is still
    // written.
    const auto put = [&object](const char* name, const std::optional<QString>& text) {
        if (text)
            object[name] = *text;
    };
    put("logo_url", logoUrl);
    object["theme_version"] = themeVersion;
    object["primary_color"] = primaryColor;
    for (const auto& [name, field] : optionalColors)
        put(name, this->*field);
    object["button_style"] = buttonStyle;
    object["home_layout"] = homeLayout;
    for (const auto& [name, field] : links)
        put(name, this->*field);
    return object;
}

AirportSubscriptionPolicy AirportSubscriptionPolicy::fromJson(const Json& object) {
    AirportSubscriptionPolicy policy;
    take(object, "update_interval", intOf, policy.updateInterval);
    // A given list replaces the default one and is not merged with it: ["clash"] leaves only
    // clash, and [] leaves no format.
    take(object, "formats", textsOf, policy.formats);
    take(object, "auto_update", boolOf, policy.isUpdateAutomatic);
    return policy;
}

// The formats are written even when there are none; left out, they would come back as the default
// clash and v2ray.
Json AirportSubscriptionPolicy::toJson() const {
    return {{"update_interval", updateInterval}, {"formats", formats}, {"auto_update", isUpdateAutomatic}};
}

// No member is required: {} still makes an announcement, with id 0, empty content and no title.
AirportAnnouncement AirportAnnouncement::fromJson(const Json& object) {
    AirportAnnouncement announcement;
    take(object, "id", intOf, announcement.id);
    takeText(object, "content", announcement.content);
    takeText(object, "title", announcement.title);
    take(object, "updated_at", intOf, announcement.updatedAt);
    take(object, "important", boolOf, announcement.isImportant);
    return announcement;
}

Json AirportAnnouncement::toJson() const {
    Json object = {{"id", id}, {"content", content}};
    if (title)
        object["title"] = *title;
    object["updated_at"] = updatedAt;
    object["important"] = isImportant;
    return object;
}

AirportProfile AirportProfile::fromJson(const Json& object) {
    AirportProfile profile;
    // The second name of a pair counts only where the first is absent.
    takeText(object, "airport_id", profile.airportId);
    takeText(object, "service_id", profile.airportId);
    takeText(object, "airport_name", profile.airportName);
    takeText(object, "service_name", profile.airportName);
    takeText(object, "panel_type", profile.panelType);
    takeText(object, "panel_url", profile.inviteDomain);
    takeText(object, "invite_domain", profile.inviteDomain);
    take(object, "dns_list", textsOf, profile.dnsList);
    take(object, "api_domains", textsOf, profile.apiDomains);
    take(object, "features", partOf<AirportFeatures>, profile.features);
    take(object, "branding", partOf<AirportBranding>, profile.branding);
    take(object, "subscription", partOf<AirportSubscriptionPolicy>, profile.subscription);
    take(object, "announcement", partOf<AirportAnnouncement>, profile.announcement);
    // Read without take: a list or a text under these two names leaves the field unset, and the
    // rest of the profile still counts.
    profile.providerV3Contract = objectOrNone(member(object, "provider_v3_contract"));
    profile.providerApiSelection = objectOrNone(member(object, "provider_api_selection"));
    return profile;
}

// Uses one name where reading knows two: what came as service_id goes out as airport_id, and a
// panel_url as invite_domain.
Json AirportProfile::toJson() const {
    Json object = {{"airport_id", airportId}, {"airport_name", airportName}, {"panel_type", panelType}};
    if (inviteDomain)
        object["invite_domain"] = *inviteDomain;
    // Both lists are empty by default, so one that is left out reads back as the same empty list.
    if (!dnsList.isEmpty())
        object["dns_list"] = dnsList;
    if (!apiDomains.isEmpty())
        object["api_domains"] = apiDomains;
    object["features"] = features.toJson();
    object["branding"] = branding.toJson();
    object["subscription"] = subscription.toJson();
    if (announcement)
        object["announcement"] = announcement->toJson();
    if (providerV3Contract)
        object["provider_v3_contract"] = *providerV3Contract;
    if (providerApiSelection)
        object["provider_api_selection"] = *providerApiSelection;
    return object;
}

bool AirportProfile::isUsableInviteDomain(const std::optional<QString>& domain) {
    return domain && !domain->isEmpty() && !domain->contains(u"-api", Qt::CaseInsensitive) &&
           !domain->contains(u"api-", Qt::CaseInsensitive);
}

} // namespace vossik

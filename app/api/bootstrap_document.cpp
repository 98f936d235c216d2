/*
 * Checks a JSON document member by member against a fixed shape and builds an AirportProfile from
 * what passed. Reading goes from the outside in: membersOf() copies the named members of an
 * object, the section functions check these copies and return a reduced section, and the reduced
 * config goes to AirportProfile::fromJson() as the last step. A failed requirement throws at once
 * with a dotted path as detail, so no half-checked profile comes out. httpsUrl() holds the rules
 * for links, name servers and origins alike; the two character tests below it serve texts and
 * airport identifiers too.
 */
#include "api/bootstrap_document.h"

#include "api/action_catalogue.h"
#include "foundation/failures.h"

#include <QUrl>
#include <cmath>

namespace vossik {

namespace {

// In bytes of UTF-8, not in characters. Entries of the DNS list have the same limit.
constexpr std::size_t longestUrl = 2048;
constexpr std::size_t longestList = 64;

[[noreturn]] void refuse(const std::string& detail) {
    throw ClientBootstrapException(ClientBootstrapFailure::schemaInvalid, QString::fromStdString(detail));
}

void require(bool condition, const std::string& detail) {
    if (!condition)
        refuse(detail);
}

bool isBetween(char16_t unit, char16_t first, char16_t last) {
    return unit >= first && unit <= last;
}

// Also what is invisible or turns the direction of writing.
bool isControl(QChar character) {
    // Judges one UTF-16 unit, so a character beyond U+FFFF comes as two surrogates, and neither
    // lies in these ranges. Tab and line feed are below 32: a text of several lines is refused as
    // well.
    const char16_t unit = character.unicode();
    return unit < 32 || isBetween(unit, 0x7F, 0x9F) || isBetween(unit, 0x200B, 0x200F) ||
           isBetween(unit, 0x2028, 0x202E) || isBetween(unit, 0x2060, 0x206F) || unit == 0xFEFF ||
           isBetween(unit, 0xFFF9, 0xFFFB);
}

// Tab, line breaks and U+2028 are missing here because isControl() has them. The two are apart
// since checkText() allows blanks within a name, while addresses and identifiers may have none.
bool isBlank(QChar character) {
    const char16_t unit = character.unicode();
    return unit == 0x20 || unit == 0x85 || unit == 0xA0 || unit == 0x1680 ||
           isBetween(unit, 0x2000, 0x200A) || unit == 0x202F || unit == 0x205F || unit == 0x3000;
}

bool isControlOrBlank(QChar character) {
    return isControl(character) || isBlank(character);
}

// What is left of the address has a host and neither a user, a query nor a fragment.
std::optional<QUrl> httpsUrl(const Json& address) {
    // The text has to be tested first: get_ref() throws on a value that is no string. An @ is
    // refused anywhere, also in a path, and so is a backslash, which browsers read as a slash.
    const std::optional<QString> text = textOf(&address);
    if (!text || text->isEmpty() || address.get_ref<const std::string&>().size() > longestUrl ||
        std::ranges::any_of(*text, isControlOrBlank) || text->contains(u'@') || text->contains(u'\\'))
        return std::nullopt;
    const QUrl url(*text); // as browsers take it: one odd link must not keep the client from its airport
    // QUrl turns the scheme into lower case, so HTTPS passes too. A lone question mark at the end
    // already counts as a query.
    if (!url.isValid() || url.scheme() != u"https" || url.host().isEmpty() || url.hasQuery() ||
        url.hasFragment())
        return std::nullopt;
    return url;
}

// Both limits are included and count bytes of UTF-8: a name of 100 Chinese characters has 300
// bytes and is too long for 256.
void checkText(const Json& value, const std::string& label, std::size_t shortest, std::size_t longest) {
    require(value.is_string(), label + ".type");
    const std::string& bytes = value.get_ref<const std::string&>();
    require(bytes.size() >= shortest && bytes.size() <= longest, label + ".length");
    require(std::ranges::none_of(QString::fromStdString(bytes), isControl), label + ".control");
}

// From 0 to 2147483647, so that the number fits into a signed 32-bit integer. A value that intOf()
// cannot read fails with the same detail.
void checkInteger(const Json& value, const std::string& label) {
    const std::optional<std::int64_t> number = intOf(&value);
    require(number && *number >= 0 && *number <= std::numeric_limits<std::int32_t>::max(), label + ".int");
}

// Looks at the number of entries alone; the caller checks each entry. Without a third argument an
// empty list passes.
void checkList(const Json& value, const std::string& label, std::size_t shortest = 0) {
    require(value.is_array(), label + ".type");
    require(value.size() >= shortest && value.size() <= longestList, label + ".items");
}

using Names = std::vector<const char*>;

// The named members alone.
Json membersOf(const Json& object, const std::string& label, const Names& required,
               const Names& optional = {}) {
    // Members that are not named are dropped without a failure, so a document with additional ones
    // still reads. A required one that is absent fails as "features.enable_payment.missing".
    require(object.is_object(), label + ".type");
    Json result = Json::object();
    for (const char* name : required) {
        const Json* value = member(object, name);
        require(value, label + "." + name + ".missing");
        result[name] = *value;
    }
    // An absent optional member stays absent. Look it up with member(): operator[] on a Json that
    // is not const would insert a null.
    for (const char* name : optional)
        if (const Json* value = member(object, name))
            result[name] = *value;
    return result;
}

// An entry with a scheme has to be HTTPS, so one with tls or udp is refused; it may have a path.
// Any other entry is taken as a bare server. The list may be empty.
void checkDnsList(const Json& servers) {
    const std::string label = "config.dns_list";
    checkList(servers, label);
    for (const Json& server : servers) {
        checkText(server, label, 1, longestUrl);
        const QString text = server.get<QString>();
        const bool isGood = text.contains(u"://") ? httpsUrl(server).has_value()
                                                  : std::ranges::none_of(text, [](QChar character) {
                                                        // Without these characters a bare entry can have no
                                                        // path, user, query or fragment. A colon is allowed,
                                                        // which leaves room for a port or an IPv6 address.
                                                        return isControlOrBlank(character) ||
                                                               QStringView(u"/\\@?#").contains(character);
                                                    });
        require(isGood, label + ".entry");
    }
}

// Returns the addresses in the form that httpsOrigin() gives them, in their order. One bad address
// fails the whole list, and so does an empty list. Duplicates stay.
Json originsOf(const Json& addresses, const std::string& label) {
    checkList(addresses, label, 1);
    Json origins = Json::array();
    for (const Json& address : addresses) {
        const std::optional<QString> origin = httpsOrigin(address);
        require(origin.has_value(), label + ".origin");
        origins.push_back(*origin);
    }
    return origins;
}

Json featuresOf(const Json& value) {
    // The same list copies the flags and checks their type, so a new flag has to be added here
    // only.
    const Names flags = {"enable_register", "enable_payment",   "enable_invite",
                         "enable_checkin",  "enable_transfer",  "email_verify",
                         "send_verify",     "recaptcha_enable", "cs_enabled"};
    Json features = membersOf(value, "features", flags);
    features.update(
        membersOf(value, "features", {"max_devices", "recaptcha_site_key"}, {"latency_multiplier"}));
    for (const char* flag : flags)
        require(features[flag].is_boolean(), std::string("features.") + flag + ".type");
    checkInteger(features["max_devices"], "features.max_devices");
    // The key has to be present but may be null or an empty text.
    if (const Json& siteKey = features["recaptcha_site_key"]; !siteKey.is_null())
        checkText(siteKey, "features.recaptcha_site_key", 0, 512);
    if (const Json* multiplier = member(features, "latency_multiplier")) {
        // What is no number becomes 0, which the range below refuses: one requirement covers type
        // and range. 1.5 passes; 0, -1 and the text "2" do not.
        const double number = multiplier->is_number() ? multiplier->get<double>() : 0;
        require(std::isfinite(number) && number > 0 && number <= 1'000'000, "features.latency_multiplier");
    }
    return features;
}

// Takes "#1A2B3C", but neither "#1a2b3c" nor the short "#FFF". The search starts at 1, behind the
// number sign.
bool isColor(const Json& value) {
    if (!value.is_string())
        return false;
    const std::string& text = value.get_ref<const std::string&>();
    return text.size() == 7 && text.front() == '#' &&
           text.find_first_not_of("0123456789ABCDEF", 1) == std::string::npos;
}

Json brandingOf(const Json& value) {
    const Names texts = {"theme_version", "app_name", "button_style", "home_layout"};
    const Names colors = {
        "primary_color",      "secondary_color",      "accent_color",         "gradient_start",
        "gradient_end",       "light_canvas_color",   "light_surface_color",  "light_surface_raised_color",
        "light_border_color", "surface_color",        "card_color",           "sidebar_color",
        "text_primary_color", "text_secondary_color", "success_color",        "warning_color",
        "error_color",        "latency_low_color",    "latency_medium_color", "latency_high_color"};
    const Names links = {"logo_url",    "help_url",    "terms_url",   "privacy_url",
                         "support_url", "website_url", "telegram_url"};
    // All three groups are required. Only the links may be null, and a colour that is absent fails
    // before any value is looked at.
    Json branding = membersOf(value, "branding", texts);
    branding.update(membersOf(value, "branding", colors));
    branding.update(membersOf(value, "branding", links));
    require(intOf(&branding["theme_version"]) == 1, "branding.theme_version");
    checkText(branding["app_name"], "branding.app_name", 1, 256);
    checkText(branding["button_style"], "branding.button_style", 0, 64);
    checkText(branding["home_layout"], "branding.home_layout", 0, 64);
    for (const char* name : colors)
        require(isColor(branding[name]), std::string("branding.") + name);
    for (const char* name : links)
        require(branding[name].is_null() || httpsUrl(branding[name]),
                std::string("branding.") + name + ".url");
    return branding;
}

Json subscriptionOf(const Json& value) {
    Json subscription = membersOf(value, "subscription", {"update_interval", "formats", "auto_update"});
    checkInteger(subscription["update_interval"], "subscription.update_interval");
    checkList(subscription["formats"], "subscription.formats");
    // An unknown format is dropped, yet its entry must be a proper text: ["clash", "other"]
    // becomes ["clash"], while ["clash", 5] fails. The result may be empty.
    Json known = Json::array();
    for (const Json& format : subscription["formats"]) {
        checkText(format, "subscription.formats.entry", 1, 64);
        if (format == "clash" || format == "v2ray" || format == "singbox")
            known.push_back(format);
    }
    subscription["formats"] = std::move(known);
    require(subscription["auto_update"].is_boolean(), "subscription.auto_update.type");
    return subscription;
}

// Form comes before equality, so a malformed identifier is a wrong schema, and only a well-formed
// one of another airport is a scope mismatch.
void checkIdentity(const Json& serviceId, const QString& airportId) {
    checkText(serviceId, "config.service_id", 1, 256);
    const QString text = serviceId.get<QString>();
    require(isAirportScope(text), "config.service_id.scope");
    if (text != airportId)
        throw ClientBootstrapException(ClientBootstrapFailure::scopeMismatch);
}

} // namespace

bool isAirportScope(QStringView airportId) {
    // The limit of 256 counts bytes of UTF-8. A slash is allowed, so whoever puts the identifier
    // into a path has to encode it.
    return !airportId.isEmpty() && airportId.toUtf8().size() <= 256 &&
           std::ranges::none_of(airportId, isControlOrBlank) && !airportId.contains(u'\\');
}

std::optional<QString> httpsOrigin(const Json& address) {
    std::optional<QUrl> url = httpsUrl(address);
    if (!url || (!url->path().isEmpty() && url->path() != u"/"))
        return std::nullopt;
    // Removes the lone slash, and the default port goes below. Spellings of one origin thus become
    // the same text and can be compared as such.
    url->setPath({});
    if (url->port() == 443)
        url->setPort(-1);
    return url->toString(QUrl::FullyEncoded);
}

AirportProfile readBootstrapDocument(const Json& document, const QString& airportId) {
    // membersOf() has made sure that these members exist. That matters for the lookups below,
    // since operator[] on a const Json must not be asked for an absent key.
    const Json root = membersOf(document, "root", {"api_version", "schema", "config", "links"});
    require(root["api_version"] == "v3", "root.api_version");
    require(root["schema"] == "client-bootstrap@1", "root.schema");
    const Json links = membersOf(root["links"], "links", {"client_contract"});
    require(links["client_contract"] == std::string(apiPath::contract), "links.client_contract");

    // Not const: the sections are replaced below by their checked and reduced forms.
    Json config =
        membersOf(root["config"], "config",
                  {"service_id", "service_name", "panel_type", "invite_domain", "dns_list", "api_domains",
                   "bootstrap_domains", "features", "branding", "subscription", "announcement"});
    // Comes before the other values, so that a document of another airport is reported as a
    // mismatch and not as a fault in one of its sections.
    checkIdentity(config["service_id"], airportId);
    checkText(config["service_name"], "config.service_name", 1, 256);
    if (const Json& panelType = config["panel_type"]; !panelType.is_null())
        checkText(panelType, "config.panel_type", 0, 64);
    const Json& inviteDomain = config["invite_domain"];
    require(inviteDomain.is_null() || httpsUrl(inviteDomain), "config.invite_domain.url");
    checkDnsList(config["dns_list"]);
    config["api_domains"] = originsOf(config["api_domains"], "config.api_domains");
    config["bootstrap_domains"] = originsOf(config["bootstrap_domains"], "config.bootstrap_domains");
    config["features"] = featuresOf(config["features"]);
    config["branding"] = brandingOf(config["branding"]);
    config["subscription"] = subscriptionOf(config["subscription"]);
    // Has to be present and null; any content makes the document fail.
    require(config["announcement"].is_null(), "config.announcement");
    return AirportProfile::fromJson(config);
}

} // namespace vossik

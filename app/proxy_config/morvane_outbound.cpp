#include "proxy_config/morvane_outbound.h"

#include "base/text.h"
#include "proxy_config/node_settings.h"
#include "proxy_config/socket_options.h"
#include "proxy_config/stream_settings.h"

namespace vossik {

namespace {

struct PersonaField {
    std::initializer_list<std::string_view> names; // the primary name first
    bool isText;
};

const PersonaField personaFields[] = {
    {{"coverTraffic", "cover_traffic", "cover-traffic"}, true},
    {{"domainType", "domain_type", "domain-type"}, true},
    {{"recommendedDomainType", "recommended_domain_type", "recommended-domain-type"}, true},
    {{"siteProfile", "site_profile", "site-profile"}, true},
    {{"persona"}, true},
    {{"keyQueryPath", "key_query_path", "key-query-path"}, true},
    {{"coverRoutes", "cover_routes", "cover-routes"}, false},
    {{"generatedRuntimePaths", "generated_runtime_paths", "generated-runtime-paths"}, false},
    {{"personaPackId", "persona_pack_id", "persona-pack-id"}, true},
    {{"personaPack", "persona_pack", "persona-pack"}, false},
    {{"fragment", "fragmentOpt", "fragment_opt"}, false},
    {{"race"}, false},
    {{"keyQuery", "key_query"}, false},
    {{"udpAssociation", "udp_association", "udp-association"}, false},
};

} // namespace

Json buildMorvaneOutbound(const ServerNode& node) {
    const Json& settings = node.settings();
    Json outbound;
    outbound["c"] = "morvane";
    Json& server = outbound["s"];
    server["address"] = node.server();
    server["port"] = node.port();
    server["password"] = node.credential().value_or(QString());
    putPresent(server, "serverName", member(settings, "sni"));
    putGiven(server, "templateId", readTemplateId(settings));
    putPresent(server, "ticket", member(settings, "ticket"));
    const Json* profile = firstMember(settings, {"h2ProfileSpec", "h2_profile_spec", "h2-profile-spec"});
    if (profile && profile->is_structured())
        server["h2ProfileSpec"] = *profile;

    Json stream;
    stream["n"] = "tcp";
    if (textSetting(settings, "security") == u"none")
        stream["sc"] = "none";
    else
        putSecurity(stream, node, QStringLiteral("morvane"));
    putGiven(stream, "so", readMorvaneSocketOptions(settings));
    putGiven(stream, "morvane", buildMorvaneSection(settings));
    outbound["ss"] = stream;
    return outbound;
}

const Json* findMorvaneSection(const Json& settings) {
    if (const Json* own = firstMap(settings, {"morvane"}))
        return own;
    const Json* stream = firstMap(settings, {"streamSettings", "ss"});
    const Json* section = stream ? firstMap(*stream, {"morvane"}) : nullptr;
    if (section)
        return section;
    const Json* kept = firstMap(settings, {"_tolvenar_streamSettings"});
    return kept ? firstMap(*kept, {"morvane"}) : nullptr;
}

std::optional<QString> readTemplateId(const Json& settings) {
    const Json none = Json::object();
    const auto orNone = [&](const Json* map) -> const Json& { return map ? *map : none; };
    const Json& section = orNone(findMorvaneSection(settings));
    for (const Json* map : {&settings, &section}) {
        if (auto id =
                unlessEmpty(asText(firstMember(*map, {"templateId", "template-id", "template_id", "tid"}))))
            return id;
    }
    const auto packNames = {std::string_view("personaPack"), std::string_view("persona-pack"),
                            std::string_view("persona_pack")};
    const Json* stored = firstMember(section, packNames);
    const Json& pack = orNone(asStringMap(stored ? stored : firstMember(settings, packNames)));
    const Json& packTemplate = orNone(asStringMap(member(pack, "template")));
    const auto idNames = {std::string_view("templateId"), std::string_view("template-id"),
                          std::string_view("template_id")};
    const Json* id = firstMember(packTemplate, idNames);
    return unlessEmpty(asText(id ? id : firstMember(pack, idNames)));
}

Json readPersonaFields(const Json& settings) {
    const Json* section = findMorvaneSection(settings);
    Json fields = Json::object();
    for (const PersonaField& field : personaFields) {
        const Json* value = firstMember(settings, field.names);
        if (!value && section)
            value = firstMember(*section, field.names);
        if (field.isText)
            putFilled(fields, *field.names.begin(), asText(value));
        else if (!isBlankValue(value))
            putPresent(fields, *field.names.begin(), value);
    }
    if (!fields.contains("fragment")) {
        auto fragment = readFragmentOptions(findSockoptMap(settings));
        if (!fragment && section)
            fragment = readFragmentOptions(findSockoptMap(*section));
        putGiven(fields, "fragment", fragment);
    }
    putGiven(fields, "templateId", readTemplateId(settings));
    return fields;
}

std::optional<Json> buildMorvaneSection(const Json& settings) {
    const Json* stored = findMorvaneSection(settings);
    Json section = stored ? *stored : Json::object();
    // The template id stands beside the server's address.
    Json fields = readPersonaFields(settings);
    fields.erase("templateId");
    for (const auto& [name, value] : fields.items())
        section[name] = value;
    if (section.empty())
        return std::nullopt;
    return section;
}

} // namespace vossik

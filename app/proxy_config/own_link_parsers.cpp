#include "proxy_config/own_link_parsers.h"

#include "base/error.h"
#include "proxy_config/morvane_outbound.h"
#include "proxy_config/node_settings.h"
#include "proxy_config/share_link.h"

namespace vossik {

namespace {

// How many handshakes may race; none when any part of it is wrong.
std::optional<Json> readRaceOption(const std::optional<Json>& value) {
    const Json* enabled = value ? member(*value, "enabled") : nullptr;
    const Json* count = value ? member(*value, "count") : nullptr;
    const auto number = intOf(count);
    if ((!enabled && !count) || (enabled && !enabled->is_boolean()) ||
        (count && (!number || *number < 1 || *number > 8)))
        return std::nullopt;
    Json race = Json::object();
    putPresent(race, "enabled", enabled);
    putPresent(race, "count", count);
    return race;
}

// A JSON list, or texts between commas.
std::optional<QStringList> readPathList(const ShareLink& link, ShareLink::Names names) {
    const auto list = link.json(names);
    return listedTexts(list && list->is_array() ? &*list : link.find(names));
}

std::optional<Json> structuredJson(const ShareLink& link, ShareLink::Names names) {
    auto value = link.json(names);
    if (value && !value->is_structured())
        value.reset();
    return value;
}

QString textOrNull(const Json* value) {
    return value ? textForm(*value) : QStringLiteral("null");
}

} // namespace

std::optional<ServerNode> fromLinkMorvane(const QString& text) {
    auto link = ShareLink::parse(text, u"morvane://", 443);
    if (!link)
        return std::nullopt;
    Json& settings = link->settings;
    settings["password"] = link->user();
    link->putServer();
    settings["security"] = link->textOr({"security"}, QStringLiteral("tls"));
    putFilled(settings, "sni",
              link->textOr({"sni", "serverName", "servername", "peer", "host"}, link->host()));
    link->putFilled({"alpn"});
    link->putFilled("fp", {"fp", "client-fingerprint"});
    link->putAny({"pbk", "sid", "spx"});
    link->putFlag("allowInsecure", {"insecure", "allowInsecure", "allow_insecure"});

    const auto personaPack = structuredJson(*link, {"personaPack", "persona-pack", "persona_pack"});
    link->putFilled("templateId", {"templateId", "template-id", "tid"});
    if (personaPack && !settings.contains("templateId"))
        putGiven(settings, "templateId", readTemplateId({{"personaPack", *personaPack}}));
    link->putFilled("templateSource", {"templateSource", "template-source"});
    link->putAny({"ticket"});
    putGiven(settings, "h2ProfileSpec",
             structuredJson(*link, {"h2ProfileSpec", "h2_profile_spec", "h2-profile-spec"}));
    link->putFlag("cnReachable", {"cnReachable", "cn-reachable"});
    link->putFlag("udpAssociation", {"udpAssociation", "udp-association", "udp_association", "udp_assoc"});
    link->putAny({"domainType"});
    link->putFilled("recommendedDomainType",
                    {"recommendedDomainType", "recommended-domain-type", "recommended_domain_type"});
    link->putFilled("siteProfile", {"siteProfile", "site-profile", "site_profile"});
    link->putFilled({"persona"});
    link->putFilled("keyQueryPath", {"keyQueryPath", "key-query-path", "key_query_path"});
    link->putFilled("coverTraffic", {"coverTraffic", "cover-traffic", "cover_traffic"});
    if (const auto routes = link->json({"coverRoutes", "cover-routes", "cover_routes"});
        routes && routes->is_array())
        settings["coverRoutes"] = *routes;
    putGiven(
        settings, "generatedRuntimePaths",
        readPathList(*link, {"generatedRuntimePaths", "generated-runtime-paths", "generated_runtime_paths"}));
    link->putFilled("personaPackId", {"personaPackId", "persona-pack-id", "persona_pack_id"});
    putGiven(settings, "personaPack", personaPack);
    putGiven(settings, "race", readRaceOption(link->json({"race"})));
    link->putDialling();

    ServerNodeFields fields = link->fields(QStringLiteral("morvane"));
    fields.network = link->textOr({"type", "network"}, QStringLiteral("tcp"));
    return ServerNode(std::move(fields));
}

std::optional<ServerNode> fromLinkTarrick(const QString& link, const LogLine& print) {
    const QString scheme = QStringLiteral("tarrick://");
    if (!link.startsWith(scheme))
        return std::nullopt;
    const auto refuse = [&print](const QString& why) {
        print(QStringLiteral("[ServerNode] fromLinkTarrick: ") + why);
        return std::nullopt;
    };
    const QString payload = link.section(u'#', 0, 0).mid(scheme.size());
    if (payload.isEmpty())
        return refuse(QStringLiteral("empty payload"));
    QString text;
    try {
        text = decodeBase64Text(payload);
    } catch (const FormatError& error) {
        return refuse(QStringLiteral("base64 decode failed: ") + error.message());
    }
    Json root;
    try {
        root = parseJsonOrThrow(text.toUtf8(), nodeJsonLimits);
    } catch (const FormatError& error) {
        return refuse(QStringLiteral("JSON decode failed: ") + error.message());
    }
    if (!root.is_object())
        return refuse(
            QStringLiteral("JSON root is %1, expected Map").arg(QString::fromLatin1(root.type_name())));

    const Json none = Json::object();
    const auto mapIn = [](const Json* map, std::string_view name) {
        return map ? asStringMap(member(*map, name)) : nullptr;
    };
    const Json* stored = mapIn(&root, "settings");
    const Json* storedEndpoint = mapIn(stored, "endpoint");
    const Json& endpoint = storedEndpoint ? *storedEndpoint : none;
    const Json* domain = member(endpoint, "domain");
    const Json* ip = member(endpoint, "ip");
    QString server = asText(domain).value_or(QString());
    if (server.isEmpty())
        server = asText(ip).value_or(QString());
    const Json* storedPort = member(endpoint, "port");
    const std::int64_t port =
        storedPort && !storedPort->is_number_float() ? asInt(storedPort).value_or(0) : 0;
    if (server.isEmpty() || port == 0)
        return refuse(
            QStringLiteral("missing endpoint.domain/ip or port (got domain=\"%1\", ip=\"%2\", port=%3)")
                .arg(textOrNull(domain), textOrNull(ip), QString::number(port)));

    const QString tag = asText(member(root, "tag")).value_or(QString());
    Json settings = Json::object();
    putFilled(settings, "tag", tag);
    settings["protocol"] = "tarrick";
    for (const char* name : {"tls", "tarrick"})
        putPresent(settings, name, mapIn(stored, name));
    settings["endpoint"] = endpoint;
    return ServerNode(
        {.name = tag.isEmpty() ? nameFromFragment(link.section(u'#', 1), QStringLiteral("tarrick")) : tag,
         .server = server,
         .port = port,
         .type = QStringLiteral("tarrick"),
         .credential = QString(),
         .network = QStringLiteral("tcp"),
         .settings = std::move(settings),
         .tvCaps = ServerNode::normaliseTvCaps(member(root, "tvCaps"))});
}

} // namespace vossik

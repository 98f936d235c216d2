#include "proxy_config/proxy_config.h"

#include "base/async/worker.h"
#include "base/text.h"
#include "proxy_config/dns_section.h"
#include "proxy_config/node_settings.h"

#include <set>

namespace vossik {

namespace {

Json policySection() {
    return Json::parse(
        R"({"ls":{"0":{"hs":4,"ci":300,"uo":5,"dlo":5,"bs":64}},"sy":{"su":false,"sd":false}})");
}

// A document of the service; one without `mark` is only the content, and gets a version of its own.
void putDocument(Json& configuration, const char* name, const std::optional<QString>& text, const char* mark,
                 const char* content, std::chrono::sys_seconds now) {
    auto document = parseJson(text.value_or(QString()));
    if (!document || !document->is_object())
        return;
    if (member(*document, mark)) {
        configuration[name] = std::move(*document);
    } else {
        configuration[name]["version"] = now.time_since_epoch().count();
        configuration[name][content] = std::move(*document);
    }
}

std::optional<QString> tagIn(const Json& map, std::string_view name) {
    return unlessEmpty(textOf(member(map, name)));
}

} // namespace

ProxyConfig::ProxyConfig(Services services)
    : m_services(std::move(services)) {}

Task<QString> ProxyConfig::build(ProxyConfigRequest request) const {
    Surroundings surroundings{.apiDnsServers = apiDnsServers(),
                              .now = std::chrono::floor<std::chrono::seconds>(m_services.clock.now()),
                              .log = m_services.log,
                              .print = m_services.print};
    return onWorker([request = std::move(request), surroundings = std::move(surroundings)] {
        return jsonText(assemble(request, surroundings));
    });
}

QStringList ProxyConfig::apiDnsServers() const {
    const QStringList custom = m_services.customDnsServers();
    return custom.isEmpty() ? m_services.airportDnsServers() : custom;
}

Json ProxyConfig::assemble(const ProxyConfigRequest& request, const Surroundings& surroundings) {
    Json configuration = Json::object();
    // An object that grows copies its members, and the rules are many.
    configuration.get_ref<Json::object_t&>().reserve(16);
    configuration["L"]["lv"] = "warning";
    configuration["D"] =
        buildDns(request.allowIntranetDns, surroundings.apiDnsServers, request.routing, surroundings.print);
    configuration["I"] = buildInbounds(request.inbounds);
    configuration["O"] = buildOutboundList(request.node, request.chainExitNode);
    configuration["R"] = buildRouting(request.routing, request.chainExitNode.has_value(), surroundings.log);
    configuration["P"] = policySection();
    if (!request.connectionSessionId.isEmpty())
        configuration["observability"]["connection_session_id"] = request.connectionSessionId;
    putDocument(configuration, "h2_profiles", request.h2ProfilesDocument, "version", "profiles",
                surroundings.now);
    putDocument(configuration, "tls_clienthello_specs", request.tlsClientHelloSpecsDocument, "specs", "specs",
                surroundings.now);
    checkOutboundTags(configuration);
    return configuration;
}

void ProxyConfig::checkOutboundTags(const Json& configuration) {
    const Json* outbounds = member(configuration, "O");
    const Json* routing = asStringMap(member(configuration, "R"));
    if (!outbounds || !outbounds->is_array() || !routing)
        return;
    std::set<QString> tags;
    for (const Json& outbound : *outbounds) {
        auto tag = tagIn(outbound, "t");
        if (!tag)
            tag = tagIn(outbound, "c");
        if (tag)
            tags.insert(*tag);
    }
    const auto check = [&tags](const QString& place, const std::optional<QString>& tag,
                               const QString& consequence) {
        if (!tag || tags.contains(*tag))
            return;
        const QStringList known(tags.begin(), tags.end());
        throw StateError(QStringLiteral("[ProxyConfig] routing.%1=\"%2\" references an outbound that is NOT "
                                        "registered in outbounds[]. Known tags: [%3]. %4")
                             .arg(place, *tag, known.join(QStringLiteral(", ")), consequence));
    };
    if (const Json* rules = member(*routing, "rl"); rules && rules->is_array()) {
        for (std::size_t i = 0; i < rules->size(); ++i)
            check(QStringLiteral("rules[%1].outboundTag").arg(i), tagIn((*rules)[i], "ot"),
                  QStringLiteral("The core would fail every request that this rule dispatches; the tag was "
                                 "changed on one side only."));
    }
    check(QStringLiteral("fallbackTag"), tagIn(*routing, "fallbackTag"),
          QStringLiteral("Traffic that no rule matches leaves through this outbound, so every such request "
                         "would fail."));
}

} // namespace vossik

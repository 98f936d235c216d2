#include "proxy_config/service_documents.h"

#include "base/text.h"

namespace vossik {

namespace {

std::optional<QString> profileDocument(const Json& configuration, const char* name, const char* camelName) {
    const Json* const value = firstMember(configuration, {name, camelName});
    if (!value || value->empty())
        return std::nullopt;
    if (value->is_object())
        return jsonText(*value);
    const QString text = trimmed(textOf(value).value_or(QString()));
    return text.isEmpty() || text == QStringLiteral("{}") ? std::nullopt : std::optional(text);
}

} // namespace

std::optional<QString> tlsClientHelloSpecs(const Json& serviceConfiguration) {
    return profileDocument(serviceConfiguration, "tls_clienthello_specs", "tlsClientHelloSpecs");
}

std::optional<QString> h2Profiles(const Json& serviceConfiguration) {
    return profileDocument(serviceConfiguration, "h2_profiles", "h2Profiles");
}

std::optional<QString> kestrilConfigOf(const Json& serviceConfiguration) {
    const Json* configuration =
        firstMember(serviceConfiguration, {"kestril", "kestril_config", "kestril_config_json"});
    if (!configuration)
        return std::nullopt;
    return unlessEmpty(configuration->is_string() ? trimmed(*textOf(configuration))
                                                  : jsonText(*configuration));
}

} // namespace vossik

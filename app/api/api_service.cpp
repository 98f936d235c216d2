#include "api/api_service.h"

namespace vossik {

ApiService::ApiService(Services services)
    : m_services(std::move(services)) {}

Task<Json> ApiService::request(QString action, Json parameters, AcceptAnswer accept) {
    return requestFor({}, std::move(action), std::move(parameters), std::move(accept));
}

Task<Json> ApiService::requestFor(QString occasion, QString action, Json parameters, AcceptAnswer accept) {
    if (m_services.airportService.transportMode() != ClientBootstrapTransportMode::v3Required)
        throw ProviderV3ContractIncompatibility(QStringLiteral("client_transport_mode_invalid"));
    RequestScope scope(m_services.session, m_services.airport);
    // The first request of a start may come before the airport is known, and waits for it.
    if (!m_services.airport.serviceOrigin()) {
        co_await m_services.airportService.ensureConfig();
        scope.ensureCurrent();
        scope = RequestScope(m_services.session, m_services.airport);
    }
    const ActionDescriptor* descriptor = actionDescriptor(key(action));
    if (descriptor && descriptor->isRead())
        co_return co_await read(*descriptor, std::move(parameters), scope);
    if (!descriptor || !descriptor->isMutation())
        throw ProviderV3ContractIncompatibility(QStringLiteral("client_v3_action_unsupported"));
    Json decided = co_await decision();
    scope.ensureCurrent();
    co_return co_await m_services.mutations.send(std::move(action), std::move(parameters), scope,
                                                 std::move(decided), std::move(accept), std::move(occasion));
}

Task<Json> ApiService::read(ActionDescriptor descriptor, Json parameters, RequestScope scope) {
    const QString action = QString::fromLatin1(descriptor.action);
    const std::optional<QString> token = co_await m_services.sessionToken();
    scope.ensureCurrent();
    Json request = EncryptedHttpClient::requestFor(action, std::move(parameters));
    if (descriptor.tellsGeoCapabilities)
        request["geo_caps"] = m_services.geoCapabilities();
    request["s"] = token ? Json(*token) : Json();
    request["t"] = unixSeconds(m_services.clock.now());
    const ProviderSelection::AnswerCheck check = co_await m_services.selection.answerCheck(action);
    Json answer = co_await m_services.client.query(
        EncryptedHttpClient::Call{.path = QString::fromLatin1(descriptor.path()),
                                  .request = std::move(request),
                                  .scope = scope,
                                  .isRepeatable = true,
                                  .check = check});
    const auto data = answer.find("d");
    co_return data != answer.end() && data->is_object() ? std::move(*data) : Json::object();
}

Task<Json> ApiService::decision() {
    const std::optional<AirportProfile>& profile = m_services.airport.current();
    if (profile && !profile->providerApiSelection)
        co_await m_services.airportService.ensureContract();
    if (profile && profile->providerApiSelection)
        co_return *profile->providerApiSelection;
    const std::optional<Json> contract = profile ? profile->providerV3Contract : std::nullopt;
    const QString airportId = m_services.airport.effectiveAirportId();
    co_return co_await m_services.selection.decide(contract, airportId, co_await m_services.deviceId());
}

} // namespace vossik

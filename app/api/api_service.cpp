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
    co_return co_await m_services.mutations.sendClientMutation(std::move(action), std::move(parameters),
                                                               scope, std::move(decided), std::move(accept),
                                                               std::move(occasion));
}

Task<Json> ApiService::read(ActionDescriptor descriptor, Json parameters, RequestScope scope,
                            ProviderSelection::FallbackCheck isExpected) {
    Json request = co_await requestWith(descriptor, std::move(parameters), true);
    scope.ensureCurrent();
    const ProviderSelection::AnswerCheck check =
        co_await m_services.selection.answerCheck(QString::fromLatin1(descriptor.action));
    co_return co_await send({.path = QString::fromLatin1(descriptor.path()),
                             .request = std::move(request),
                             .scope = scope,
                             .isRepeatable = true,
                             .check = check,
                             .isExpected = std::move(isExpected)});
}

Task<Json> ApiService::requestWith(ActionDescriptor descriptor, Json parameters, bool namesSession) {
    const std::optional<QString> token = namesSession ? co_await m_services.sessionToken() : std::nullopt;
    Json request =
        EncryptedHttpClient::requestFor(QString::fromLatin1(descriptor.action), std::move(parameters));
    if (descriptor.tellsGeoCapabilities)
        request["geo_caps"] = m_services.geoCapabilities();
    request["s"] = token ? Json(*token) : Json();
    request["t"] = unixSeconds(m_services.clock.now());
    co_return request;
}

// Gives the answer's data.
Task<Json> ApiService::send(EncryptedHttpClient::Call call) {
    Json answer = co_await m_services.client.query(std::move(call));
    const auto data = answer.find("d");
    co_return data != answer.end() && data->is_object() ? std::move(*data) : Json::object();
}

Task<Json> ApiService::decision() {
    const std::optional<AirportProfile>& profile = m_services.airport.current();
    if (profile)
        co_await m_services.airportService.ensureContract();
    if (profile && profile->providerApiSelection)
        co_return *profile->providerApiSelection;
    const std::optional<Json> contract = profile ? profile->providerV3Contract : std::nullopt;
    const QString airportId = m_services.airport.effectiveAirportId();
    co_return co_await m_services.selection.providerV3Decision(contract, airportId,
                                                               co_await m_services.deviceId());
}

} // namespace vossik

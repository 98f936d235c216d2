#include "api/legacy/legacy_api_service.h"

namespace vossik {

namespace {

[[noreturn]] void refuse(const char* reason) {
    throw ProviderV3ContractIncompatibility(QLatin1StringView(reason));
}

// Whether the airport's contract, as the core has read it for this installation, takes the action as a read.
bool isReadByContract(const Json& decided, const ActionDescriptor& descriptor, const QString& airportId,
                      const QString& installationId) {
    const std::optional<QString> decision = textOf(member(decided, "decision"));
    if (decision == u"blocked")
        throw ProviderV3ContractIncompatibility(
            textOf(member(decided, "reason_code")).value_or(QStringLiteral("provider_v3_blocked")));
    if (decision != u"use_v3")
        return false;
    if (airportId.isEmpty() || installationId.isEmpty() ||
        textOf(member(decided, "_client_airport_id")) != airportId ||
        textOf(member(decided, "_client_installation_id")) != installationId)
        refuse("provider_v3_selection_scope_mismatch");
    if (intOf(member(decided, "core_abi_version")) != 2 || !hasContractPaths(decided))
        refuse("provider_v3_persisted_selection_invalid");
    const Json* actions = member(decided, "authenticated_read_actions");
    return descriptor.isRead() && actions && actions->is_array() &&
           std::ranges::find(*actions, Json(std::string(descriptor.action))) != actions->end();
}

// Whether a second try at another address does no harm although the first may have arrived.
bool isRepeatable(const ActionDescriptor& descriptor) {
    return descriptor.effectClass != EffectClass::effect && descriptor.action != "auth.register";
}

} // namespace

Task<Json> LegacyApiService::requestFor(QString occasion, QString action, Json parameters,
                                        AcceptAnswer accept) {
    const RequestScope scope(m_services.session, m_services.airport);
    const ActionDescriptor* descriptor = actionDescriptor(key(action));
    if (!descriptor)
        refuse("client_v3_action_unsupported");
    const Json decided = co_await decision();
    const QString installationId = co_await m_services.deviceId();
    scope.ensureCurrent();
    // The new contract has a road of their own for pictures, which takes no messages.
    const bool isPicture = descriptor->path() == apiPath::customerServiceImage;
    if (descriptor->isMutation() && !isPicture && isIdentityMutationAdvertised(decided, action))
        co_return co_await m_services.mutations.sendClientMutation(
            std::move(action), std::move(parameters), scope, decided, std::move(accept), std::move(occasion));
    if (isReadByContract(decided, *descriptor, scope.airportId(), installationId))
        co_return co_await readByContract(decided, *descriptor, std::move(parameters), scope);
    const Json data = co_await ask(*descriptor, std::move(parameters), scope);
    if (accept)
        co_await accept(data);
    co_return data;
}

Task<Json> LegacyApiService::readByContract(Json decided, ActionDescriptor descriptor, Json parameters,
                                            RequestScope scope) {
    const bool mayFallBack = boolOf(member(decided, "v2_fallback_allowed")) == true;
    const ProviderSelection::FallbackCheck isUnknown =
        mayFallBack ? co_await m_services.selection.fallbackCheck(QString::fromLatin1(descriptor.action))
                    : [](int, const QByteArray&) { return false; };
    try {
        co_return co_await read(descriptor, parameters, scope, isUnknown);
    } catch (const EncryptedHttpException& failure) {
        if (!failure.httpStatus || !failure.httpBody ||
            !isUnknown(*failure.httpStatus, failure.httpBody->toUtf8()))
            throw;
    }
    scope.ensureCurrent();
    co_return co_await ask(descriptor, std::move(parameters), scope);
}

Task<Json> LegacyApiService::ask(ActionDescriptor descriptor, Json parameters, RequestScope scope) {
    Json request = co_await requestWith(descriptor, std::move(parameters), descriptor.namesLegacySession());
    scope.ensureCurrent();
    co_return co_await send({.path = QString::fromLatin1(apiPath::legacyQuery),
                             .request = std::move(request),
                             .scope = scope,
                             .isRepeatable = isRepeatable(descriptor)});
}

} // namespace vossik

#include "tunnel/egress/egress_core_client.h"

#include <map>

namespace vossik {

namespace {

constexpr char contract[] = "host_replay@1";

[[noreturn]] void refuse(const char* message) {
    throw FormatError(QString::fromLatin1(message));
}

void demand(bool isRight, const char* message) {
    if (!isRight)
        refuse(message);
}

void demandKeys(const Json& value, std::initializer_list<std::string_view> keys) {
    demand(hasExactly(value, keys), "egress management fields do not match schema");
}

bool is(const Json& object, const char* key, const Json& value) {
    const Json* found = member(object, key);
    return found && *found == value;
}

std::int64_t readGeneration(const Json& result) {
    const std::optional<std::int64_t> generation = generationOf(member(result, "generation_id"));
    demand(generation.has_value(), "invalid egress generation_id");
    return *generation;
}

QString readFingerprint(const Json& result) {
    const std::optional<QString> fingerprint = textOf(member(result, "config_fingerprint"));
    demand(isDigest(fingerprint, QLatin1StringView("hmac-sha256:")), "invalid egress config_fingerprint");
    return *fingerprint;
}

// The result within the answer, or the core's refusal thrown.
Json resultOf(const std::optional<Json>& answer) {
    static const QStringList codes = {
        QStringLiteral("invalid_request"),      QStringLiteral("invalid_lifecycle"),
        QStringLiteral("scope_mismatch"),       QStringLiteral("unsupported_protocol_scope"),
        QStringLiteral("recovery_required"),    QStringLiteral("not_armed"),
        QStringLiteral("fingerprint_mismatch"), QStringLiteral("generation_mismatch"),
        QStringLiteral("persistence_failed"),   QStringLiteral("data_plane_unavailable"),
        QStringLiteral("internal_error")};
    demand(answer.has_value(), "egress management response must be an object");
    if (is(*answer, "ok", false)) {
        demandKeys(*answer, {"ok", "error_code", "error"});
        const QString code = textOf(member(*answer, "error_code")).value_or(QString());
        demand(codes.contains(code) && textOf(member(*answer, "error")), "invalid egress management error");
        throw EgressManagementError(code);
    }
    demand(hasExactly(*answer, {"ok", "result"}) && is(*answer, "ok", true) &&
               member(*answer, "result")->is_object(),
           "invalid egress management success envelope");
    return *member(*answer, "result");
}

bool isSilent(const Json* error) {
    return textOf(error).value_or(QString()).trimmed().isEmpty();
}

} // namespace

bool EgressCoreClient::hasHostReplayAbi() const {
    if (!m_core.isLoaded())
        return false;
    const auto capability = m_core.functions().vlk_transactional_egress_build_capability_v1;
    return capability && capability() == 1;
}

bool EgressCoreClient::supportsConnectionSession() const {
    const auto version = m_core.functions().vlk_transactional_egress_connection_session_v1;
    return version && version() == 1;
}

Task<std::optional<Json>> EgressCoreClient::invoke(const char* function, std::optional<QString> request,
                                                   std::chrono::seconds limit) {
    if (!hasHostReplayAbi())
        co_return std::nullopt;
    co_return co_await answerWithin(limit, m_clock, m_core.readJsonOnWorker(function, std::move(request)));
}

Task<Json> EgressCoreClient::manage(const char* function, std::optional<QString> request) {
    co_return resultOf(co_await invoke(function, std::move(request)));
}

Task<> EgressCoreClient::configure(QString scopeId) {
    const Json result = co_await manage("vlk_transactional_egress_configure",
                                        jsonText({{"schema_version", 1},
                                                  {"contract", contract},
                                                  {"scope_id", scopeId},
                                                  {"protocol_scope", egressProtocolScope},
                                                  {"preflight_profile", "operator_default@1"}}));
    demandKeys(result, {"status", "contract", "protocol_scope", "switch_ready", "recovery_required"});
    demand(is(result, "status", "configured") && is(result, "contract", contract) &&
               is(result, "protocol_scope", egressProtocolScope) && boolOf(member(result, "switch_ready")) &&
               boolOf(member(result, "recovery_required")),
           "invalid egress configure result");
}

Json EgressCoreClient::inItsForm(const Json& outbounds) const {
    return m_takesFirst.value_or(false) ? outbounds.at(0) : outbounds;
}

Task<QString> EgressCoreClient::identity(Json outbounds) {
    return answerWithin(longestCoreChange, m_clock, identityInEitherForm(std::move(outbounds)));
}

Task<QString> EgressCoreClient::identityInEitherForm(Json outbounds) {
    Json result;
    std::exception_ptr refusal;
    try {
        result = co_await manage("vlk_transactional_egress_identity", jsonText(inItsForm(outbounds)));
    } catch (const EgressManagementError&) {
        refusal = std::current_exception();
    }
    if (refusal && m_takesFirst)
        std::rethrow_exception(refusal);
    if (refusal)
        result = co_await manage("vlk_transactional_egress_identity", jsonText(outbounds.at(0)));
    m_takesFirst = m_takesFirst.value_or(refusal != nullptr);
    demandKeys(result, {"schema_version", "protocol_scope", "config_fingerprint"});
    demand(intOf(member(result, "schema_version")) == 1 && is(result, "protocol_scope", egressProtocolScope),
           "unsupported egress identity schema");
    co_return readFingerprint(result);
}

Task<EgressCoreClient::ArmResult> EgressCoreClient::arm(EgressIntent intent) {
    const Json result = co_await manage("vlk_transactional_egress_arm",
                                        jsonText({{"schema_version", 1},
                                                  {"operation_id", intent.operationId},
                                                  {"scope_id", intent.scopeId},
                                                  {"protocol_scope", egressProtocolScope},
                                                  {"config_fingerprint", intent.configFingerprint}}));
    demandKeys(result, {"status", "operation_id", "generation_id", "config_fingerprint"});
    const bool isCommitted = is(result, "status", "already_committed");
    demand(isCommitted || is(result, "status", "armed") || is(result, "status", "already_armed"),
           "invalid egress arm status");
    demand(is(result, "operation_id", intent.operationId) &&
               is(result, "config_fingerprint", intent.configFingerprint),
           "egress arm identity mismatch");
    co_return ArmResult{isCommitted, readGeneration(result)};
}

Task<SwitchResult> EgressCoreClient::switchEgress(QString operationId, Json outbounds,
                                                  QString connectionSessionId) {
    static const std::map<QString, EgressSwitchStatus> statuses = {
        {QStringLiteral("committed"), EgressSwitchStatus::committed},
        {QStringLiteral("failed"), EgressSwitchStatus::failed},
        {QStringLiteral("superseded"), EgressSwitchStatus::superseded},
        {QStringLiteral("committed_but_not_persisted"), EgressSwitchStatus::committedButNotPersisted},
        {QStringLiteral("data_plane_unavailable"), EgressSwitchStatus::dataPlaneUnavailable}};
    Json request = {{"operation_id", operationId}, {"outbound", inItsForm(outbounds)}};
    if (!connectionSessionId.isEmpty() && supportsConnectionSession())
        request["connection_session_id"] = connectionSessionId;
    // The core first finds out whether the node answers, and who gives up on it loses the present connection.
    const std::optional<Json> answer =
        co_await invoke("vlk_transactional_egress_switch", jsonText(request), std::chrono::minutes(2));

    demand(answer.has_value(), "transactional egress result must be an object");
    const Json* const result = member(*answer, "result");
    demand(result && result->is_object(), "transactional egress response is missing result object");
    demand(hasExactly(*result, {"status", "operation_id", "generation_id"}),
           "transactional egress result fields do not match schema");
    demand(is(*result, "operation_id", operationId), "transactional egress result operation_id mismatch");
    const std::optional<std::int64_t> generation = generationOf(member(*result, "generation_id"));
    demand(generation.has_value(),
           "transactional egress result generation_id must be a positive JSON-safe int");
    const auto status = statuses.find(textOf(member(*result, "status")).value_or(QString()));
    demand(status != statuses.end(), "transactional egress result has unknown status");

    using enum EgressSwitchStatus;
    const EgressSwitchStatus how = status->second;
    const bool needsError = how == failed || how == committedButNotPersisted || how == dataPlaneUnavailable;
    const bool mayFail = how == failed || how == dataPlaneUnavailable;
    demand(!(needsError && isSilent(member(*answer, "error"))) && (mayFail || !is(*answer, "ok", false)),
           "transactional egress response envelope does not match status schema");
    co_return SwitchResult{how, operationId, *generation};
}

Task<> EgressCoreClient::acknowledge(EgressIntent intent, bool isApplied) {
    const Json result = co_await manage("vlk_transactional_egress_ack",
                                        jsonText({{"schema_version", 1},
                                                  {"scope_id", intent.scopeId},
                                                  {"operation_id", intent.operationId},
                                                  {"generation_id", intent.generation.value()},
                                                  {"config_fingerprint", intent.configFingerprint},
                                                  {"protocol_scope", egressProtocolScope},
                                                  {"disposition", isApplied ? "applied" : "discarded"}}));
    demandKeys(result, {"status", "operation_id", "generation_id"});
    demand(is(result, "status", "acknowledged") && is(result, "operation_id", intent.operationId),
           "egress ack identity mismatch");
    demand(readGeneration(result) == intent.generation, "egress ack identity mismatch");
}

Task<std::optional<EgressCoreClient::RecoveryReport>> EgressCoreClient::recovery() {
    const Json result = co_await manage("vlk_transactional_egress_recovery");
    if (is(result, "status", "clean")) {
        demandKeys(result, {"status", "switch_ready"});
        demand(boolOf(member(result, "switch_ready")).has_value(), "invalid clean recovery result");
        co_return std::nullopt;
    }
    const bool isCommitted = is(result, "status", "committed");
    demand(isCommitted || is(result, "status", "prepared"), "unknown egress recovery status");
    demandKeys(result, {"status", "scope_id", "operation_id", "generation_id", "config_fingerprint",
                        "protocol_scope", "required_action"});
    demand(is(result, "protocol_scope", egressProtocolScope) &&
               is(result, "required_action", isCommitted ? "replay" : "discard"),
           "invalid egress recovery action");
    const std::optional<QString> scope = textOf(member(result, "scope_id"));
    demand(isDigest(scope, QLatin1StringView("sha256:")), "invalid egress scope_id");
    const QString operation = textOf(member(result, "operation_id")).value_or(QString());
    demand(isEgressOperationId(operation), "invalid egress operation_id");
    const std::int64_t generation = readGeneration(result);
    co_return RecoveryReport{isCommitted, *scope, operation, readFingerprint(result), generation};
}

} // namespace vossik

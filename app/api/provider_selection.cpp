#include "api/provider_selection.h"

namespace vossik {

namespace {

constexpr qsizetype largestContract = 65'536;
constexpr qsizetype longestAction = 64;
constexpr std::int32_t supportedAbi = 2;

[[noreturn]] void refuse(const char* reason) {
    throw ProviderV3ContractIncompatibility(QLatin1StringView(reason));
}

Json undecided(const char* decision, const char* reason) {
    return {{"decision", decision},
            {"reason_code", reason},
            {"contract_version", nullptr},
            {"contract_revision", nullptr},
            {"core_abi_version", nullptr},
            {"schema_version", nullptr},
            {"authenticated_read_actions", Json::array()}};
}

Json v2Decision(const char* reason, const QString& airportId, const QString& installationId = {}) {
    Json record = undecided("use_v2", reason);
    record["query_path"] = std::string(apiPath::legacyQuery);
    record["fallback_path"] = std::string(apiPath::legacyQuery);
    record["v2_fallback_allowed"] = false;
    record["_client_airport_id"] = airportId;
    if (!installationId.isEmpty())
        record["_client_installation_id"] = installationId;
    return record;
}

// Falls back only where the earlier decision allows it.
Json v2DecisionAfter(const Json& previous, const char* reason, const QString& airportId,
                     const QString& installationId) {
    Json record = v2Decision(reason, airportId, installationId);
    if (boolOf(member(previous, "v2_fallback_allowed")) != true ||
        textOf(member(previous, "fallback_path")) != QLatin1StringView(apiPath::legacyQuery)) {
        record["decision"] = "blocked";
        record["query_path"] = nullptr;
        record["fallback_path"] = nullptr;
    }
    return record;
}

// The changes that the contract lists, as the core reads them.
std::optional<QString> identityMutationsJson(const Json& contract) {
    const Json* identity = member(contract, "identity");
    const Json* mutations = identity ? member(*identity, "mutations") : nullptr;
    if (!mutations || !mutations->is_array() ||
        !std::ranges::all_of(*mutations, [](const Json& entry) { return entry.is_object(); }))
        return std::nullopt;
    const QByteArray text = jsonBytes(*mutations);
    return text.size() <= largestContract ? std::optional(QString::fromUtf8(text)) : std::nullopt;
}

struct Verdict {
    QString decision; // "accept", "fallback_v2" or "reject"
    QString reason;
};

// What the core says of an answer. May be called on a worker.
Verdict judgeAnswer(const CoreLibrary& library, const QString& action, int status, const QByteArray& text,
                    bool mayFallBack) {
    const QByteArray name = action.toUtf8();
    const ActionDescriptor* descriptor = actionDescriptor(name.toStdString());
    const std::size_t largest =
        descriptor ? descriptor->maxResponseBytes : ActionDescriptor().maxResponseBytes;
    if (text.size() > static_cast<qsizetype>(largest))
        refuse("provider_v3_response_too_large");
    if (name.isEmpty() || name.size() > longestAction)
        refuse("provider_v3_response_input_invalid");
    const auto validate = library.find<char*(const char*, std::int32_t, const char*, std::int32_t)>(
        "vlk_provider_v3_validate_response_v1");
    const auto release = library.find<void(char*)>("vlk_frs");
    if (!validate || !release)
        refuse("provider_v3_response_validator_unavailable");
    const std::optional<QByteArray> verdict =
        takeBytes(validate(name.constData(), status, text.constData(), mayFallBack), release);
    const Json record = (verdict ? parseJson(*verdict) : std::nullopt).value_or(Json());
    const std::optional<QString> decision = textOf(member(record, "decision"));
    const QString reason = textOf(member(record, "reason_code")).value_or(QString());
    if (reason.isEmpty() || (decision != u"accept" && decision != u"fallback_v2" && decision != u"reject"))
        refuse("provider_v3_validator_response_invalid");
    return {*decision, reason};
}

void checkAnswer(const CoreLibrary& library, const QString& action, const QByteArray& text) {
    const Verdict verdict = judgeAnswer(library, action, 200, text, false);
    if (verdict.decision != u"accept")
        throw ProviderV3ContractIncompatibility(verdict.reason);
}

} // namespace

ProviderSelection::ProviderSelection(RustFfiBindings& core, Clock& clock)
    : m_core(core)
    , m_clock(clock) {}

Task<Json> ProviderSelection::providerV3Decision(std::optional<Json> contract, QString airportId,
                                                 QString installationId) {
    if (!contract)
        co_return v2Decision("provider_v3_not_advertised", airportId);
    if (airportId.isEmpty() || installationId.isEmpty())
        co_return v2Decision("provider_v3_installation_identity_unknown", airportId);
    if (!co_await m_core.initialize())
        co_return v2Decision("provider_v3_core_contract_unavailable", airportId, installationId);

    Json record = selectProviderV3Contract(*contract);
    record["_client_airport_id"] = airportId;
    record["_client_installation_id"] = installationId;
    record["identity_mutations"] = co_await advertisedIdentityMutations(identityMutationsJson(*contract));
    if (record["decision"] != "use_v3")
        co_return record;
    if (intOf(member(record, "core_abi_version")) != supportedAbi)
        co_return v2DecisionAfter(record, "provider_v3_core_abi_unsupported", airportId, installationId);
    if (!m_core.functions().vlk_provider_v3_validate_response_v1)
        co_return v2DecisionAfter(record, "provider_v3_response_validator_unavailable", airportId,
                                  installationId);
    if (!hasContractPaths(record))
        refuse("provider_v3_route_contract_invalid");
    co_return record;
}

Json ProviderSelection::selectProviderV3Contract(const Json& contract) {
    const auto select = m_core.functions().vlk_provider_v3_select_v2;
    if (!select)
        return undecided("use_v2", "provider_v3_core_contract_unavailable");
    const QByteArray text = jsonBytes(contract);
    if (text.size() > largestContract)
        return undecided("blocked", "provider_v3_contract_input_too_large");
    const std::uint64_t now = unixSeconds(m_clock.now());
    std::optional<Json> answer =
        m_core.readJson("selectProviderV3Contract", select, text.constData(), 1, now);
    const std::optional<QString> decision = answer ? textOf(member(*answer, "decision")) : std::nullopt;
    if ((decision != u"use_v3" && decision != u"use_v2" && decision != u"blocked") ||
        textOf(member(*answer, "reason_code")).value_or(QString()).isEmpty())
        return undecided("blocked", "provider_v3_selector_response_invalid");
    return *std::move(answer);
}

Json ProviderSelection::selectProviderV3Mutation(std::string_view action, const QString& manifest) {
    const auto select = m_core.functions().vlk_provider_v3_select_mutation_v1;
    const auto blocked = [](const char* reason) {
        return Json{{"decision", "blocked"}, {"reason_code", reason}};
    };
    if (!select)
        return blocked("provider_v3_mutation_selector_unavailable");
    const QByteArray actionText = QByteArray::fromStdString(std::string(action));
    const QByteArray manifestText = manifest.toUtf8();
    std::optional<Json> answer =
        m_core.readJson("selectProviderV3Mutation", select, actionText.constData(), manifestText.constData());
    if (!answer || !textOf(member(*answer, "decision")) || !textOf(member(*answer, "reason_code")))
        return blocked("provider_v3_mutation_selector_response_invalid");
    return *std::move(answer);
}

Task<Json> ProviderSelection::advertisedIdentityMutations(std::optional<QString> manifest) {
    Json advertised = Json::array();
    if (!manifest)
        co_return advertised;
    for (const ActionDescriptor& descriptor : clientMutations()) {
        // The core reads the whole list each time: in one go that would hold up the screens.
        co_await afterOthers();
        Json answer = selectProviderV3Mutation(descriptor.action, *manifest);
        if (answer["decision"] == "use_v3" &&
            answer.value("action", Json()) == std::string(descriptor.action) &&
            textOf(member(answer, "path")) && boolOf(member(answer, "requires_session")) &&
            boolOf(member(answer, "durable")) && intOf(member(answer, "max_response_bytes")))
            advertised.push_back(std::move(answer));
    }
    co_return advertised;
}

Task<ProviderSelection::AnswerCheck> ProviderSelection::answerCheck(QString action) {
    co_await m_core.ensureProviderV3Validator();
    // Opened once: looking for the file again takes longer than the check.
    if (!m_library && m_core.isLoaded())
        m_library.emplace(m_core.libraryPath());
    co_return [library = m_library, path = m_core.libraryPath(), action](const QByteArray& text) {
        checkAnswer(library ? *library : CoreLibrary(path), action, text);
    };
}

Task<ProviderSelection::FallbackCheck> ProviderSelection::fallbackCheck(QString action) {
    co_await m_core.ensureProviderV3Validator();
    co_return [path = m_core.libraryPath(), action](int status, const QByteArray& body) {
        try {
            return status != 200 &&
                   judgeAnswer(CoreLibrary(path), action, status, body, true).decision == u"fallback_v2";
        } catch (const ProviderV3ContractIncompatibility&) {
            return false;
        }
    };
}

const HttpHeaders& ProviderSelection::capabilityHeaders() {
    static const HttpHeaders none;
    if (!m_core.isLoaded())
        return none;
    if (m_capabilityHeaders)
        return *m_capabilityHeaders;
    m_capabilityHeaders.emplace();
    Json checkIn = {
        {"v", 2},
        {"c", 0},
        {"m", ""},
        {"d", Json::object()},
        {"operation_receipt",
         {{"id", "00000000-0000-4000-8000-000000000000"}, {"created_at", 1}, {"state", "completed"}}}};
    bool understandsReceipts = accepts("device.checkin", checkIn);
    checkIn["c"] = 2001;
    checkIn["m"] = "already checked in";
    understandsReceipts = understandsReceipts && accepts("device.checkin", checkIn);
    if (understandsReceipts)
        *m_capabilityHeaders +=
            {QStringLiteral("X-Client-Operation-Receipt"), QStringLiteral("completed-v1")};
    if (accepts("user.sub", {{"v", 2}, {"c", 0}, {"m", ""}, {"d", {{"entitlement_generation", 1}}}}))
        *m_capabilityHeaders += {QStringLiteral("X-Client-Entitlement-Generation"), QStringLiteral("1")};
    return *m_capabilityHeaders;
}

bool ProviderSelection::accepts(const char* action, const Json& answer) {
    try {
        checkAnswer(CoreLibrary(m_core.libraryPath()), QString::fromLatin1(action), jsonBytes(answer));
        return true;
    } catch (const ProviderV3ContractIncompatibility&) {
        return false;
    }
}

bool takesChanges(const Json& decision) {
    return textOf(member(decision, "decision")) == u"use_v3";
}

std::optional<ActionDescriptor> advertisedMutation(const Json& decision, QStringView action) {
    const ActionDescriptor* known = actionDescriptor(key(action));
    const Json* mutations = member(decision, "identity_mutations");
    if (!known || !known->isMutation() || !takesChanges(decision) || !mutations || !mutations->is_array())
        return std::nullopt;
    for (const Json& entry : *mutations) {
        if (textOf(member(entry, "action")) != action)
            continue;
        const std::optional<bool> isDurable = boolOf(member(entry, "durable"));
        const std::optional<bool> requiresSession = boolOf(member(entry, "requires_session"));
        ActionDescriptor taken = *known;
        if (taken.isClassedByContract && isDurable && requiresSession) {
            taken.effectClass = *isDurable ? EffectClass::effect : EffectClass::check;
            taken.routeClass = *requiresSession ? RouteClass::session : RouteClass::preAuth;
        }
        if (textOf(member(entry, "path")) == QLatin1StringView(taken.path()) &&
            requiresSession == taken.requiresSession() && isDurable == taken.isDurable() &&
            intOf(member(entry, "max_response_bytes")) == static_cast<std::int64_t>(taken.maxResponseBytes))
            return taken;
    }
    return std::nullopt;
}

bool isIdentityMutationAdvertised(const Json& decision, QStringView action) {
    return advertisedMutation(decision, action).has_value();
}

bool hasContractPaths(const Json& record) {
    const Json* fallbackPath = member(record, "fallback_path");
    const std::optional<bool> isFallbackAllowed = boolOf(member(record, "v2_fallback_allowed"));
    const bool isFallbackGood =
        fallbackPath && (textOf(fallbackPath) == QLatin1StringView(apiPath::legacyQuery) ||
                         (fallbackPath->is_null() && isFallbackAllowed == false));
    return isFallbackGood && isFallbackAllowed &&
           textOf(member(record, "query_path")) == QLatin1StringView(apiPath::query);
}

} // namespace vossik

#include "bundles/bundle_status.h"

#include "base/error.h"
#include "base/text.h"

namespace vossik {

namespace {

const Json* present(const Json& object, const char* name) {
    return firstMember(object, {name});
}

[[noreturn]] void refuse(const char* name, const Json& value) {
    throw TypeError(QStringLiteral("%1 is of type %2")
                        .arg(QLatin1StringView(name), QLatin1StringView(value.type_name())));
}

std::optional<QString> optionalText(const Json& object, const char* name) {
    const Json* const value = present(object, name);
    if (value && !value->is_string())
        refuse(name, *value);
    return textOf(value);
}

QString textIn(const Json& object, const char* name) {
    return optionalText(object, name).value_or(QString());
}

bool flag(const Json& object, const char* name) {
    const Json* const value = present(object, name);
    if (value && !value->is_boolean())
        refuse(name, *value);
    return value && value->get<bool>();
}

std::int64_t number(const Json& object, const char* name) {
    return numberOf(member(object, name)).value_or(0);
}

QStringList texts(const Json& object, const char* name) {
    QStringList result;
    if (const Json* const list = member(object, name); list && list->is_array())
        for (const Json& element : *list)
            if (const std::optional<QString> text = textOf(&element))
                result += *text;
    return result;
}

ActivePolicy common(const Json& object, const char* idName) {
    return {textIn(object, idName), number(object, "schema_version"), number(object, "sequence"),
            number(object, "active_since_unix")};
}

Json common(const ActivePolicy& policy, const char* idName) {
    return {{idName, policy.id},
            {"schema_version", policy.schemaVersion},
            {"sequence", policy.sequence},
            {"active_since_unix", policy.activeSinceUnix}};
}

QString recordText(const char* type, const Json& fields) {
    QStringList parts;
    for (const auto& [name, value] : fields.items())
        parts += QString::fromStdString(name) + u'=' + textForm(value);
    return QStringLiteral("%1(%2)").arg(QLatin1StringView(type), parts.join(QStringLiteral(", ")));
}

Json orNull(const auto& value) {
    return value ? Json(*value) : Json();
}

template <class Policy>
ActivePolicies<Policy> policies(const Json& object, const char* name, const LogLine& log) {
    const Json* const list = present(object, name);
    if (!list)
        return std::nullopt;
    if (!list->is_array()) {
        log(QStringLiteral(
                "[BundleRuntime] phase-C sub-array has non-list type (%1); treating as missing for "
                "forward compat")
                .arg(QLatin1StringView(list->type_name())));
        return std::nullopt;
    }
    QList<Policy> result;
    for (const Json& row : *list) {
        if (!row.is_object())
            continue;
        try {
            result += Policy::fromJson(row);
        } catch (const Error& error) {
            log(QStringLiteral("[BundleRuntime] phase-C row parse failed; dropping: ") + error.text());
        }
    }
    return result;
}

std::optional<KillSwitchPolicy> killSwitchPolicy(const Json& object) {
    const Json* const policy = member(object, "kill_switch_policy");
    return policy && policy->is_object() ? std::optional(parseKillSwitchPolicy(*policy)) : std::nullopt;
}

} // namespace

std::optional<std::int64_t> numberOf(const Json* value) {
    return value && value->is_number() ? asInt(value) : std::nullopt;
}

std::optional<KillSwitchOwner> KillSwitchOwner::fromJson(const Json& object) {
    KillSwitchOwner owner{trimmed(textOf(member(object, "switch_id")).value_or(QString())),
                          intOf(member(object, "sequence")).value_or(0),
                          trimmed(textOf(member(object, "scope")).value_or(QString())),
                          textOf(member(object, "scope_value"))};
    return owner.switchId.isEmpty() || owner.sequence < 1 || owner.scope.isEmpty() ? std::nullopt
                                                                                   : std::optional(owner);
}

QString KillSwitchOwner::onlyNode() const {
    return scope == u"node" ? scopeValue.value_or(QString()) : QString();
}

KillSwitchPolicy parseKillSwitchPolicy(const Json& object) {
    const auto text = [&object](const char* name) { return textOf(member(object, name)); };
    return {.switchId = text("switch_id").value_or(QString()),
            .reasonCode = text("reason_code").value_or(QString()),
            .reasonMessage = text("reason_message").value_or(QString()),
            .userMessage = text("user_message"),
            .engagedAt = number(object, "engaged_at"),
            .autoClearAt = numberOf(member(object, "auto_clear_at")),
            .sequence = number(object, "sequence"),
            .scope = text("scope"),
            .scopeValue = text("scope_value")};
}

std::optional<KillSwitchOwner> KillSwitchPolicy::owner() const {
    return KillSwitchOwner::fromJson({{"switch_id", switchId},
                                      {"sequence", sequence},
                                      {"scope", scope.value_or(QString())},
                                      {"scope_value", orNull(scopeValue)}});
}

ScenarioPolicyStatus ScenarioPolicyStatus::fromJson(const Json& object) {
    return {common(object, "policy_id"), textIn(object, "scheduler_kind"), number(object, "candidate_count"),
            optionalText(object, "fallback_kind")};
}

Json ScenarioPolicyStatus::toJson() const {
    Json json = common(*this, "policy_id");
    json["scheduler_kind"] = schedulerKind;
    json["candidate_count"] = candidateCount;
    if (fallbackKind)
        json["fallback_kind"] = *fallbackKind;
    return json;
}

QString ScenarioPolicyStatus::text() const {
    return recordText("ScenarioPolicyStatus", {{"policyId", id},
                                               {"schemaVersion", schemaVersion},
                                               {"sequence", sequence},
                                               {"schedulerKind", schedulerKind},
                                               {"fallbackKind", orNull(fallbackKind)},
                                               {"candidateCount", candidateCount}});
}

FlowPersonaStatus FlowPersonaStatus::fromJson(const Json& object) {
    return {common(object, "persona_id"), textIn(object, "persona_kind"),
            texts(object, "applies_to_outbound_tags"), numberOf(member(object, "priority"))};
}

Json FlowPersonaStatus::toJson() const {
    Json json = common(*this, "persona_id");
    json["persona_kind"] = personaKind;
    json["applies_to_outbound_tags"] = appliesToOutboundTags;
    if (priority)
        json["priority"] = *priority;
    return json;
}

QString FlowPersonaStatus::text() const {
    return recordText("FlowPersonaStatus", {{"personaId", id},
                                            {"schemaVersion", schemaVersion},
                                            {"sequence", sequence},
                                            {"personaKind", personaKind},
                                            {"priority", orNull(priority)},
                                            {"appliesToOutboundTags", appliesToOutboundTags}});
}

PacketTemplateStatus PacketTemplateStatus::fromJson(const Json& object) {
    return {common(object, "template_id"), texts(object, "applies_to"), textIn(object, "record_size_mode"),
            textIn(object, "padding_mode")};
}

Json PacketTemplateStatus::toJson() const {
    Json json = common(*this, "template_id");
    json["applies_to"] = appliesTo;
    json["record_size_mode"] = recordSizeMode;
    json["padding_mode"] = paddingMode;
    return json;
}

QString PacketTemplateStatus::text() const {
    return recordText("PacketTemplateStatus", {{"templateId", id},
                                               {"schemaVersion", schemaVersion},
                                               {"sequence", sequence},
                                               {"recordSizeMode", recordSizeMode},
                                               {"paddingMode", paddingMode},
                                               {"appliesTo", appliesTo}});
}

ProtocolTemplateStatus ProtocolTemplateStatus::fromJson(const Json& object) {
    return {common(object, "template_id"), texts(object, "required_capabilities")};
}

Json ProtocolTemplateStatus::toJson() const {
    Json json = common(*this, "template_id");
    json["required_capabilities"] = requiredCapabilities;
    return json;
}

QString ProtocolTemplateStatus::text() const {
    return recordText("ProtocolTemplateStatus", {{"templateId", id},
                                                 {"schemaVersion", schemaVersion},
                                                 {"sequence", sequence},
                                                 {"activeSinceUnix", activeSinceUnix},
                                                 {"requiredCapabilities", requiredCapabilities}});
}

BundleRuntimeStatus parseBundleRuntimeStatus(const Json& object, const LogLine& log) {
    return {.running = flag(object, "running"),
            .activeBundleId = textIn(object, "active_bundle_id"),
            .lkgLoaded = flag(object, "lkg_loaded"),
            .lkgAgeSeconds = number(object, "lkg_age_seconds"),
            .legacyFallback = flag(object, "legacy_fallback"),
            .killSwitchEngaged = flag(object, "kill_switch_engaged"),
            .lastActivationTimestamp = number(object, "last_activation_timestamp"),
            .lastActivationResult =
                optionalText(object, "last_activation_result").value_or(QStringLiteral("None")),
            .killSwitchPolicy = killSwitchPolicy(object),
            .protocolTemplates = policies<ProtocolTemplateStatus>(object, "protocol_templates", log),
            .packetTemplates = policies<PacketTemplateStatus>(object, "packet_templates", log),
            .flowPersonas = policies<FlowPersonaStatus>(object, "flow_personas", log),
            .scenarioPolicies = policies<ScenarioPolicyStatus>(object, "scenario_policies", log)};
}

} // namespace vossik

/*
 * Turns the JSON records in which the core describes itself into typed answers. The section
 * readers give a default result for a section that is absent or malformed, so its features read as
 * unsupported. The class fetches records through the bindings, logs how the core's contract
 * version compares with the client's, and keeps the last record of each kind for calls made while
 * the core gives none.
 */
#include "core_bridge/core_capabilities.h"

#include "base/text.h"

namespace vossik {

namespace {

constexpr std::int64_t clientContractVersion = 3;

bool isTrue(const Json& object, const char* name) {
    return boolOf(member(object, name)).value_or(false);
}

// Null covers three cases alike: no record, no such member, and a member that is no object.
const Json* objectIn(const std::optional<Json>& record, const char* name) {
    const Json* const value = record ? member(*record, name) : nullptr;
    return value && value->is_object() ? value : nullptr;
}

} // namespace

RoutingCapabilities routingCapabilities(const std::optional<Json>& capabilities) {
    const Json* const routing = objectIn(capabilities, "routing");
    // An empty optional is also unequal to 1, so a section without a schema version is refused
    // just like one of version 2.
    if (!routing || intOf(member(*routing, "schema_version")) != 1)
        return {};
    const std::optional<bool> ipIfNonMatch = boolOf(member(*routing, "ip_if_non_match_supported"));
    const std::optional<bool> regex = boolOf(member(*routing, "regex_supported"));
    // These two are mandatory: without either, even a section that reports hot reload yields all
    // false. The three flags below may be absent and then read as false one by one.
    if (!ipIfNonMatch || !regex)
        return {};
    return {.ipIfNonMatch = *ipIfNonMatch,
            .regex = *regex,
            .tunRuleRouting = isTrue(*routing, "tun_rule_routing_supported"),
            .hotReload = isTrue(*routing, "hot_reload_supported"),
            .hotReloadFile = isTrue(*routing, "hot_reload_file_supported")};
}

OutboundChainCapabilities outboundChainCapabilities(const std::optional<Json>& capabilities) {
    const Json* const chain = objectIn(capabilities, "outbound_chain");
    if (!chain)
        return {};
    // Unlike for routing, the schema version is not checked here but handed on as text, so the
    // caller has to judge it.
    return {.schemaVersion = asText(member(*chain, "schema_version")).value_or(QString()),
            .supported = isTrue(*chain, "supported"),
            .configField = asText(member(*chain, "config_field")).value_or(QString()),
            .maxHops = asInt(member(*chain, "max_hops")).value_or(0),
            .tcp = isTrue(*chain, "tcp"),
            .udp = isTrue(*chain, "udp"),
            .failClosed = isTrue(*chain, "fail_closed")};
}

QList<int> localListenerPorts(QList<int> discovered, int socksPort, int httpPort) {
    QList<int> ports;
    // Repeats keep their first place: discovered 1080 and 8080 with socksPort 1080 and httpPort
    // 1081 give 1080, 8080, 1081. The list was taken by value, so appending to it leaves the
    // caller's own alone.
    for (const int port : discovered << socksPort << httpPort)
        if (!ports.contains(port))
            ports += port;
    return ports;
}

CoreCapabilities::CoreCapabilities(RustFfiBindings& bindings, LogLine log,
                                   std::function<void(const Json&)> checkGeo)
    : m_bindings(bindings)
    , m_log(std::move(log))
    , m_checkGeo(std::move(checkGeo)) {}

std::optional<Json> CoreCapabilities::runtimeStatus() {
    if (m_bindings.isLoaded())
        if (std::optional<Json> status = m_bindings.queryRuntimeStatus()) {
            // Must come before the move below, which takes the content out of `status`.
            checkContract("desktop-runtime-status", *status);
            m_runtimeStatus = std::move(status);
        }
    return m_runtimeStatus;
}

std::optional<Json> CoreCapabilities::runtimeCapabilities(bool isVerbose) {
    const std::optional<Json> capabilities = presentCapabilities(isVerbose);
    // A remembered record is returned as it is: the contract check and `checkGeo` run for fresh
    // ones alone.
    return capabilities ? capabilities : m_capabilities;
}

std::optional<Json> CoreCapabilities::presentCapabilities(bool isVerbose) {
    std::optional<Json> capabilities = cachedCapabilities();
    if (!capabilities)
        return std::nullopt;
    m_capabilities = capabilities;
    checkContract("desktop-capabilities", *capabilities, isVerbose);
    if (isVerbose)
        m_log(QStringLiteral("[NativeCore] Kernel capabilities: ") + jsonText(*capabilities));
    if (m_checkGeo)
        m_checkGeo(*capabilities);
    return capabilities;
}

// Neither reads nor updates m_capabilities.
std::optional<Json> CoreCapabilities::cachedCapabilities() {
    return m_bindings.isLoaded() ? m_bindings.queryCapabilities() : std::nullopt;
}

bool CoreCapabilities::mixedInboundSupported() {
    const std::optional<Json> capabilities = cachedCapabilities();
    return capabilities && isTrue(*capabilities, "mixed_inbound_supported");
}

// Only tells: a core of another contract is used all the same.
void CoreCapabilities::checkContract(const char* source, const Json& record, bool isForced) {
    const std::optional<std::int64_t> contract = coerceInt(member(record, "contract_version"));
    const std::optional<std::int64_t> minimum = coerceInt(member(record, "minimum_client_contract_version"));
    const std::optional<QString> version = readOptionalText(member(record, "core_version"));
    const auto shown = [](std::optional<std::int64_t> number) {
        return number ? QString::number(*number) : QStringLiteral("-");
    };
    const QString sourceText = QString::fromLatin1(source);
    const QString core = version && version != QStringLiteral("null") ? *version : QStringLiteral("unknown");

    // Joins all that the line would show, for example "desktop-capabilities|3|-|unknown", so the
    // same facts in a row are logged once unless forced. Only the latest signature is remembered.
    const QString signature = QStringList{sourceText, shown(contract), shown(minimum), core}.join(u'|');
    if (!isForced && signature == m_contractSignature)
        return;
    m_contractSignature = signature;
    // With a client version of 3, contract 2 is told as older, whatever its minimum. Contract 4
    // gets the plain line with a minimum of 3 or none, and the warning with a minimum of 4. A
    // record without a contract version skips this first case.
    if (contract && *contract < clientContractVersion)
        m_log(QStringLiteral(
                  "[NativeCore] Runtime contract is older than expected: source=%1 contract=%2 expected=%3 "
                  "minClient=%4 core=%5")
                  .arg(sourceText, shown(contract), shown(clientContractVersion), shown(minimum), core));
    else if (!minimum || *minimum <= clientContractVersion)
        m_log(QStringLiteral("[NativeCore] Runtime contract: source=%1 contract=%2 minClient=%3 core=%4")
                  .arg(sourceText, shown(contract), shown(minimum), core));
    else
        m_log(QStringLiteral(
                  "[NativeCore] Kernel requires client contract v%1, this build only implements v%2 — "
                  "features may be degraded: source=%3 contract=%4 core=%5")
                  .arg(shown(minimum), shown(clientContractVersion), sourceText, shown(contract), core));
}

} // namespace vossik

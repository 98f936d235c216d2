/*
 * Reads the core's records of closed connections and tells the core which of them have been
 * uploaded. Limits are clamped before a query is made, and canAcknowledge guards both the pending
 * query and the acknowledgement. The object keeps no records of its own, so each call asks the
 * core anew.
 */
#include "core_bridge/core_flows.h"

#include "base/text.h"
#include "foundation/redaction.h"

#include <algorithm>

namespace vossik {

namespace {

constexpr int largestQuery = 200;
constexpr qsizetype largestAcknowledgement = 500;
constexpr std::int64_t largestRevision = 4294967295;

} // namespace

std::optional<Json> readFlowKey(const QString& key) {
    // Without a colon this is -1, which the test for 32 below refuses.
    const qsizetype colon = key.lastIndexOf(u':');
    const QString flowId = key.left(colon);
    const QString revisionText = key.mid(colon + 1);
    const auto isDigit = [](QChar c) { return c >= u'0' && c <= u'9'; };
    // Lower case only. The plain ranges also refuse digits of other scripts, which QChar::isDigit
    // would accept.
    const auto isHexDigit = [&](QChar c) { return isDigit(c) || (c >= u'a' && c <= u'f'); };
    if (colon != 32 || !std::ranges::all_of(flowId, isHexDigit) ||
        !std::ranges::all_of(revisionText, isDigit))
        return std::nullopt;
    // An empty revision passes the digit test, since all_of holds for no characters. What cannot
    // be parsed becomes 0 here and fails the range test.
    const std::int64_t revision = parseInteger(revisionText).value_or(0);
    if (revision < 1 || revision > largestRevision)
        return std::nullopt;
    return Json{{"flow_id", flowId}, {"record_revision", revision}};
}

CoreFlows::CoreFlows(RustFfiBindings& bindings)
    : m_bindings(bindings) {}

QString CoreFlows::coreVersion() {
    return m_bindings.isLoaded() ? m_bindings.coreVersionText() : QString();
}

std::optional<Json> CoreFlows::recentFlowsJson(int limit) {
    if (!m_bindings.isLoaded())
        return std::nullopt;
    // A limit of 0 or below asks for one flow, and 1000 asks for 200.
    const int count = std::clamp(limit, 1, largestQuery);
    std::optional<Json> document =
        m_bindings.readJson("queryRecentFlows", m_bindings.functions().vlk_query_recent_flows, count);
    // Asked first because operator[] would add a null "flows" to an object that has none.
    if (document && document->contains("flows")) {
        Json& flows = (*document)["flows"];
        // Drops from the front: of 12 flows with a count of 8, the first 4 go.
        if (flows.is_array() && flows.size() > std::size_t(count))
            flows.erase(flows.begin(), flows.end() - count);
    }
    return document;
}

Json CoreFlows::summarizeRecentFlows(std::optional<std::chrono::system_clock::time_point> time) {
    constexpr int mostAsked = 8;
    constexpr int mostTold = 4;
    constexpr qsizetype longestText = 96;
    Json summaries = Json::array();
    const std::optional<Json> document = recentFlowsJson(mostAsked);
    const Json* const flows = document ? member(*document, "flows") : nullptr;
    if (!flows || !flows->is_array())
        return summaries;
    int told = 0;
    for (const Json& flow : *flows) {
        const Json* const closedAt = member(flow, "close_unix_ms");
        // With a `time`, a flow that has no numeric close time is left out, while one closed
        // exactly then stays.
        if (time && !(closedAt && closedAt->is_number() &&
                      std::chrono::milliseconds(asInt(closedAt).value_or(0)) >= time->time_since_epoch()))
            continue;
        // The count rises for objects alone, so other entries take none of the four places. An
        // object whose summary stays empty does take one.
        if (!flow.is_object() || ++told > mostTold)
            continue;
        Json summary = Json::object();
        for (const char* name :
             {"flow_id", "trace_id", "connection_session_id", "close_reason", "first_error", "last_error",
              "switch_operation_id", "egress_generation_id", "close_unix_ms"}) {
            const Json* const value = member(flow, name);
            // Redacted before it is cut, since a cut could leave a fragment that the redaction no
            // longer recognises.
            if (const std::optional<QString> text = textOf(value))
                summary[name] = cutCodePoints(redactSensitiveText(*text), longestText);
            else if (value && (value->is_number() || value->is_boolean()))
                summary[name] = *value;
        }
        if (!summary.empty())
            summaries.push_back(std::move(summary));
    }
    return summaries;
}

std::optional<Json> CoreFlows::pendingFlowsJson(int limit) {
    if (!canAcknowledge())
        return recentFlowsJson(limit);
    // Unlike in recentFlowsJson, an answer longer than the limit is not trimmed.
    return m_bindings.readJson("queryPendingFlows", m_bindings.functions().vlk_query_pending_flows,
                               std::clamp(limit, 1, largestQuery));
}

bool CoreFlows::canAcknowledge() const {
    // Bound together with the query of the pending ones.
    return m_bindings.isLoaded() && m_bindings.functions().vlk_acknowledge_uploaded_flows;
}

bool CoreFlows::acknowledgeUploadedFlows(const QStringList& keys) {
    // An empty list answers false, and 501 keys are refused as a whole, so the caller has to split
    // them.
    if (!canAcknowledge() || keys.isEmpty() || keys.size() > largestAcknowledgement)
        return false;
    Json document = Json::array();
    for (const QString& key : keys) {
        // The core is called after the last key has been read, so a bad one leaves nothing
        // acknowledged.
        std::optional<Json> entry = readFlowKey(key);
        if (!entry)
            return false;
        document.push_back(std::move(*entry));
    }
    return m_bindings.functions().vlk_acknowledge_uploaded_flows(jsonBytes(document).constData()) >= 0;
}

} // namespace vossik

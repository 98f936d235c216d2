#include "tunnel/connection_sessions.h"

#include "base/text.h"
#include "foundation/identifiers.h"
#include "tunnel/egress_identity.h"

#include <QRegularExpression>

namespace vossik {

namespace {

using std::chrono::system_clock;

// What may stand in a report as it is; anything else is "unknown".
QString normalizeSessionField(const QString& text, qsizetype limit) {
    static const QRegularExpression plain(QStringLiteral("\\A[\\w.:-]+\\z"),
                                          QRegularExpression::UseUnicodePropertiesOption);
    const QString word = trimmed(text).toLower();
    return word.size() <= limit && plain.match(word).hasMatch() ? word : QStringLiteral("unknown");
}

QString timeText(system_clock::time_point time) {
    return utcDateTime(time).toString(Qt::ISODateWithMs);
}

void putCut(Json& data, const char* name, const QString& text, qsizetype limit) {
    if (!text.isEmpty())
        data[name] = cutUnits(text, limit);
}

} // namespace

ConnectionSessions::ConnectionSessions(Services services)
    : m_services(std::move(services)) {}

ConnectionSessionPtr ConnectionSessions::start(TunnelMode tunnelMode, RouteMode routeMode,
                                               const std::optional<ServerNode>& node, const QString& reason) {
    const auto session = std::make_shared<ConnectionSession>(
        ConnectionSession{.id = makeIdentifier(u"connection-session", m_services.random),
                          .routeMode = normalizeSessionField(name(routeMode), 16),
                          .tunnelMode = normalizeSessionField(storedText(tunnelMode), 32),
                          .startedAt = m_services.clock.now(),
                          .connectedAt = {}});
    m_pending.push_back(session);
    if (node)
        attachNode(session, *node);
    report(*session, ClientEventType::connectionSessionStart, {.reason = reason}, {});
    return session;
}

bool ConnectionSessions::isPending(const ConnectionSessionPtr& session) const {
    return std::ranges::find(m_pending, session) != m_pending.end();
}

bool ConnectionSessions::attachNode(const ConnectionSessionPtr& session, const ServerNode& node) {
    if (!isPending(session))
        return false;
    session->nodeReference = vossik::nodeReference(node);
    session->protocol = normalizeSessionField(node.type(), 32);
    return true;
}

bool ConnectionSessions::failSession(ConnectionSessionPtr session, End end) {
    if (std::erase(m_pending, session) == 0)
        return false;
    report(*session, ClientEventType::connectionSessionFailed, end, session->startedAt);
    m_services.sendFlows();
    m_secondFlows = m_services.clock.after(std::chrono::seconds(2), m_services.sendFlows);
    return true;
}

bool ConnectionSessions::promote(const ConnectionSessionPtr& session, End how,
                                 const QString& replacedBecause) {
    if (std::erase(m_pending, session) == 0)
        return false;
    endCurrentSession(replacedBecause);
    session->connectedAt = m_services.clock.now();
    m_current = session;
    report(*session, ClientEventType::connectionSessionConnected, how, {});
    return true;
}

void ConnectionSessions::endCurrentSession(const QString& reason) {
    if (const ConnectionSessionPtr session = std::exchange(m_current, nullptr))
        report(*session, ClientEventType::connectionSessionEnded, {.reason = reason}, session->connectedAt);
}

void ConnectionSessions::endAll(const QString& reason) {
    while (!m_pending.empty())
        failSession(m_pending.front(), {.reason = reason});
    endCurrentSession(reason);
}

std::optional<QString> ConnectionSessions::currentSessionId() const {
    const ConnectionSession* session = newest();
    return session ? std::optional(session->id) : std::nullopt;
}

std::optional<std::int64_t> ConnectionSessions::nextEventSequence() {
    ConnectionSession* session = newest();
    return session ? std::optional(session->nextEventSequence++) : std::nullopt;
}

ConnectionSession* ConnectionSessions::newest() const {
    return m_pending.empty() ? m_current.get() : m_pending.back().get();
}

void ConnectionSessions::report(ConnectionSession& session, ClientEventType type, const End& end,
                                std::optional<system_clock::time_point> ranSince) {
    const system_clock::time_point now = m_services.clock.now();
    Json data = {{"source", "connection_session_tracker"},
                 {"connection_session_id", session.id},
                 {"node_ref", session.nodeReference},
                 {"protocol", session.protocol},
                 {"route_mode", session.routeMode},
                 {"tunnel_mode", session.tunnelMode},
                 {"platform", "windows"},
                 {"started_at", timeText(session.startedAt)}};
    if (session.connectedAt)
        data["connected_at"] = timeText(*session.connectedAt);
    if (ranSince)
        data["ended_at"] = timeText(now);
    putCut(data, "outcome", end.reason, 64);
    putCut(data, "error_trace_id", end.traceId, 96);
    if (end.switched) {
        putCut(data, "egress_generation_id", QString::number(end.switched->generationId), 128);
        putCut(data, "switch_operation_id", end.switched->operationId, 128);
    }
    if (ranSince) {
        // Negative when the user has set the clock back.
        const auto duration = std::chrono::duration_cast<std::chrono::milliseconds>(now - *ranSince);
        data["duration_ms"] = std::max<std::int64_t>(0, duration.count());
        if (Json flows = m_services.recentFlows(session.startedAt); flows.is_array() && !flows.empty())
            data["recent_flows"] = std::move(flows);
    }
    m_services.send({.id = makeIdentifier(u"event", m_services.random),
                     .sequence = session.nextEventSequence++,
                     .type = type,
                     .time = now,
                     .data = std::move(data),
                     .traceId = session.id});
}

} // namespace vossik

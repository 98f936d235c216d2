// The record of every attempt to connect, from the press of the button to the end of the connection, as the
// service is told of it.
#pragma once

#include "base/async/clock.h"
#include "base/random.h"
#include "foundation/client_event.h"
#include "foundation/enumerations.h"
#include "tunnel/connect_request.h"

#include <functional>
#include <memory>

namespace vossik {

struct ConnectionSession {
    QString id; // "connection-session-" and a UUID
    QString nodeReference = QStringLiteral("pending");
    QString protocol = QStringLiteral("pending");
    QString routeMode;
    QString tunnelMode;
    std::chrono::system_clock::time_point startedAt;
    std::optional<std::chrono::system_clock::time_point> connectedAt;
    std::int64_t nextEventSequence = 0;
};
using ConnectionSessionPtr = std::shared_ptr<ConnectionSession>;

// Each session ends once: it fails, or it becomes the current one and ends with its connection.
class ConnectionSessions {
public:
    struct Services {
        Clock& clock;
        RandomSource& random;
        // Takes each event, to which the device and the user are still to be added. Never fails.
        std::function<void(ClientEvent)> send;
        // What the core tells of its flows since then, a list.
        std::function<Json(std::chrono::system_clock::time_point)> recentFlows;
        // The core's flows are to be sent, now and again two seconds later.
        std::function<void()> sendFlows;
    };
    explicit ConnectionSessions(Services services);

    // Begins one and tells the service the reason.
    ConnectionSessionPtr start(TunnelMode tunnelMode, RouteMode routeMode,
                               const std::optional<ServerNode>& node, const QString& reason);
    // False when the session is no longer pending.
    bool attachNode(const ConnectionSessionPtr& session, const ServerNode& node);

    struct End {
        QString reason;
        QString traceId = {}; // of the failure that the user saw
        std::optional<SwitchResult> switched = {};
    };
    // Does nothing when the session is no longer pending.
    bool failSession(ConnectionSessionPtr session, End end);
    // Makes a pending session the current one. The one before it ends for the reason `replacedBecause`.
    bool promote(const ConnectionSessionPtr& session, End how, const QString& replacedBecause);
    void endCurrentSession(const QString& reason);
    // Those that are still pending too.
    void endAll(const QString& reason);

    bool isPending(const ConnectionSessionPtr& session) const;
    // Of the newest pending session, else of the current one.
    std::optional<QString> currentSessionId() const;
    std::optional<std::int64_t> nextEventSequence();

private:
    // `ranSince` for one that is over.
    void report(ConnectionSession& session, ClientEventType type, const End& end,
                std::optional<std::chrono::system_clock::time_point> ranSince);
    ConnectionSession* newest() const;

    const Services m_services;
    std::vector<ConnectionSessionPtr> m_pending; // the newest last
    ConnectionSessionPtr m_current;
    Timer m_secondFlows;
};

} // namespace vossik

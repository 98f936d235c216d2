// Keeps what the screens show of the connection true: follows the core wherever no attempt of the user
// speaks, and files each connection when it is over.
#pragma once

#include "connection/connection_surroundings.h"
#include "connection/connection_view.h"
#include "connection/shown_connection.h"

namespace vossik {

// Why a connection is not undone, in so far as the user can do something about it.
std::optional<QString> cleanupObstacle(const ConnectionState& core);

class ConnectionDisplay {
public:
    explicit ConnectionDisplay(const ConnectionSurroundings& around);

    const ShownConnection& shown() const { return m_shown; }
    const Stream<ShownConnection>& changes() const { return m_changes; }
    const Stream<LiveTrafficSample>& traffic() { return m_traffic.samples(); }
    // None since a connect that succeeded.
    const std::optional<LastConnectFailure>& lastFailure() const { return m_lastFailure; }
    void noteFailure(const QString& error, const std::optional<ServerNode>& node);
    // For another account, which has nothing to do with it.
    void forgetFailure();
    ConnectionView* view = nullptr;
    // Called once for each connection that no attempt of the user has brought.
    std::function<void()> adopted = [] {};

    // While work of the user is under way, the newest alone says what is shown. Its end brings the truth
    // back.
    using Work = std::shared_ptr<const void>;
    Work beginWork();
    bool isNewest(const Work& work) const { return work == m_work; }
    void endWork();

    void show(ShellConnectionState status, UiText text);
    void showDisconnecting();
    // A status with the reason why nothing more came of it.
    struct Failure {
        ShellConnectionState status = ShellConnectionState::error;
        UiText message;
        std::optional<ConnectDiagnosis> diagnosis = {};
        QString traceId;
    };
    void showFailure(Failure failure);
    void showConnected(UiText text, std::optional<ServerNode> node);
    void notify(ConnectionView::Notice kind, const UiText& text) const;
    // On the desktop, where the user does not see the client. `event` is for the log.
    Task<> tellWhenHidden(UiText title, UiText text, QString event);

    // What the connection has carried goes into the history. Does nothing when that is done.
    void recordConnectionHistory();

private:
    void follow();
    void followHold();
    void followProxy();
    void change(const std::function<void(ShownConnection&)>& change);
    void showObstacle(ShellConnectionState status, bool isNews);
    void adoptConnection();
    void endConnection();
    void showReason(ShellConnectionState status, const QString& error, const QString& scenario);
    void stopMeasuring();

    const ConnectionSurroundings& m_around;
    ShownConnection m_shown;
    Stream<ShownConnection> m_changes;
    // Of the connection that is shown
    std::optional<ServerNode> m_node;
    QString m_sessionId;
    std::optional<std::chrono::system_clock::time_point> m_coreConnectedSince;

    std::optional<LastConnectFailure> m_lastFailure;
    bool m_isCoreRunning = false;
    Work m_work;
    std::optional<QString> m_obstacle; // that keeps the connection from ending, as it is shown
    bool m_isEndUnasked = false;       // the client itself or the service ends the connection
    bool m_isHolding = false;          // traffic, until the client gets the connection back
    bool m_isPassedBy = false;         // by programs, although it stands
    bool m_isMeasuring = false;
    LiveTraffic m_traffic;
    LiveTrafficSample m_carried;
    Timer m_longHold;
    Subscription m_trafficWatch;
    Subscription m_coreWatch;
};

} // namespace vossik

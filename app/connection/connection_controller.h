// Connects and disconnects as the user asks for it, and says in his language how that stands. Every screen
// with a connect button holds this one object and watches it.
//
//   m_watch = connection.observe([this](const ShownConnection& shown) { m_status->setText(shown.text); });
//   connection.toggleConnection().detach();
#pragma once

#include "connection/connection_display.h"
#include "foundation/account_bound.h"

namespace vossik {

class ConnectionController final : public AccountBound {
public:
    explicit ConnectionController(ConnectionSurroundings surroundings);

    const ShownConnection& shown() const { return m_display.shown(); }
    [[nodiscard]] Subscription observe(std::function<void(const ShownConnection&)> observer) const {
        return m_display.changes().listen(std::move(observer));
    }
    // Once a second while connected: how long, how fast, how much.
    const Stream<LiveTrafficSample>& traffic() { return m_display.traffic(); }

    // None since a connect that succeeded.
    const std::optional<LastConnectFailure>& lastFailure() const { return m_display.lastFailure(); }

    // Notices and questions go there; without one they are left out.
    void setView(ConnectionView* view) { m_display.view = view; }

    // None of these fails: what goes wrong stands in `shown()`, and in a notice.

    // The connect button: ends the connection when there is one, else connects to the selected node. Does
    // nothing while the controls are busy, but to go on with a clean-up that is due.
    Task<> toggleConnection();
    // Also while the client tries to get a lost connection back, which may block all traffic for as long as
    // that takes. Nothing when there is no connection.
    Task<> disconnect();
    // Also while connected. The newest wish counts.
    Task<> connectNode(ServerNode node, ConnectOrigin origin = ConnectOrigin::user);
    // After a change of the local ports, or of other settings that a running connection does not take over.
    Task<> restartToApplyProxyPorts();
    Task<> restartToApplySettings();
    // Stores the mode and takes a running connection over to it.
    Task<> changeTunnelMode(TunnelMode mode);

    // What there is of a connection that stands goes into the history: nobody will end it.
    void fileConnection() { m_display.recordConnectionHistory(); }

    // The service may allow by now what it refused: then the refusal is not shown any longer.
    void reviewRefusal();

    Task<> leaveAccount() override;

private:
    // One wish for a connection, from the press of the button to its outcome.
    struct Attempt;
    using AttemptPtr = std::shared_ptr<Attempt>;
    // What it came to when there is no connection.
    struct Refusal {
        const char* scenario; // for the journal
        const char* outcome;  // for the service
        ConnectionDisplay::Failure shown;
        std::optional<ConnectionView::Notice> notice = ConnectionView::Notice::error;
    };

    AttemptPtr begin(std::optional<ServerNode> node, ConnectOrigin origin);
    bool isCurrent(const Attempt& attempt) const;
    bool isWanted(const AttemptPtr& attempt);
    QString refuse(const AttemptPtr& attempt, const std::exception_ptr& failure, Refusal refusal);
    void refuse(const AttemptPtr& attempt, const std::exception_ptr& failure, const char* scenario,
                const char* outcome);

    void refuseAccess(const AttemptPtr& attempt, SubscriptionAccessReason reason);
    void refusePaused(const AttemptPtr& attempt, const ServicePause& pause);
    void refuseUntilCleanedUp(const AttemptPtr& attempt, const char* scenario);
    Task<> restartFor(UiText notice);
    Task<> connectToSelected();
    Task<bool> regainAccess(AttemptPtr attempt);
    Task<> findNode(AttemptPtr attempt);
    Task<bool> joinCleanup(AttemptPtr attempt);
    std::optional<ServicePause> pauseAt(const ServerNode& node) const;
    bool isAllowed(const AttemptPtr& attempt);
    Task<> connect(AttemptPtr attempt);
    Task<std::optional<ConnectOutcome>> runTunnel(AttemptPtr attempt);
    void settle(const AttemptPtr& attempt, const ConnectOutcome& outcome);
    void settleFailure(const AttemptPtr& attempt, const ConnectOutcome& outcome, bool isRetained);
    Task<> reviewAdopted();
    void tellOfNotice();
    void tellOfMissingTun();
    UiText connectedText(const ServerNode& node);
    void showConnecting(const ServerNode& node);

    Task<> offerElevation(ServerNode node, QString traceId);
    Task<> rememberForRestart(ServerNode node);
    void log(const QString& line) const { m_around.log(QStringLiteral("[ConnectionMixin] ") + line); }

    const ConnectionSurroundings m_around;
    ConnectionDisplay m_display{m_around};
    QString m_refusal; // by the service: its trace identifier
    const Subscription m_dnsChange;
    const Subscription m_intranetDnsChange;
    const Subscription m_udpChange;
};

} // namespace vossik

// What stands above all pages while the connection or the service is in an exceptional state. Who shows them
// decides when; see StatusNotices.
#pragma once

#include "ui/common/dialogs.h"
#include "ui/common/notices.h"

namespace vossik {

// The connection was lost, and the client tries to get it back.
Banner* reconnectingBanner(std::function<void()> disconnect);
// The user's kill switch holds all traffic back: while the client gets a lost connection back, or until the
// user connects himself.
Banner* killSwitchBanner(bool isReconnecting, std::function<void()> disconnect);
// The connection stands, but its node does not answer.
Banner* silentNodeBanner();
// The same, because the computer has no network.
Banner* noNetworkBanner();
// The user has chosen TUN, and the system's proxy stands in for it.
Banner* missingTunBanner();

struct ManualProxy {
    std::optional<int> httpPort;
    std::optional<int> socksPort;
    QString reason; // may be empty

    bool operator==(const ManualProxy&) const = default;
};
// The connection stands, but the system does not use it by itself. The user can close it.
Banner* manualProxyNotice(const ManualProxy& proxy);

// Dial-up and VPN entries of Windows that may still lead to our proxy. The user can close it.
Banner* lostProxyEntriesNotice(const QStringList& names);

// Why the service has stopped this client.
struct ServicePauseRecord {
    QString reason; // a code
    QString message;
    QString scope;
    QString scopeTarget;
    QString incidentId;
    bool needsCoreUpdate = false;
    bool isForOneNode = false; // he may connect to any other

    bool operator==(const ServicePauseRecord&) const = default;
};

// Covers the window until the service lifts the pause, or until the user has read that it is for one node;
// other dialogs too, unless it takes a newer client.
class ServicePausedCard : public DialogBarrier {
    Q_OBJECT

public:
    ServicePausedCard(const QWidget* context, const ServicePauseRecord& pause);

Q_SIGNALS:
    void acknowledged();

protected:
    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
};

} // namespace vossik

// Watches the connection and the service, and keeps above all pages what the user must know of them.
#pragma once

#include "base/async/notifier.h"
#include "tunnel/connection_state.h"
#include "ui/home/status_banners.h"

#include <QPointer>

namespace vossik {

class StatusNotices : public QObject {
    Q_OBJECT

public:
    // In the window of `context`. `disconnect` ends the connection, and with it the kill switch's block.
    StatusNotices(QWidget* context, const Notifier<ConnectionState>& connection,
                  const Notifier<bool>& isOnline, std::function<void()> disconnect);
    ~StatusNotices() override;

    // None once the service lets the client work again.
    void setServicePause(const std::optional<ServicePauseRecord>& pause);

Q_SIGNALS:
    // The user has read that the service has paused him, and would like to go on.
    void pauseAcknowledged();

private:
    void show();
    void showManualProxy(const ConnectionState& state);

    QWidget* m_context;
    const Notifier<ConnectionState>& m_connection;
    const Notifier<bool>& m_isOnline;
    const std::function<void()> m_disconnect;
    QPointer<Banner> m_reconnecting;
    QPointer<Banner> m_killSwitch;
    QPointer<Banner> m_blocked;
    QPointer<Banner> m_silentNode;
    QPointer<Banner> m_noNetwork;
    QPointer<Banner> m_missingTun;
    QPointer<Banner> m_manualProxy;
    std::optional<ManualProxy> m_toldProxy; // what the user may have closed
    QPointer<Banner> m_lostEntries;
    QStringList m_lostProxyEntries; // as told
    QPointer<ServicePausedCard> m_paused;
    std::optional<ServicePauseRecord> m_pause;
    Subscription m_connectionChange;
    Subscription m_networkChange;
};

} // namespace vossik

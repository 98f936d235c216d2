// The client's own proxy: whether it runs, on which ports, and for whom.
#pragma once

#include "base/async/scoped_task.h"
#include "foundation/settings_service.h"
#include "tunnel/connection_state.h"
#include "tunnel/lan_proxy_creds.h"
#include "ui/common/notices.h"
#include "ui/common/section_card.h"

namespace vossik {

class LocalProxySection : public SectionCard {
    Q_OBJECT

public:
    struct Services {
        SettingsService& settings;
        LanProxyCreds& lanCredentials;
        const Notifier<ConnectionState>& connection;
        // To a running connection.
        std::function<void()> applyPorts;
        std::function<void()> applySettings;
    };
    explicit LocalProxySection(Services services, QWidget* parent = nullptr);

    TaskScope& taskScope() { return m_scope; }

private:
    QWidget* makeStatus();
    void showStatus();
    ScopedTask editLocalProxyPorts();
    ScopedTask editLanExposure();

    const Services m_services;
    TextLabel* m_socks;
    TextLabel* m_http;
    StatusChip* m_state;
    Subscription m_settingsChange;
    Subscription m_connectionChange;
    TaskScope m_scope;
};

} // namespace vossik

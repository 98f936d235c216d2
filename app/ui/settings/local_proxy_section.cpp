#include "ui/settings/local_proxy_section.h"

#include "ui/common/feedback_toast.h"
#include "ui/settings/lan_exposure_dialog.h"
#include "ui/settings/local_ports_dialog.h"

#include <QHBoxLayout>

namespace vossik {

LocalProxySection::LocalProxySection(Services services, QWidget* parent)
    : SectionCard(&AppLocalizations::localProxy, {}, parent)
    , m_services(std::move(services))
    , m_socks(new TextLabel(appTextTheme::code))
    , m_http(new TextLabel(appTextTheme::code))
    , m_state(new StatusChip)
    , m_settingsChange(m_services.settings.observe([this](const Settings&) { showStatus(); }))
    , m_connectionChange(m_services.connection.observe([this](const ConnectionState&) { showStatus(); })) {
    auto* ports =
        new SettingRow(Icon::plug, {u"配置端口", u"Configure ports"},
                       {u"修改本地 SOCKS / HTTP 监听端口", u"Change local SOCKS / HTTP listen ports"});
    ports->setObjectName(QStringLiteral("settings_configure_ports"));
    auto* lan = new SettingRow(Icon::router, {u"局域网共享", u"LAN exposure"},
                               {u"允许同一局域网设备使用此代理（带凭据）",
                                u"Allow other LAN devices to use this proxy (with credentials)"});
    lan->setObjectName(QStringLiteral("settings_lan_share"));
    add(makeStatus());
    addRow(ports);
    addRow(lan);
    connect(ports, &SettingRow::clicked, this, &LocalProxySection::editLocalProxyPorts);
    connect(lan, &SettingRow::clicked, this, &LocalProxySection::editLanExposure);
    showStatus();
}

QWidget* LocalProxySection::makeStatus() {
    auto* status = new QWidget;
    status->setObjectName(QStringLiteral("settings_local_proxy_status"));
    auto* row = new QHBoxLayout(status);
    row->setContentsMargins({});
    row->setSpacing(20);
    row->addWidget(m_socks);
    row->addWidget(m_http);
    row->addStretch();
    row->addWidget(m_state);
    return status;
}

void LocalProxySection::showStatus() {
    const ConnectionState& connection = m_services.connection.value();
    const auto portText = [&](int port) {
        return connection.isRunning && port > 0 ? QString::number(port) : QStringLiteral("--");
    };
    m_socks->setText(QStringLiteral("SOCKS:") + (m_services.settings.current().enableSocksProxy
                                                     ? portText(connection.socksPort)
                                                     : QStringLiteral("OFF")));
    m_http->setText(QStringLiteral("HTTP:") + portText(connection.httpPort));
    if (connection.isRunning)
        m_state->setState({u"运行中", u"Active"}, &AppPalette::success);
    else
        m_state->setState({u"未连接", u"Inactive"}, &AppPalette::textSecondary);
}

ScopedTask LocalProxySection::editLocalProxyPorts() {
    using Result = LocalPortsDialog::Result;
    const Result result =
        (co_await showAppDialog<Result>(this, [this](std::function<void(Result)> close) {
            return new LocalPortsDialog(m_services.settings, m_services.applyPorts, std::move(close));
        })).value_or(Result::cancelled);
    if (result == Result::cancelled)
        co_return;
    showAppSnackBar(this,
                    result == Result::saved ? UiText(u"端口已保存", u"Ports saved")
                                            : UiText(u"端口已重置", u"Ports reset"),
                    SnackBarKind::success);
}

ScopedTask LocalProxySection::editLanExposure() {
    const std::optional<LanCredentials> stored = co_await m_services.lanCredentials.read();
    const std::optional<bool> isSaved =
        co_await showAppDialog<bool>(this, [this, &stored](std::function<void(bool)> close) {
            return new LanExposureDialog(m_services.settings, m_services.lanCredentials, stored,
                                         m_services.applySettings, std::move(close));
        });
    if (isSaved.value_or(false))
        showAppSnackBar(this, &AppLocalizations::lanProxySettingsSaved, SnackBarKind::success);
}

} // namespace vossik

#include "shell/connection_services.h"

#include "engine/plugins/local_notifications.h"
#include "engine/plugins/window_manager.h"

namespace vossik {

ConnectionServices::ConnectionServices(ClientServices& client)
    : client(client)
    , m_coreChange(client.tunnel.observe([this](const ConnectionState& state) {
        core.set(state);
        routeMode.probe().detach();
    }))
    , m_speedChange(client.outboundRates.rates().observe([this](const CoredTrafficRate::Rates& rates) {
        LiveSpeeds shown;
        for (const auto& [tag, rate] : rates)
            shown[tag] = {rate.upload, rate.download};
        speeds.set(std::move(shown));
    })) {}

Task<> ConnectionServices::send(ClientEvent event) {
    event.deviceId = client.reportContext.deviceId().value_or(QString());
    event.userId = client.reportContext.userId();
    co_await client.events.enqueueOperationalEvent(event.outboxRecord());
}

Task<bool> ConnectionServices::isWindowVisible() {
    co_return client.plugins.windowManager.isVisible();
}

Task<> ConnectionServices::notifyDesktop(UiText title, UiText text) {
    const auto chosen = localeFromLanguageSetting(client.settings.current().language);
    const AppLocalizations& strings =
        lookupStringsForLocale(resolveLocale(chosen ? QList{*chosen} : systemLocales()));
    if (!client.plugins.localNotifications.notify(title.in(strings), text.in(strings)))
        throw SystemError(QStringLiteral("the system took no notification"));
    co_return;
}

} // namespace vossik

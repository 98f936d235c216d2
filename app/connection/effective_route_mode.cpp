#include "connection/effective_route_mode.h"

#include "base/error.h"

namespace vossik {

EffectiveRouteMode::EffectiveRouteMode(Services services)
    : m_services(std::move(services)) {
    SettingsService& settings = m_services.settings;
    m_settingsWatch.push_back(settings.observe(&Settings::routeMode, [this](RouteMode) { refresh(); }));
    m_settingsWatch.push_back(settings.observe(&Settings::tunnelMode, [this](TunnelMode) { refresh(); }));
    refresh();
}

Subscription EffectiveRouteMode::observe(std::function<void(RouteMode)> observer) const {
    return m_current.observe(std::move(observer));
}

bool EffectiveRouteMode::isRuleModeBlocked() {
    if (m_services.settings.current().tunnelMode != TunnelMode::tun)
        return false;
    if (!m_askedAt || m_services.clock.steady() - *m_askedAt >= std::chrono::seconds(15))
        probe().detach();
    return !m_areTunRulesSupported;
}

RouteMode EffectiveRouteMode::resolve(RouteMode mode) {
    return mode == RouteMode::rule && isRuleModeBlocked() ? RouteMode::global : mode;
}

void EffectiveRouteMode::refresh() {
    m_current.set(resolve(m_services.settings.current().routeMode));
}

Task<bool> EffectiveRouteMode::choose(RouteMode mode) {
    m_current.set(resolve(mode));
    return m_services.settings.setRouteMode(mode);
}

Task<> EffectiveRouteMode::probe() {
    return m_probe.run([this] { return ask(); });
}

Task<> EffectiveRouteMode::ask() {
    std::optional<bool> answer;
    try {
        answer = co_await m_services.probeTunRules();
    } catch (const std::exception&) {
        m_services.log(QStringLiteral("[TunRuleRouting] capability probe failed: ") +
                       errorText(std::current_exception()));
    }
    m_askedAt = m_services.clock.steady();
    if (!answer || *answer == m_areTunRulesSupported)
        co_return;
    m_areTunRulesSupported = *answer;
    m_services.log(QStringLiteral("[TunRuleRouting] kernel capability changed: tun_rule_routing_supported=%1")
                       .arg(*answer ? QStringLiteral("true") : QStringLiteral("false")));
    refresh();
}

} // namespace vossik

#include "api/legacy/legacy_road.h"

namespace vossik {

Task<> LegacyRoad::sealOldCredentials() {
    const std::pair<QString, const StoredName&> credentials[] = {
        {QStringLiteral("api_token"), storedNames::authApiToken},
        {QStringLiteral("api_auth_data"), storedNames::authApiAuthData},
        {QStringLiteral("panel_cookie"), storedNames::authPanelCookie},
    };
    const auto log = [this](const QString& line) { services.log(QStringLiteral("[ApiConfig] ") + line); };
    try {
        if (co_await services.storage.containsKey(storedNames::authApiToken) ||
            !services.preferences.contains(credentials[0].first))
            co_return;
        log(QStringLiteral("Migrating auth data to secure storage..."));
        for (const auto& [entry, name] : credentials) {
            const QString value = services.preferences.readText(entry).value_or(QString());
            if (!value.isEmpty())
                co_await services.storage.write(name, value);
            co_await services.preferences.remove(entry);
        }
        log(QStringLiteral("Migration completed"));
    } catch (const Error& failure) {
        log(QStringLiteral("Migration error: ") + failure.text());
    }
}

QStringList LegacyRoad::addresses() const {
    QStringList known = {middlewares.currentUrl()};
    for (const MiddlewareNode& node : middlewares.nodes())
        known += node.url;
    if (const std::optional<QString> domain = domains.currentDomain())
        known += *domain;
    for (const ApiDomainNode& node : domains.nodes())
        known += node.domain;
    known += services.addresses;

    QStringList usable;
    for (const QString& address : known)
        if (const std::optional<QString> url = middlewareUrl(address); url && !usable.contains(*url))
            usable += *url;
    return usable;
}

} // namespace vossik

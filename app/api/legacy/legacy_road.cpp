#include "api/legacy/legacy_road.h"

namespace vossik {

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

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

bool LegacyRoad::isPrivate(const QString& address) const {
    const auto& nodes = middlewares.nodes();
    const auto node = std::ranges::find(nodes, address, &MiddlewareNode::url);
    const bool isBuiltIn = std::ranges::any_of(
        services.addresses, [&](const QString& known) { return middlewareUrl(known) == address; });
    const bool isVouchedFor = isBuiltIn || (node != nodes.end() && node->isVouchedFor);
    // Where none is in clear, nobody on the way could ever name one.
    return isSecure(address) && (isVouchedFor || std::ranges::all_of(addresses(), isSecure));
}

} // namespace vossik

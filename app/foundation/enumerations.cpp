/*
 * Translates enumeration values to and from the fixed texts of settings and codes. An unknown
 * tunnel mode gets a default, an unknown transport mode none.
 */
#include "foundation/enumerations.h"

namespace vossik {

QString storedText(TunnelMode mode) {
    switch (mode) {
    case TunnelMode::proxyOnly:
        return QStringLiteral("proxy_only");
    case TunnelMode::systemProxy:
        return QStringLiteral("system_proxy");
    case TunnelMode::tun:
        return QStringLiteral("tun");
    }
    // Reached just by a number outside the enumeration, as the switch covers its three values.
    return {};
}

TunnelMode tunnelModeOf(QStringView stored) {
    if (stored == u"tun")
        return TunnelMode::tun;
    // "system_proxy" needs no test of its own, since it shares its result with unknown and empty
    // texts.
    return stored == u"proxy_only" ? TunnelMode::proxyOnly : TunnelMode::systemProxy;
}

std::optional<ClientBootstrapTransportMode> transportModeOf(QStringView setting) {
    if (setting == u"v3-required")
        return ClientBootstrapTransportMode::v3Required;
    return setting == u"legacy" ? std::optional(ClientBootstrapTransportMode::legacy) : std::nullopt;
}

QString codeText(SubscriptionAccessReason reason) {
    return reason == SubscriptionAccessReason::expired ? QStringLiteral("subscription_expired")
                                                       : QStringLiteral("subscription_quota_exceeded");
}

} // namespace vossik

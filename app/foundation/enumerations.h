// Closed sets of values that several folders share. Their names appear in logs and stored settings.
#pragma once

#include "base/enumeration.h"

namespace vossik {

// How traffic reaches the core.
VOSSIK_ENUMERATION(TunnelMode, proxyOnly, systemProxy, tun);

// "proxy_only", "system_proxy", "tun"
QString storedText(TunnelMode mode);
// Anything unknown is systemProxy.
TunnelMode tunnelModeOf(QStringView stored);

VOSSIK_ENUMERATION(RouteMode, rule, global);

VOSSIK_ENUMERATION(AppThemeMode, system, light, dark);

// Why a connection could not be made or kept.
VOSSIK_ENUMERATION(ConnectionFailureKind, authOrPolicy, capabilityMissing, chainCoreUnsupported,
                   chainEntryProtocolUnsupported, chainExitProtocolUnsupported, chainExitUnavailable,
                   cleanupPending, connectTimeout, connectionRefused, connectionReset, corePanic,
                   coreUnavailable, dnsFailure, engineState, handshake, hostPreparationFailed, listenerFailed,
                   localPortInUse, macTunCleanupUnconfirmed, macTunHelperUnavailable, noNetwork,
                   nodeConfiguration, openWrtDataPlaneFailure, openWrtTunUnavailable, realityHandshake,
                   routeFailed, routingRegexUnsupported, ruleMetadataUnavailable, startupRecoveryRequired,
                   systemProxyRestoreFailed, tlsHandshake, tunDataPlaneFailure, tunDnsFailure,
                   tunResourceGuard, tunRouteFailure, tunUnavailable, unknown, vpnEstablishmentTimeout,
                   vpnPermissionDenied, warmupTimeout, windowsSystemProxyRestoreFailed);

VOSSIK_ENUMERATION(LatencyFailureKind, targetUnreachable, transportFailed, unknown);

VOSSIK_ENUMERATION(WindowsTunPreflightStatus, ready, notApplicable, needsAdmin, arm64Unsupported,
                   wintunDriverMissing);

// How a switch to another node in a running connection ended.
VOSSIK_ENUMERATION(EgressSwitchStatus, committed, committedButNotPersisted, dataPlaneUnavailable, failed,
                   superseded);

VOSSIK_ENUMERATION(TransactionalEgressRecoveryPhase, pending, armed, committed, applied);

VOSSIK_ENUMERATION(AirportConfigError, invalidAirportId, airportDisabled, fetchFailed, networkError,
                   transportModeInvalid);

// Which form of the service's API an airport speaks.
VOSSIK_ENUMERATION(ClientBootstrapTransportMode, legacy, v3Required);

// "legacy" or "v3-required", as the client is built; none for anything else.
std::optional<ClientBootstrapTransportMode> transportModeOf(QStringView setting);

VOSSIK_ENUMERATION(ClientBootstrapFailure, airportInactive, airportNotFound, invalidScope, malformedBody,
                   noTrustedOrigin, redirectRefused, requestRejected, responseTooLarge, schemaInvalid,
                   scopeMismatch, timeout, transport, unavailable);

// Why an account's subscription gives no access.
VOSSIK_ENUMERATION(SubscriptionAccessReason, expired, quotaExceeded);

// "subscription_expired", "subscription_quota_exceeded"
QString codeText(SubscriptionAccessReason reason);

VOSSIK_ENUMERATION(BreadcrumbLevel, info, warning, error);

} // namespace vossik

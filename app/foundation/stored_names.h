// The names under which secure storage keeps values. Each says how its value is kept, so that no secret can
// lie in clear because of a misspelt name.
#pragma once

#include <QString>
#include <vector>

namespace vossik {

struct StoredName {
    enum class Protection {
        none,    // stored as it is
        sealed,  // what cannot be opened reads as absent
        guarded, // sealed, and what cannot be opened is a failure: whoever took it for absent would repeat an
                 // order or lose an identity
    };

    QString text;
    Protection protection = Protection::none;
};

namespace storedNames {

inline StoredName sealed(QStringView text) {
    return {text.toString(), StoredName::Protection::sealed};
}
inline StoredName guarded(QStringView text) {
    return {text.toString(), StoredName::Protection::guarded};
}

inline const StoredName masterKey = sealed(u"security_master_key");
inline const StoredName masterKeySalt = sealed(u"security_master_key_salt");
inline const StoredName keyTimestamp = sealed(u"security_key_timestamp");
inline const StoredName keyId = sealed(u"security_key_id");
inline const StoredName keyInfo = sealed(u"security_key_info");
inline const StoredName aesKeyHash = sealed(u"security_aes_key_hash");
inline const StoredName rsaPublicKey = sealed(u"security_rsa_public_key");
inline const StoredName rsaPrivateKey = sealed(u"security_rsa_private_key");
inline const StoredName crashDumpKey = sealed(u"security_crash_dump_key");
inline const StoredName errorJournalKey = sealed(u"security_error_journal_key");
inline const StoredName refreshCredential = sealed(u"security_refresh_credential");
inline const StoredName authApiToken = sealed(u"auth_api_token");
inline const StoredName authApiAuthData = sealed(u"auth_api_auth_data");
inline const StoredName authPanelCookie = sealed(u"auth_panel_cookie");
inline const StoredName authV2SessionToken = sealed(u"auth_v2_session_token");
inline const StoredName authRememberedPassword = sealed(u"auth_remembered_password");
inline const StoredName lanProxyUser = sealed(u"lan_proxy_user");
inline const StoredName lanProxyPassword = sealed(u"lan_proxy_pass");
inline const StoredName deviceId = sealed(u"device_id");
inline const StoredName deviceName = sealed(u"device_name");
inline const StoredName deviceRegisteredAt = sealed(u"device_registered_at");
inline const StoredName userId = sealed(u"user_id");
inline const StoredName airportConfig = sealed(u"airport_config");
inline const StoredName airportConfigTimestamp = sealed(u"airport_config_timestamp");
inline const StoredName runtimeAirportId = sealed(u"runtime_airport_id");
inline const StoredName middlewareNodes = sealed(u"middleware_nodes");
inline const StoredName apiDomainNodes = sealed(u"api_domain_nodes");
inline const StoredName apiDomainSticky = sealed(u"api_domain_sticky");
inline const StoredName subscriptionNodesSnapshot = sealed(u"subscription_nodes_snapshot");
inline const StoredName v3BootstrapCache = sealed(u"v3_bootstrap_cache");
inline const StoredName entryPoolSnapshot = sealed(u"entry_pool_snapshot");
inline const StoredName userSubscriptions = sealed(u"user_subscriptions");
inline const StoredName paymentPlanOrderSubmissionFences{
    QStringLiteral("payment_plan_order_submission_fences"), StoredName::Protection::guarded};
inline const StoredName chainProxyEnabled = guarded(u"chain_proxy_enabled");
inline const StoredName clientIdentityPendingOperation{
    QStringLiteral("security_client_identity_pending_operation"), StoredName::Protection::guarded};
inline const StoredName clientIdentityKeyBundle = guarded(u"security_client_identity_key_bundle");
inline const StoredName clientIdentityAuthOperations{
    QStringLiteral("security_client_identity_auth_operations"), StoredName::Protection::guarded};
inline const StoredName desktopQrLoginOperation = guarded(u"security_desktop_qr_login_operation");
inline const StoredName clientMutationOperations = guarded(u"security_client_mutation_operations");

} // namespace storedNames

// All whose values are sealed.
const std::vector<StoredName>& sealedNames();

} // namespace vossik

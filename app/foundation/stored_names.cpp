#include "foundation/stored_names.h"

namespace vossik {

const std::vector<StoredName>& sealedNames() {
    using namespace storedNames;
    static const std::vector<StoredName> names = {masterKey,
                                                  masterKeySalt,
                                                  keyTimestamp,
                                                  keyId,
                                                  keyInfo,
                                                  aesKeyHash,
                                                  rsaPublicKey,
                                                  rsaPrivateKey,
                                                  crashDumpKey,
                                                  errorJournalKey,
                                                  refreshCredential,
                                                  authApiToken,
                                                  authApiAuthData,
                                                  authPanelCookie,
                                                  authV2SessionToken,
                                                  authRememberedPassword,
                                                  lanProxyUser,
                                                  lanProxyPassword,
                                                  deviceId,
                                                  deviceName,
                                                  deviceRegisteredAt,
                                                  userId,
                                                  airportConfig,
                                                  airportConfigTimestamp,
                                                  runtimeAirportId,
                                                  middlewareNodes,
                                                  apiDomainNodes,
                                                  apiDomainSticky,
                                                  subscriptionNodesSnapshot,
                                                  v3BootstrapCache,
                                                  entryPoolSnapshot,
                                                  userSubscriptions,
                                                  paymentPlanOrderSubmissionFences,
                                                  chainProxyEnabled,
                                                  clientIdentityPendingOperation,
                                                  clientIdentityKeyBundle,
                                                  clientIdentityAuthOperations,
                                                  desktopQrLoginOperation,
                                                  clientMutationOperations};
    return names;
}

} // namespace vossik

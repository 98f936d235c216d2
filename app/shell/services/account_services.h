// Signing in, and what the service tells of the account.
#pragma once

#include "account/account_overview.h"
#include "account/auth_api.h"
#include "account/core_api.h"
#include "account/device_manager.h"
#include "account/legacy_account_actions.h"
#include "account/qr_login_flow.h"
#include "account/remembered_credentials.h"
#include "api/security_initializer.h"
#include "shell/services/report_services.h"

namespace vossik {

// Owns the objects for signing in, the session, devices and QR login, and wires them to storage,
// the service road and reports. Nearly all are built by the initializers beside them, in the order
// they are declared, so a member may use only those above it while being built. Many callbacks
// capture `this`, so the struct must stay where it was built and not be copied or moved.
struct AccountServices {
private:
    StorageServices& m_storage;
    ServiceRoad& m_road;
    ReportServices& m_reports;
    // Short names for parts of the storage services. They are bound through `m_storage`, so they
    // must stay below it.
    Clock& m_clock = m_storage.clock;
    RandomSource& m_random = m_storage.random;
    const LogLine& m_log = m_storage.log;

public:
    // Who wants to hear of the account's subscription.
    struct Listeners {
        std::function<void()> subscriptionRead;
        std::function<void(const QString&)> subscriptionVersion; // with each heartbeat
    };
    // Sets only what comes from outside; the remaining members then follow from their own
    // initializers.
    AccountServices(StorageServices& storage, ServiceRoad& road, ReportServices& reports, Listeners listeners)
        : m_storage(storage)
        , m_road(road)
        , m_reports(reports)
        , m_listeners(std::move(listeners)) {}

private:
    // Must stay above `api` and `devices`, which take their callbacks from it while they are
    // built. Further down, they would read functions that do not exist yet.
    const Listeners m_listeners;

public:
    // Comes before the members below that are handed the session. Its callback closes the debug
    // log's two-factor session.
    AccountSession session{m_road.session, m_road.api, m_storage.preferences, m_clock,
                           [this] { m_storage.debugLog.closeTwoFactorSession(); }};
    IdentityActions identityActions{m_road.identity,
                                    m_road.identityStorage,
                                    m_road.encryptedHttp,
                                    m_road.session,
                                    m_road.airport,
                                    m_clock,
                                    m_random,
                                    m_log};
    LegacyAccountActions legacyActions{m_road.api, m_road.identity, m_road.session, m_road.airport};
    // Both kinds of actions exist in either case; `isLegacy` chooses between them once, while this
    // is built. The cast gives both branches the common type `AccountActions`, without which the
    // conditional would not compile.
    AuthApi auth{m_road.isLegacy ? static_cast<AccountActions&>(legacyActions) : identityActions,
                 m_road.api,
                 m_road.identity,
                 session,
                 m_road.session,
                 m_road.airport,
                 m_storage.secureStorage,
                 m_storage.preferences};
    TolvV2CoreApi api{m_road.api, session, m_listeners.subscriptionRead, m_log};
    // Gets the listener that is told the subscription version with each heartbeat.
    DeviceManager devices{{.calls = m_road.api,
                           .storage = m_storage.secureStorage,
                           .installation = m_road.installation,
                           .fingerprint = m_road.fingerprint,
                           .clock = m_clock,
                           .random = m_random,
                           .notifySubscriptionVersion = m_listeners.subscriptionVersion,
                           .log = m_log,
                           .print = m_storage.print}};
    // Asks for the device list through a callback, so nothing is fetched while the members are
    // being built.
    AccountOverview overview{session, [this] { return devices.fetchDeviceListShared(); }, m_road.session,
                             m_road.airport};
    // Reads `isOnline` on each call and so sees the network come and go.
    DesktopQrLogin qrCodes{{.identity = m_road.identity,
                            .storage = m_road.identityStorage,
                            .actions = identityActions,
                            .service = m_road.encryptedHttp,
                            .session = m_road.session,
                            .airport = m_road.airport,
                            .clock = m_clock,
                            .random = m_random,
                            .isOnline = [this] { return m_road.isOnline.value(); }}};
    // Joins the parts declared above it: codes, actions, sign-in, session and devices. Clearing
    // the caches and reloading the airport configuration are passed as callbacks, which run when
    // the flow calls for them.
    QrLoginFlow qrLogin{{.codes = qrCodes,
                         .actions = identityActions,
                         .auth = auth,
                         .identity = m_road.identity,
                         .session = session,
                         .devices = devices,
                         .generation = m_road.session,
                         .airport = m_road.airport,
                         .clock = m_clock,
                         .clearSubscriptionCaches = [this] { return m_storage.accountBound.leaveAccount(); },
                         .refreshAirportConfig = [this] { return refreshAirportConfig(); },
                         .log = m_log}};
    RememberedCredentialsStore rememberedCredentials{m_storage.preferences, m_storage.secureStorage};

    // Gets device setup, crash log migration and report sending as callbacks to call when it is
    // ready for them. `legacy` is a bare pointer; `m_road` goes on owning the object.
    SecurityInitializer security{
        {.storage = m_storage.secureStorage,
         .airport = m_road.airportService,
         .keys = m_road.keys,
         .initializeDevices = [this] { return devices.initialize(); },
         .migrateCrashLogs = [this] { return m_reports.crashes.processNativeCrashDumps(); },
         .sendCrashReports = [this] { return m_reports.sendCrashReports(); },
         .temporaryFolder = QDir::tempPath(),
         .trace = m_storage.trace,
         .clock = m_clock,
         .log = m_log,
         .legacy = m_road.legacy.get()}};

private:
    // Waits for the reload and passes on no result, which gives the QR login flow the plain task
    // it is handed.
    Task<> refreshAirportConfig() { co_await m_road.airportService.reload(); }
};

} // namespace vossik

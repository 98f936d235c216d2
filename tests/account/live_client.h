// A client's way from its account services to the stand-in service and back, all of it real. Another one on
// the same folder is the next start.
#pragma once

#include "account/auth_api.h"
#include "account/device_manager.h"
#include "api/airport_key_server.h"
#include "api/api_service.h"
#include "api/direct_http_client.h"
#include "api/server_connector.h"
#include "standins/service/service.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/fake_command_runner.h"
#include "tests/support/seeded_random.h"

#include <QFileInfo>
#include <QTemporaryDir>
#include <gmock/gmock.h>

namespace vossik {

// Knows what is under way, and can be cut off.
class WatchedHttp final : public HttpClient {
public:
    explicit WatchedHttp(HttpClient& inner)
        : m_inner(inner) {}

    Task<HttpResponse> send(HttpRequest request) override {
        if (isOffline)
            throw HttpNetworkException(request.method, request.url.toString(), {}, true,
                                       QStringLiteral("offline"));
        const Task<HttpResponse> sending = m_inner.send(std::move(request));
        ++underway;
        co_await sending.end();
        --underway;
        co_return co_await sending;
    }

    bool isOffline = false;
    int underway = 0;

private:
    HttpClient& m_inner;
};

struct LiveClient {
    LiveClient(const QString& place, FakeClock& clock, const standin::Service& service,
               SecureSocketContextProvider& trust)
        : folder(place)
        , clock(clock)
        , origin(QString::fromStdString(service.origin()))
        , trust(trust) {}
    ~LiveClient() { waitUntilQuiet(); }

    // As the start of the client does it; false without a network and without a kept configuration.
    bool start() {
        await(storage.ensureInitialized());
        const bool isReady = !await(airportService.ensureConfig());
        await(devices.initialize());
        return isReady;
    }

    // Until nothing more happens without a timer.
    void waitUntilQuiet() {
        settle();
        while (http.underway > 0) {
            runUntil([this] { return http.underway == 0; });
            settle();
        }
    }

    static Task<MachineFacts> machine() { co_return MachineFacts{.hostName = QStringLiteral("DESK")}; }
    static Task<QStringList> addressesOf(QString host) { co_return QStringList(host); }

    const QString folder;
    FakeClock& clock;
    const QString origin;
    QStringList lines;
    const LogLine log = [this](const QString& line) { lines += line; };
    SecureRandom random;
    PreferencesStore preferences{folder + QStringLiteral("/preferences.json"), log};
    SecureStorageService storage{preferences, random, machine, log, [](const QString&, const QString&) {}};
    DeviceFingerprint fingerprint{machine,
                                  {[] { return QStringLiteral("machine"); }, [] { return QSize(800, 600); },
                                   [] { return std::vector{NetworkKind::ethernet}; }},
                                  log};
    InstallationIdentifier installation{storage, random, [this] { return fingerprint.machineIds(); }, log};
    IdentityStorage records{storage, preferences, log};
    AirportConfig airport;
    SessionGeneration generation;

    SecureSocketContextProvider& trust;
    CertificatePinning pinning{{}, {}, {}, log};
    ServerConnector connector{addressesOf, trust, pinning, clock, random, log};
    ConnectionPool pool{[this](QUrl url, Deadline deadline) { return connector.connect(url, deadline); },
                        clock, log};
    DirectHttpClient direct{pool, clock, log};
    WatchedHttp http{direct};
    AirportKeyServer keyServer{http, airport};
    ClientIdentity identity{records,   storage, installation, airport, generation,
                            keyServer, clock,   random,       log};
    KeyManager keys{[this](bool isForced) { return identity.ensureIdentityKey(isForced); }, clock, log};

    FakeCommandRunner commands;
    RustFfiBindings core{{QFileInfo(QStringLiteral(VLKCORE_full)).path(), {}, {}}, commands, log};
    ProviderSelection selection{core, clock};
    const std::function<Task<QString>()> deviceId = [this] { return identity.deviceId(); };
    EncryptedHttpClient sealed{{.http = http,
                                .keys = keys,
                                .airport = airport,
                                .session = generation,
                                .deviceId = deviceId,
                                .candidateBaseUrls = [this] { return QStringList(origin); },
                                .capabilityHeaders = [this] { return selection.capabilityHeaders(); },
                                .clock = clock,
                                .random = random,
                                .log = log}};
    ClientMutationJournal journal{records};
    ClientMutationSender mutations{
        {.client = sealed,
         .journal = journal,
         .selection = selection,
         .airport = airport,
         .deviceId = deviceId,
         .authority = [this](bool isForSession) { return identity.requestAuthority(isForSession); },
         .geoCapabilities = [] { return Json::object(); },
         .clock = clock,
         .random = random}};
    BootstrapClient bootstrap{http, clock, {origin}};
    AirportService airportService{ClientBootstrapTransportMode::v3Required,
                                  airport,
                                  bootstrap,
                                  selection,
                                  storage,
                                  deviceId,
                                  clock,
                                  log};
    ApiService api{{.client = sealed,
                    .mutations = mutations,
                    .selection = selection,
                    .airportService = airportService,
                    .airport = airport,
                    .session = generation,
                    .deviceId = deviceId,
                    .sessionToken = [this] { return identity.readSessionToken(); },
                    .geoCapabilities = [] { return Json::object(); },
                    .clock = clock}};

    AccountSession session{generation, api, preferences, clock, [] {}};
    IdentityActions actions{identity, records, sealed, generation, airport, clock, random, log};
    AuthApi auth{actions, api, identity, session, generation, airport, storage, preferences};
    DeviceManager devices{{.calls = api,
                           .storage = storage,
                           .installation = installation,
                           .fingerprint = fingerprint,
                           .clock = clock,
                           .random = random,
                           .notifySubscriptionVersion = [](const QString&) {},
                           .log = log,
                           .print = log}};
};

// The service with two accounts, and a place for the client's files.
struct LiveTest : testing::Test {
    LiveTest() {
        clock.setNow(std::chrono::system_clock::now());
        for (const char* email : {"first@example.com", "second@example.com"})
            service.control({{"event", "add_account"}, {"email", email}, {"password", "pass word 1"}});
    }
    void TearDown() override { EXPECT_THAT(service.complaints(), testing::IsEmpty()); }

    std::unique_ptr<LiveClient> start() {
        auto client = std::make_unique<LiveClient>(folder.path(), clock, service, trust);
        client->start();
        return client;
    }
    static Json login(LiveClient& client, const QString& email = QStringLiteral("first@example.com")) {
        return await(client.auth.login(email, QStringLiteral("pass word 1")));
    }
    int requests(const char* action) {
        return service.control({{"report", true}}).at("calls").value(action, 0);
    }

    QTemporaryDir folder;
    FakeClock clock;
    standin::Service service;
    // Reading the system's certificates takes longer than all else that a start does.
    SecureSocketContextProvider trust{[](const QString&) {},
                                      QByteArray::fromStdString(service.rootCertificate())};
};

} // namespace vossik

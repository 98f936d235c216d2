// A client as the product puts it together, from the socket to the named action, on the stand-in service.
// Another one on the same folder is the next start.
#pragma once

#include "api/airport_key_server.h"
#include "api/airport_service.h"
#include "api/api_service.h"
#include "api/direct_http_client.h"
#include "api/server_connector.h"
#include "foundation/identifiers.h"
#include "identity/device_fingerprint.h"
#include "identity/scoped_identity.h"
#include "standins/service/service.h"
#include "tests/support/async.h"
#include "tests/support/fake_command_runner.h"

#include <QFileInfo>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace vossik {

// Knows what is under way, and can be cut off.
class WatchedHttp final : public HttpClient {
public:
    explicit WatchedHttp(HttpClient& inner)
        : m_inner(inner) {}

    Task<HttpResponse> send(HttpRequest request) override {
        if (detour)
            co_return co_await detour->send(std::move(request));
        if (isOffline)
            throw RhttpNetworkException(request.method, request.url.toString(), {}, true,
                                        QStringLiteral("offline"));
        const Task<HttpResponse> sending = m_inner.send(std::move(request));
        ++underway;
        co_await sending.end();
        --underway;
        co_return co_await sending;
    }

    bool isOffline = false;
    int underway = 0;
    HttpClient* detour = nullptr; // that takes all requests instead

private:
    HttpClient& m_inner;
};

struct ServiceClient {
    ServiceClient(const QString& place, Clock& clock, const standin::Service& service,
                  SecureSocketContextProvider& trust)
        : ServiceClient(place, clock, QString::fromStdString(service.origin()), trust) {}
    // For a service in another process, or with further addresses.
    ServiceClient(QString place, Clock& clock, QString origin, SecureSocketContextProvider& trust,
                  const QStringList& furtherOrigins = {})
        : folder(std::move(place))
        , clock(clock)
        , origin(std::move(origin))
        , trust(trust)
        , bootstrap(http, clock, QStringList(this->origin) + furtherOrigins) {}
    ~ServiceClient() { waitUntilQuiet(); }

    // Finds the airport and signs in. The account's own services do that in the product.
    void signIn(const QString& email, const QString& password) {
        ASSERT_EQ(await(airportService.ensureConfig()), std::nullopt) << lines.last().toStdString();
        const IdentityKey key = await(identity.ensureIdentityKey());
        const QString operation = randomUuid(random);
        const std::int64_t now = unixSeconds(clock.now());
        const Json answer =
            await(sealed.query(QStringLiteral("/api/v3/client/pre-auth/query"),
                               {{"v", 2},
                                {"a", "auth.login"},
                                {"p", {{"e", email}, {"k", password}}},
                                {"s", nullptr},
                                {"t", now},
                                {"o", {{"id", operation}, {"created_at", now}}}},
                               {{QStringLiteral("idempotency-key"), operation},
                                {QStringLiteral("x-client-operation-created-at"), QString::number(now)}},
                               key));
        await(identity.commitSignIn(RequestScope(generation, airport),
                                    {QStringLiteral("owner"), answer["d"]["s"].get<QString>(), {}}));
    }
    Json ask(const char* action, Json parameters = Json::object()) {
        return await(api.request(QString::fromLatin1(action), std::move(parameters)));
    }

    // Until nothing more happens without a timer.
    void waitUntilQuiet() {
        settle();
        while (http.underway > 0) {
            runUntil([this] { return http.underway == 0; });
            settle();
        }
    }

    EncryptedHttpClient::Services sealedServices(HttpClient& http, KeyManager& keys,
                                                 std::function<QStringList()> addresses) {
        return {.http = http,
                .keys = keys,
                .airport = airport,
                .session = generation,
                .deviceId = deviceId,
                .candidateBaseUrls = std::move(addresses),
                .capabilityHeaders = [this] { return selection.capabilityHeaders(); },
                .clock = clock,
                .random = random,
                .log = log};
    }
    ApiService::Services apiServices(EncryptedHttpClient& client, AirportSource& source,
                                     ClientIdentity& identity) {
        return {.client = client,
                .mutations = mutations,
                .selection = selection,
                .airportService = source,
                .airport = airport,
                .session = generation,
                .deviceId = deviceId,
                .sessionToken = [&identity] { return identity.readSessionToken(); },
                .geoCapabilities = geoCapabilities,
                .clock = clock};
    }

    static Task<MachineFacts> machine() { co_return MachineFacts{.hostName = QStringLiteral("DESK")}; }
    static Task<QStringList> addressesOf(QString host) { co_return QStringList(host); }

    const QString folder;
    Clock& clock;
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
    ConnectionPool pool{
        [this](QUrl url, RequestDeadline deadline) { return connector.connect(url, deadline); }, clock, log};
    DirectHttpClient direct{pool, clock, log};
    WatchedHttp http{direct};
    AirportKeyServer keyServer{http, airport};
    ScopedIdentity identity{records,   storage, installation, airport, generation,
                            keyServer, clock,   random,       log};
    KeyManager keys{[this](bool isForced) { return identity.ensureIdentityKey(isForced); }, clock, log};

    FakeCommandRunner commands;
    RustFfiBindings core{{QFileInfo(QStringLiteral(VLKCORE_full)).path(), {}, {}}, commands, log};
    ProviderSelection selection{core, clock};
    const std::function<Task<QString>()> deviceId = [this] { return identity.deviceId(); };
    const std::function<Json()> geoCapabilities = [] { return Json::object(); };
    EncryptedHttpClient sealed{
        sealedServices(http, keys, [this] { return QStringList(airport.serviceOrigin().value_or(origin)); })};
    ClientMutationJournal journal{records};
    ClientMutationSender mutations{
        {.client = sealed,
         .journal = journal,
         .selection = selection,
         .airport = airport,
         .deviceId = deviceId,
         .authority = [this](bool isForSession) { return identity.identityRequestContext(isForSession); },
         .geoCapabilities = geoCapabilities,
         .clock = clock,
         .random = random}};
    BootstrapClient bootstrap;
    AirportService airportService{ClientBootstrapTransportMode::v3Required,
                                  airport,
                                  bootstrap,
                                  selection,
                                  storage,
                                  deviceId,
                                  clock,
                                  log};
    ApiService api{apiServices(sealed, airportService, identity)};
};

} // namespace vossik

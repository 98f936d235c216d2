// A client as the product puts it together, from the socket to the named action, on the stand-in service.
// Another one on the same folder is the next start.
#pragma once

#include "api/airport_key_server.h"
#include "api/api_service.h"
#include "api/direct_http_client.h"
#include "api/server_connector.h"
#include "foundation/identifiers.h"
#include "standins/service/service.h"
#include "tests/core_bridge/bridge.h"

namespace vossik {

struct ServiceClient {
    ServiceClient(const standin::Service& service, const QString& folder, RustFfiBindings& core, Clock& clock)
        : clock(clock)
        , preferences(folder + QStringLiteral("/preferences.json"), log)
        , trust(log, QByteArray::fromStdString(service.rootCertificate()))
        , selection(core, clock)
        , bootstrap(http, clock, {QString::fromStdString(service.origin())}) {}
    ~ServiceClient() { settle(); }

    // Finds the airport and signs in. The account's own services do that in the product.
    void signIn(const QString& email, const QString& password) {
        ASSERT_EQ(await(airportService.ensureConfig()), std::nullopt) << log.last().toStdString();
        const IdentityKey key = await(identity.ensureIdentityKey());
        const QString operation = randomUuid(random);
        const std::int64_t now = unixSeconds(clock.now());
        const Json answer =
            await(client.query(QStringLiteral("/api/v3/client/pre-auth/query"),
                               {{"v", 2},
                                {"a", "auth.login"},
                                {"p", {{"e", email}, {"k", password}}},
                                {"s", nullptr},
                                {"t", now},
                                {"o", {{"id", operation}, {"created_at", now}}}},
                               {{QStringLiteral("idempotency-key"), operation},
                                {QStringLiteral("x-client-operation-created-at"), QString::number(now)}},
                               key));
        await(identity.commitSignIn(RequestScope(session, airport),
                                    {QStringLiteral("owner"), answer["d"]["s"].get<QString>(), {}}));
    }
    Json ask(const char* action, Json parameters = Json::object()) {
        return await(api.request(QString::fromLatin1(action), std::move(parameters)));
    }

    static Task<QStringList> hostItself(QString host) { co_return QStringList(host); }

    Clock& clock;
    struct Lines : QStringList {
        operator LogLine() {
            return [this](const QString& line) { append(line); };
        }
    } log;
    SecureRandom random;
    PreferencesStore preferences;
    SecureStorageService storage{preferences, random,
                                 []() -> Task<MachineFacts> { co_return MachineFacts{}; }, log,
                                 [](const QString&, const QString&) {}};
    AirportConfig airport;
    SessionGeneration session;

    SecureSocketContextProvider trust;
    CertificatePinning pinning{{}, {}, {}, log};
    ServerConnector connector{hostItself, trust, pinning, clock, random, log};
    ConnectionPool pool{[this](QUrl url, Deadline deadline) { return connector.connect(url, deadline); },
                        clock, log};
    DirectHttpClient http{pool, clock, log};

    InstallationIdentifier device{
        storage, random,
        []() -> Task<InstallationIdentifier::MachineIds> { co_return InstallationIdentifier::MachineIds{}; },
        log};
    IdentityStorage records{storage, preferences, log};
    AirportKeyServer keyServer{http, airport};
    ClientIdentity identity{records, storage, device, airport, session, keyServer, clock, random, log};
    ClientMutationJournal journal{records};

    const std::function<Task<QString>()> deviceId = [this] { return identity.deviceId(); };
    const std::function<Json()> geoCapabilities = [] { return Json::object(); };
    KeyManager keys{[this](bool isForced) { return identity.ensureIdentityKey(isForced); }, clock, log};
    ProviderSelection selection;
    BootstrapClient bootstrap;
    AirportService airportService{ClientBootstrapTransportMode::v3Required,
                                  airport,
                                  bootstrap,
                                  selection,
                                  storage,
                                  deviceId,
                                  clock,
                                  log};
    EncryptedHttpClient client{{http, keys, airport, session, deviceId,
                                [this] {
                                    const std::optional<QString> origin = airport.serviceOrigin();
                                    return origin ? QStringList(*origin) : QStringList();
                                },
                                [this] { return selection.capabilityHeaders(); }, clock, random, log}};
    ClientMutationSender mutations{
        {client, journal, selection, airport, deviceId,
         [this](bool isForSession) { return identity.requestAuthority(isForSession); }, geoCapabilities,
         clock, random}};
    ApiService api{{client, mutations, selection, airportService, airport, session, deviceId,
                    [this] { return identity.readSessionToken(); }, geoCapabilities, clock}};
};

} // namespace vossik

// A client of a service that does not speak the new contract yet, from the socket to the named action.
// Between them stand three gateways, of which each does what its test wants. Another client on the same
// folder is the next start.
#pragma once

#include "api/legacy/legacy_api_service.h"
#include "api/legacy/legacy_road.h"
#include "tests/api/service_client.h"
#include "tests/support/fake_clock.h"

namespace vossik {

// "https://a.example" and so on lead to the service.
class Gateways final : public HttpClient {
public:
    Gateways(HttpClient& inner, QString service)
        : m_inner(inner)
        , m_service(std::move(service)) {}

    // Gives the answer of a gateway that does not pass the request on.
    using Gateway = std::function<std::optional<Task<HttpResponse>>(const HttpRequest&)>;
    std::map<QString, Gateway> broken; // by their names
    static QString nameOf(const QUrl& url) { return url.host().section(u'.', 0, 0); }
    std::vector<HttpRequest> requests;

    Task<HttpResponse> send(HttpRequest request) override {
        requests.push_back(request);
        if (const auto gateway = broken.find(nameOf(request.url)); gateway != broken.end())
            if (const auto answer = gateway->second(request))
                return *answer;
        request.url = QUrl(m_service + request.url.path());
        return m_inner.send(std::move(request));
    }

    // That got queries, in their order.
    QStringList hosts() const {
        QStringList hosts;
        for (const HttpRequest& request : requests)
            if (request.url.path().endsWith(u"/query"))
                hosts += nameOf(request.url);
        return hosts;
    }

private:
    HttpClient& m_inner;
    const QString m_service;
};

inline const QStringList gatewayAddresses = {QStringLiteral("https://a.example"),
                                             QStringLiteral("https://b.example"),
                                             QStringLiteral("https://c.example")};

struct LegacyClient : ServiceClient {
    LegacyClient(const QString& place, FakeClock& clock, const standin::Service& service,
                 SecureSocketContextProvider& trust, QStringList addresses = gatewayAddresses)
        : ServiceClient(place, clock, service, trust)
        , time(clock)
        , addresses(std::move(addresses)) {}
    ~LegacyClient() { waitUntilQuiet(); }

    // Lets the time pass that the task waits for, but not while an answer of the service is on its way.
    template <class T>
    T finish(Task<T> task) {
        for (waitUntilQuiet(); !task.isFinished(); waitUntilQuiet())
            time.advance(std::chrono::milliseconds(500));
        return std::move(task).result();
    }
    AirportSource::Outcome start() {
        finish(road.middlewares.init());
        return finish(road.airport.ensureConfig());
    }
    void signIn(const QString& email, const QString& password) {
        const Json data = finish(api.request(QStringLiteral("auth.login"), {{"e", email}, {"k", password}}));
        finish(identity.commitSignIn(
            RequestScope(generation, airport),
            {QStringLiteral("owner"), data["s"].get<QString>(), data["refresh_credential"].get<QString>()}));
    }
    Json ask(const char* action, Json parameters = Json::object()) {
        return finish(api.request(QString::fromLatin1(action), std::move(parameters)));
    }

    FakeClock& time;
    const QStringList addresses;
    Gateways gateways{http, origin};
    LegacyRoad road{
        {.http = gateways,
         .storage = storage,
         .preferences = preferences,
         .installation = installation,
         .airport = airport,
         .session = generation,
         .selection = selection,
         .ask = [this](QString action,
                       Json parameters) { return api.request(std::move(action), std::move(parameters)); },
         .addresses = addresses,
         .clock = clock,
         .random = random,
         .log = log}};
    ClientIdentity& identity = road.identity;
    KeyManager keys{[this](bool isForced) { return identity.ensureIdentityKey(isForced); }, clock, log};
    EncryptedHttpClient sealed{legacyServices()};
    LegacyApiService api{apiServices(sealed, road.airport, identity)};

private:
    EncryptedHttpClient::Services legacyServices() {
        EncryptedHttpClient::Services services =
            sealedServices(gateways, keys, [this] { return road.addresses(); });
        services.isLegacy = true;
        services.reports = [this](const RequestScope& scope) { return road.reports(scope); };
        return services;
    }
};

} // namespace vossik

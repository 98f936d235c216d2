// What a client has besides the usual when its airport's service does not speak the new contract yet: several
// gateways to it, keys that are had in another way, and a configuration that is found elsewhere.
#pragma once

#include "api/legacy/key_registration.h"
#include "api/legacy/legacy_airport_service.h"
#include "api/legacy/middleware_manager.h"

namespace vossik {

struct LegacyRoad {
    struct Services {
        HttpClient& http;
        SecureStorageService& storage;
        PreferencesStore& preferences;
        InstallationIdentifier& installation;
        AirportConfig& airport;
        const SessionGeneration& session;
        ProviderSelection& selection;
        std::function<Task<Json>(QString action, Json parameters)> ask; // as ServiceCalls::request()
        QStringList addresses; // that the client was built with, the first one first
        Clock& clock;
        RandomSource& random;
        LogLine log;
    };

    explicit LegacyRoad(Services itsServices)
        : services(std::move(itsServices)) {}

    // Of the service, the best first: all of them built in or named by the airport.
    QStringList addresses() const;
    // Nobody on the way can read what goes there, nor have named the address.
    bool isPrivate(const QString& address) const;
    // For EncryptedHttpClient
    std::shared_ptr<AddressReports> reports(const RequestScope& scope) {
        return std::make_shared<MiddlewareReports>(middlewares, scope);
    }

    const Services services;
    const std::function<Task<QString>()> deviceId = [this] { return services.installation.get(); };
    MiddlewareManager middlewares{{.http = services.http,
                                   .storage = services.storage,
                                   .airport = services.airport,
                                   .defaultUrl = [this] { return services.addresses.value(0); },
                                   .askForAddresses =
                                       [this](Json parameters) {
                                           return services.ask(QStringLiteral("mw.addresses"),
                                                               std::move(parameters));
                                       },
                                   .isKeyPrivate = [this] { return keys.isKeyPrivate(); },
                                   .clock = services.clock,
                                   .log = services.log}};
    ApiDomainManager domains{services.http, services.storage, services.clock, services.random, services.log};
    KeyRegistration keys{
        {.http = services.http,
         .storage = services.storage,
         .preferences = services.preferences,
         .airport = services.airport,
         .deviceId = deviceId,
         .addresses = [this] { return addresses(); },
         .isPrivate = [this](const QString& address) { return isPrivate(address); },
         .reports = [this] { return reports(RequestScope(services.session, services.airport)); },
         .applyConfig = [this](Json config) { return airport.applyConfigMap(std::move(config)); },
         .clock = services.clock,
         .random = services.random,
         .log = services.log}};
    LegacyIdentity identity{services.storage, services.installation, services.airport, keys};
    LegacyAirportService airport{{.airport = services.airport,
                                  .selection = services.selection,
                                  .storage = services.storage,
                                  .http = services.http,
                                  .domains = domains,
                                  .deviceId = deviceId,
                                  .addresses = services.addresses,
                                  .forgetKeys = [this] { return keys.forget(); },
                                  .clock = services.clock,
                                  .log = services.log}};
};

} // namespace vossik

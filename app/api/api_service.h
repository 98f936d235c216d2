// The road of named actions to the service: sealed on their way, checked on their return.
#pragma once

#include "api/airport_source.h"
#include "api/client_mutation_sender.h"

namespace vossik {

// A read is asked once more where that does no harm. A change is written down before it goes out; when its
// outcome stays unknown, the same request with the same parameters later is the same operation for the
// service.
class ApiService : public ServiceCalls {
public:
    struct Services {
        EncryptedHttpClient& client;
        ClientMutationSender& mutations;
        ProviderSelection& selection;
        AirportSource& airportService;
        const AirportConfig& airport;
        const SessionGeneration& session;
        std::function<Task<QString>()> deviceId;
        std::function<Task<std::optional<QString>>()> sessionToken;
        std::function<Json()> geoCapabilities;
        Clock& clock;
    };

    explicit ApiService(Services services);

    using ServiceCalls::request;
    Task<Json> request(QString action, Json parameters, AcceptAnswer accept) final;
    // For a change that the user may want twice in the same words: only with the same `occasion` is it the
    // same operation.
    virtual Task<Json> requestFor(QString occasion, QString action, Json parameters,
                                  AcceptAnswer accept = {});

protected:
    Task<Json> read(ActionDescriptor descriptor, Json parameters, RequestScope scope,
                    ProviderSelection::FallbackCheck isExpected = {});
    Task<Json> send(EncryptedHttpClient::Call call);
    // The whole request, with the session unless it is none of its business.
    Task<Json> requestWith(ActionDescriptor descriptor, Json parameters, bool namesSession);
    Task<Json> decision();

    const Services m_services;
};

} // namespace vossik

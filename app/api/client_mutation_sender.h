// Sends changes to the service. Whoever repeats one whose outcome is unknown repeats the same operation,
// which the service carries out once.
#pragma once

#include "api/encrypted_http_client.h"
#include "api/persisted_mutation.h"
#include "foundation/service_calls.h"
#include "identity/client_mutation_journal.h"

namespace vossik {

class ClientMutationSender {
public:
    struct Services {
        EncryptedHttpClient& client;
        ClientMutationJournal& journal;
        ProviderSelection& selection;
        const AirportConfig& airport;
        std::function<Task<QString>()> deviceId;
        std::function<Task<RequestAuthority>(bool isForSession)> authority;
        std::function<Json()> geoCapabilities;
        Clock& clock;
        RandomSource& random;
    };

    explicit ClientMutationSender(Services services);

    // The data of the answer. The decision is the airport's, as ProviderSelection gave it; for `occasion` see
    // PersistedMutation.
    Task<Json> sendClientMutation(QString action, Json parameters, RequestScope scope, Json decision,
                                  ServiceCalls::AcceptAnswer accept, QString occasion);

    // The record under which the change goes out: a new one, or that of the same change whose outcome is
    // unknown, for a month at most. For changes that travel by a road of their own; then also tell when the
    // outcome is known.
    Task<PersistedMutation> persistOrReuseMutation(ActionDescriptor descriptor, Json parameters,
                                                   RequestScope scope, QString deviceId,
                                                   RequestAuthority authority, QString occasion);
    Task<> clearResolvedMutation(PersistedMutation mutation);

    // Whether the service may have got this change of the account, its outcome is not known, and to send it
    // again would still be the same operation.
    Task<bool> isUnresolved(QString action, Json parameters);
    // The same change later is a new one.
    Task<> forget(QString action, Json parameters);

    // For the end of a session. An order without an outcome stays, so that its repeat is not a second one.
    Task<> leaveAccount();

private:
    using Parameters = std::shared_ptr<const Json>; // they may be long

    // All of its action, whatever their outcome.
    Task<> forgetAll(PersistedMutation mutation);
    Task<DeviceScope> deviceScope();
    Task<Json> sendDurable(ActionDescriptor descriptor, Json parameters, RequestScope scope, QString deviceId,
                           RequestAuthority authority, ServiceCalls::AcceptAnswer accept, QString occasion);
    Task<PersistedMutation> persist(ActionDescriptor descriptor, Parameters parameters, RequestScope scope,
                                    QString deviceId, RequestAuthority authority, QString occasion);
    Task<PersistedMutation> persistNow(ActionDescriptor descriptor, Parameters parameters, RequestScope scope,
                                       QString deviceId, RequestAuthority authority, QString occasion);
    Task<Json> post(ActionDescriptor descriptor, Json parameters, RequestScope scope,
                    RequestAuthority authority, std::optional<PersistedMutation> mutation);

    const Services m_services;
    Serial m_journalSteps;
};

} // namespace vossik

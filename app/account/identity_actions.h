// Signs in and out at the service. Each attempt is written down before it goes out: repeated after a crash or
// a lost answer it is the same one, and the service opens one session.
#pragma once

#include "account/account_actions.h"
#include "identity/account_session.h"
#include "identity/client_identity.h"
#include "identity/key_bundle.h"
#include "identity/sealed_query.h"

namespace vossik {

class IdentityActions final : public AccountActions {
public:
    IdentityActions(ClientIdentity& identity, IdentityStorage& storage, SealedQuery& service,
                    const SessionGeneration& session, const AirportConfig& airport, Clock& clock,
                    RandomSource& random, LogLine log);

    // One runs at a time.
    Task<Json> runIdentityAction(QString action, Json parameters, std::uint64_t generation) override;

    // The service refused the client's key: whatever was begun with it is lost, and a new key is asked for.
    // False when there is none.
    Task<bool> replaceKey();

    // Tells the service of a sign-out that it has not heard of, before somebody else signs in.
    Task<> finishLogout();

    // Ends a session that the client was given but never began to use.
    Task<> revoke(QString sessionToken);

private:
    // What the service sees of an attempt, and by what a repeat is recognised.
    struct Attempt {
        QString action;
        Json parameters;
        Json session; // a text for a sign-out, else null
        QString owner;
        IdentityKey key;

        QString fingerprint() const;
    };

    Task<Json> runNow(QString action, Json parameters, std::uint64_t generation);
    Task<> noteLogout(RequestScope current);
    Task<> finishLogout(RequestScope current);
    Task<Json> perform(QString action, Json parameters, RequestScope current);
    Task<std::optional<Json>> findStoredAnswer(Attempt attempt, std::optional<KeyBundle> bundle,
                                               DeviceScope scope);
    Task<Json> journal(Attempt attempt, DeviceScope scope);
    Task<Json> send(Attempt attempt, Json entry);
    Task<> store(Attempt attempt, Json entry, Json data, RequestScope current);
    Task<> forget(DeviceScope scope, Json entry);

    ClientIdentity& m_identity;
    IdentityStorage& m_storage;
    SealedQuery& m_service;
    const SessionGeneration& m_session;
    const AirportConfig& m_airport;
    Clock& m_clock;
    RandomSource& m_random;
    const LogLine m_log;
    bool m_hasLogoutFailed = false; // that is still to be finished
    Serial m_actions;
};

} // namespace vossik

// Signs in and out at a service that does not speak the new contract. Nothing is written down before it is
// sent: such a service cannot tell a repeat from a new attempt.
#pragma once

#include "account/account_actions.h"
#include "foundation/service_calls.h"
#include "identity/client_identity.h"

namespace vossik {

class LegacyAccountActions final : public AccountActions {
public:
    LegacyAccountActions(ServiceCalls& calls, ClientIdentity& identity, const SessionGeneration& session,
                         const AirportConfig& airport)
        : m_calls(calls)
        , m_identity(identity)
        , m_session(session)
        , m_airport(airport) {}

    Task<Json> runIdentityAction(QString action, Json parameters, std::uint64_t generation) override;

private:
    ServiceCalls& m_calls;
    ClientIdentity& m_identity;
    const SessionGeneration& m_session;
    const AirportConfig& m_airport;
};

} // namespace vossik

#include "identity/request_scope.h"

#include "foundation/failures.h"

namespace vossik {

RequestScope::RequestScope(const SessionGeneration& session, const AirportConfig& airport)
    : m_session(&session)
    , m_airport(&airport)
    , m_airportId(airport.effectiveAirportId())
    , m_sessionGeneration(session.current())
    , m_airportGeneration(airport.generation()) {}

bool RequestScope::isCurrent() const {
    return m_session->current() == m_sessionGeneration && m_airport->effectiveAirportId() == m_airportId;
}

bool RequestScope::isSameConfiguration() const {
    return isCurrent() && m_airport->generation() == m_airportGeneration;
}

void RequestScope::ensureCurrent() const {
    if (!isCurrent())
        throw RequestScopeChanged();
}

} // namespace vossik

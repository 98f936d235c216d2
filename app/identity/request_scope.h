// For whom a piece of work was begun: the session, the airport and its configuration. Whoever waits for
// something asks again afterwards whether the result still belongs to anybody.
#pragma once

#include "foundation/airport_config.h"
#include "identity/session_generation.h"

namespace vossik {

class RequestScope {
public:
    // That of now. Both services outlive the scope.
    RequestScope(const SessionGeneration& session, const AirportConfig& airport);

    const QString& airportId() const { return m_airportId; }
    std::uint64_t sessionGeneration() const { return m_sessionGeneration; }

    // The same session at the same airport, whichever of its addresses served the configuration.
    bool isCurrent() const;
    // And the airport's configuration has not been replaced either: for what names an address of the service.
    bool isSameConfiguration() const;

    // Fails with a RequestScopeChanged.
    void ensureCurrent() const;

private:
    const SessionGeneration* m_session;
    const AirportConfig* m_airport;
    QString m_airportId;
    std::uint64_t m_sessionGeneration;
    std::uint64_t m_airportGeneration;
};

} // namespace vossik

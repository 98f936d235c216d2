// For which account, airport and state of the cache a fetch of the nodes was begun.
#pragma once

#include "identity/request_scope.h"

namespace vossik {

class FetchScope {
public:
    // The counter grows each time the cache is cleared; it outlives the scope.
    FetchScope(const std::uint64_t& cacheGeneration, const SessionGeneration& session,
               const AirportConfig& airport)
        : m_current(&cacheGeneration)
        , m_cacheGeneration(cacheGeneration)
        , m_session(&session)
        , m_request(session, airport) {}

    const QString& airportId() const { return m_request.airportId(); }
    bool isSameSession(const FetchScope& other) const {
        return m_request.sessionGeneration() == other.m_request.sessionGeneration() &&
               airportId() == other.airportId();
    }
    bool operator==(const FetchScope& other) const {
        return m_cacheGeneration == other.m_cacheGeneration && isSameSession(other);
    }
    bool isCurrent() const { return *m_current == m_cacheGeneration && m_request.isCurrent(); }
    // Fails with a SubscriptionFetchSuperseded, or a SessionGenerationChanged when the user signed in or out.
    void ensureCurrent() const;

private:
    const std::uint64_t* m_current;
    std::uint64_t m_cacheGeneration;
    const SessionGeneration* m_session;
    RequestScope m_request;
};

} // namespace vossik

#include "nodes/fetch_scope.h"

#include "nodes/subscription_failures.h"

namespace vossik {

void FetchScope::ensureCurrent() const {
    if (*m_current != m_cacheGeneration)
        throw SubscriptionFetchSuperseded();
    if (m_session->current() != m_request.sessionGeneration())
        throw SessionGenerationChanged();
    if (!m_request.isCurrent())
        throw SubscriptionFetchSuperseded();
}

} // namespace vossik

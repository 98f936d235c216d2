/*
 * Keeps a bounded trail of timed steps, dropping the oldest once fifty are held.
 */
#include "foundation/breadcrumbs.h"

namespace vossik {

void Breadcrumbs::record(const QString& message, const QString& category, BreadcrumbLevel level) {
    if (m_entries.size() >= 50)
        m_entries.pop_front();
    m_entries.push_back({m_clock.now(), category, message, level});
}

} // namespace vossik

#include "foundation/breadcrumbs.h"

namespace vossik {

Json Breadcrumb::json() const {
    Json json = {
        {"t", std::chrono::floor<std::chrono::seconds>(time.time_since_epoch()).count()},
        {"c", category},
        {"m", message},
    };
    if (level != BreadcrumbLevel::info)
        json["l"] = name(level);
    return json;
}

void Breadcrumbs::record(const QString& message, const QString& category, BreadcrumbLevel level) {
    if (m_entries.size() >= 50)
        m_entries.pop_front();
    m_entries.push_back({m_clock.now(), category, message, level});
}

} // namespace vossik

// The last steps of the user and the client, which crash reports tell.
#pragma once

#include "base/async/clock.h"
#include "foundation/enumerations.h"

#include <deque>

namespace vossik {

struct Breadcrumb {
    std::chrono::system_clock::time_point time;
    QString category;
    QString message;
    BreadcrumbLevel level = BreadcrumbLevel::info;
};

class Breadcrumbs {
public:
    explicit Breadcrumbs(Clock& clock)
        : m_clock(clock) {}

    void record(const QString& message, const QString& category,
                BreadcrumbLevel level = BreadcrumbLevel::info);
    void state(const QString& message) { record(message, QStringLiteral("state")); }
    void userAction(const QString& message) { record(message, QStringLiteral("user_action")); }
    void error(const QString& message) { record(message, QStringLiteral("error"), BreadcrumbLevel::error); }

    // The last 50, oldest first.
    const std::deque<Breadcrumb>& entries() const { return m_entries; }

private:
    Clock& m_clock;
    std::deque<Breadcrumb> m_entries;
};

} // namespace vossik

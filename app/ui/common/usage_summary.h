// How much of the subscription is left, and when the home page warns of its end.
#pragma once

#include "ui/common/icons.h"
#include "ui/common/ui_text.h"

#include <chrono>
#include <map>

namespace vossik {

// As the service tells it.
struct SubscriptionUsage {
    std::int64_t planId = 0; // 0 without a plan
    QString planName;
    double allowanceBytes = 0;
    double uploadedBytes = 0;
    double downloadedBytes = 0;
    std::int64_t expiresAt = 0; // seconds since 1970; below 1 it never ends
};

struct UserUsageSummary {
    std::int64_t planId = 0;
    QString planName; // empty without a plan
    double totalGiB = 0;
    double usedGiB = 0;
    std::int64_t expiresAt = 0;

    double remainingGiB() const { return std::max(totalGiB - usedGiB, 0.0); }
    // "2026-12-31"; empty when it never ends.
    QString expiryText() const;
    bool isPlanExpired(std::chrono::system_clock::time_point now) const;

    bool operator==(const UserUsageSummary&) const = default;
};

// The plan is called as in the list of plans, where it is there.
UserUsageSummary summaryOf(const SubscriptionUsage& usage, const std::map<std::int64_t, QString>& planNames);

struct UsageWarning {
    Icon icon;
    UiText text;
    bool isUrgent;
};
// From 80 % of the traffic on, and in the last three days.
QList<UsageWarning> usageWarnings(const UserUsageSummary& summary, std::chrono::system_clock::time_point now);

} // namespace vossik

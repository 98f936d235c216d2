/*
 * Turns the service's figures into what the pages show, and decides on the warnings. Bytes become
 * GiB and the plan gets its name in the summary; the warnings are then worked out from the summary
 * and a given time alone. Their texts are functions of the language, so they can be shown again
 * when it changes.
 */
#include "ui/common/usage_summary.h"

#include "base/text.h"

#include <QDateTime>

namespace vossik {

constexpr double bytesPerGiB = 1024.0 * 1024 * 1024;

static QDateTime localTime(std::int64_t seconds) {
    return QDateTime::fromSecsSinceEpoch(seconds);
}

QString UserUsageSummary::expiryText() const {
    return expiresAt < 1 ? QString() : localTime(expiresAt).toString(QStringLiteral("yyyy-MM-dd"));
}

bool UserUsageSummary::isPlanExpired(std::chrono::system_clock::time_point now) const {
    // Compares to the second, while the warnings below count to the end of the last day.
    return planId > 0 && expiresAt > 0 && expiresAt <= std::chrono::system_clock::to_time_t(now);
}

UserUsageSummary summaryOf(const SubscriptionUsage& usage, const std::map<std::int64_t, QString>& planNames) {
    UserUsageSummary summary{.planId = usage.planId,
                             .totalGiB = usage.allowanceBytes / bytesPerGiB,
                             .usedGiB = (usage.uploadedBytes + usage.downloadedBytes) / bytesPerGiB,
                             .expiresAt = usage.expiresAt};
    if (usage.planId != 0) {
        const auto known = planNames.find(usage.planId);
        // The list's name goes first, then the service's own, then the number: plan 7 without
        // either is called "7".
        summary.planName = known != planNames.end()    ? known->second
                           : !usage.planName.isEmpty() ? usage.planName
                                                       : QString::number(usage.planId);
    }
    return summary;
}

QList<UsageWarning> usageWarnings(const UserUsageSummary& summary,
                                  std::chrono::system_clock::time_point now) {
    QList<UsageWarning> warnings;
    // Without an allowance the share is 0, which avoids a division by zero and gives no warning of
    // traffic. With 45 of 50 used it is 0.9: "5.0 GB (90%)", not yet urgent.
    const double share = summary.totalGiB > 0 ? summary.usedGiB / summary.totalGiB : 0;
    if (share >= 0.8)
        warnings +=
            {Icon::activity,
             [remaining = summary.remainingGiB(), share](const AppLocalizations& strings) {
                 return labelledValue(strings.remainingTraffic(),
                                      QStringLiteral("%1 GB (%2%)")
                                          .arg(fixedDecimals(remaining, 1), fixedDecimals(share * 100, 0)));
             },
             share >= 0.95};
    if (summary.expiresAt < 1)
        return warnings;

    // The subscription counts until the end of its last day.
    const QDateTime end = localTime(summary.expiresAt).date().addDays(1).startOfDay();
    // The end is found by date, since a day on which the clocks change does not have 24 hours. For
    // a last day of 10 May, noon on 8 May leaves two and a half days: 2 are shown, and it is not
    // urgent. On the last day itself 0 are left.
    const qint64 left = end.toSecsSinceEpoch() - std::chrono::system_clock::to_time_t(now);
    constexpr qint64 day = 24 * 60 * 60;
    if (left <= 0)
        warnings += {Icon::clock, &AppLocalizations::expiredLabel, true};
    else if (const qint64 days = left / day; days <= 3)
        warnings += {Icon::clock, [days](const AppLocalizations& strings) { return strings.daysLeft(days); },
                     days < 2};
    return warnings;
}

} // namespace vossik

// A plan of the shop, as the service describes it.
#pragma once

#include "base/json.h"

#include <vector>

namespace vossik {

// For how long a plan is bought, and for how much.
struct PlanPeriod {
    QString key;            // "month_price", as the service calls it
    std::int64_t price = 0; // hundredths of the currency unit
};

inline const QString monthPeriod = QStringLiteral("month_price");
// Of a plan that is sold for one length alone.
inline const QString fixedPeriod = QStringLiteral("fixed_shop");

// The key of a period that some services call "month" instead; empty for a name that nobody knows.
QString periodKey(QStringView name);

struct PlanRecord {
    std::int64_t id = 0;
    QString name;
    std::int64_t transferEnable = 0; // GB
    std::optional<QString> content;  // JSON or HTML
    std::vector<PlanPeriod> periods; // those on offer, the shortest first
    std::optional<std::int64_t> expireDays;
    std::optional<std::int64_t> deviceLimit;
    std::optional<std::int64_t> speedLimitMbps;
    std::optional<std::int64_t> durationDays;

    // 0 for a period that is not on offer.
    std::int64_t priceOf(QStringView period) const;
};

// Those of the answer to "plan.list". One with members of wrong types keeps what can be read of it; one
// without an identifier is left out.
std::vector<PlanRecord> readPlans(const Json& answer);

} // namespace vossik

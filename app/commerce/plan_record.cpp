/*
 * Reads the shop's plans out of a JSON answer, each in up to two tries. readPlans() gives each
 * object in "items" to readPlan(), which throws TypeError when a number is present but unreadable;
 * the same object then goes to readPlanLeniently(), which passes over such numbers and gives up
 * without an id. Both get their prices from periodsOf(), to which they hand their own number
 * reader. One table ties long and short period names together, for reading prices and for
 * periodKey().
 */
#include "commerce/plan_record.h"

#include "base/error.h"
#include "base/text.h"

#include <algorithm>

namespace vossik {

namespace {

struct PeriodNames {
    const char* key;
    const char* shortKey;
};
// Its order becomes the order of PlanRecord::periods, so a new length has to go in at its place.
constexpr PeriodNames periodNames[] = {{"month_price", "month"},         {"quarter_price", "quarter"},
                                       {"half_year_price", "half_year"}, {"year_price", "year"},
                                       {"two_year_price", "two_year"},   {"three_year_price", "three_year"},
                                       {"onetime_price", "onetime"}};

// A missing member gives none, but one that is there without a readable number throws, which sends
// the whole plan to the lenient reader.
std::optional<std::int64_t> numberIn(const Json& plan, std::initializer_list<std::string_view> names) {
    const Json* value = firstMember(plan, names);
    const std::optional<std::int64_t> number = asInt(value);
    if (value && !number)
        throw TypeError(QStringLiteral("a number of the plan is none"));
    return number;
}

std::optional<std::int64_t> integerIn(const Json& plan, std::initializer_list<std::string_view> names) {
    return intOf(firstMember(plan, names));
}

using ReadNumber = decltype(numberIn);

std::vector<PlanPeriod> periodsOf(const Json& plan, ReadNumber& read) {
    std::vector<PlanPeriod> periods;
    // A price of 0 or less counts as not on offer. {"month": 900, "year_price": 0} gives one
    // period, "month_price" at 900.
    for (const PeriodNames& name : periodNames) {
        const std::int64_t price = read(plan, {name.key, name.shortKey}).value_or(0);
        if (price > 0)
            periods.push_back({QString::fromLatin1(name.key), price});
    }
    return periods;
}

std::optional<QString> planContentText(const Json& plan) {
    const Json* content = member(plan, "content");
    if (content && content->is_structured())
        return jsonText(*content);
    const std::optional<QString> text = asText(content);
    if (!text || trimmedView(*text).isEmpty())
        return std::nullopt;
    // A string keeps the blanks around it; the text of another scalar is trimmed.
    return content->is_string() ? *text : trimmed(*text);
}

PlanRecord readPlan(const Json& plan) {
    // The results of these two are dropped: they are read for the exception that a wrong type
    // throws.
    numberIn(plan, {"reset_price", "reset"});
    numberIn(plan, {"reset_traffic_method"});
    const std::optional<std::int64_t> fixedPrice = numberIn(plan, {"fixed_price", "price"});
    PlanRecord record{.id = numberIn(plan, {"id"}).value_or(0),
                      .name = asText(member(plan, "name")).value_or(QStringLiteral("Plan")),
                      .transferEnable = numberIn(plan, {"transfer_enable", "transfer"}).value_or(0),
                      .content = planContentText(plan),
                      .periods = periodsOf(plan, numberIn),
                      .expireDays = numberIn(plan, {"expire_days"}),
                      .deviceLimit = numberIn(plan, {"device_limit", "connector"}),
                      .speedLimitMbps = numberIn(plan, {"speed_limit_mbps", "speed_limit"}),
                      .durationDays = numberIn(plan, {"duration_days"})};
    // A plan of fixed length loses its other periods. A price of 0 is kept here, unlike in
    // periodsOf(); a missing or negative one leaves nothing on offer.
    if (asText(member(plan, "purchase_mode")) == fixedPeriod) {
        record.periods.clear();
        if (fixedPrice && *fixedPrice >= 0)
            record.periods.push_back({fixedPeriod, *fixedPrice});
    }
    return record;
}

// Leaves the limits and durations unset and does not look at "purchase_mode".
std::optional<PlanRecord> readPlanLeniently(const Json& plan) {
    const std::optional<std::int64_t> id = integerIn(plan, {"id"});
    if (!id)
        return std::nullopt;
    return PlanRecord{.id = *id,
                      .name = asText(member(plan, "name")).value_or(QString()),
                      .transferEnable = integerIn(plan, {"transfer_enable", "transfer"}).value_or(0),
                      .content = textOf(member(plan, "content")),
                      .periods = periodsOf(plan, integerIn)};
}

} // namespace

QString periodKey(QStringView name) {
    // " Month " becomes "month" and gives "month_price".
    const QString wanted = trimmed(name).toLower();
    for (const PeriodNames& period : periodNames)
        if (wanted == QLatin1StringView(period.key) || wanted == QLatin1StringView(period.shortKey))
            return QString::fromLatin1(period.key);
    return wanted == u"one_time" ? QStringLiteral("onetime_price") : QString();
}

std::int64_t PlanRecord::priceOf(QStringView period) const {
    const auto found = std::ranges::find(periods, period, &PlanPeriod::key);
    return found == periods.end() ? 0 : found->price;
}

std::vector<PlanRecord> readPlans(const Json& answer) {
    std::vector<PlanRecord> plans;
    const Json* items = member(answer, "items");
    if (!items || !items->is_array())
        return plans;
    for (const Json& item : *items) {
        if (!item.is_object())
            continue;
        try {
            plans.push_back(readPlan(item));
        } catch (const TypeError&) {
            // A plan without a readable id is dropped here, and the loop goes on with the next.
            if (std::optional<PlanRecord> plan = readPlanLeniently(item))
                plans.push_back(std::move(*plan));
        }
    }
    return plans;
}

} // namespace vossik

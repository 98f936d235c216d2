// Amounts, periods, sizes and failures as the shop writes them.
#pragma once

#include "commerce/order_record.h"
#include "commerce/plan_record.h"
#include "ui/common/ui_text.h"

#include <exception>

namespace vossik {

// "¥30", "¥20.50"
QString formatPrice(double amount);
// "¥30.00"
QString formatAmount(double amount);
// The same for what the service counts in hundredths; "¥--" for what it did not say.
QString formatOrderAmount(const std::optional<double>& hundredths);
// "2027-01-31 08:30"; a date in a form that nobody knows as it is, "--" without one.
QString formatOrderDate(const OrderRecord& order);

// Empty for a period that nobody knows.
UiText periodLabel(QStringView key);
// The same for one that the plan offers.
UiText periodLabel(const PlanRecord& plan, QStringView key);

// Of a plan on offer: "200 GB", "1.5 TB"
QString formatAllowance(std::int64_t gigabytes);
// Of the user's traffic: "512MB", "1.5GB", "1.0TB"
QString formatTrafficGb(double gigabytes);

// What the service itself says about a refusal; else in a few words what went wrong on the way, or the
// fallback.
UiText classifyPurchaseError(const std::exception_ptr& failure, const UiText& fallback);
// The same for a payment, which has failed in whatever way.
UiText paymentErrorText(const std::exception_ptr& failure);

} // namespace vossik

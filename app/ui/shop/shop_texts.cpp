/*
 * Writes the amounts, dates, periods, sizes and failures of the shop as text. What depends on the
 * language is returned as a UiText that is resolved when it is shown; the rest are plain strings.
 * Missing values become dashes, an empty text or a general wording.
 */
#include "ui/shop/shop_texts.h"

#include "base/error_as.h"
#include "base/text.h"
#include "foundation/failures.h"
#include "ui/common/error_display.h"
#include "ui/common/error_texts.h"

#include <cmath>

namespace vossik {

// Whole values lose their decimals, others keep the full count: with two decimals, 45 gives "45"
// and 45.5 gives "45.50".
static QString rounded(double value, int decimals) {
    return fixedDecimals(value, value == std::trunc(value) ? 0 : decimals);
}

QString formatPrice(double amount) {
    return u'¥' + rounded(amount, 2);
}

QString formatAmount(double amount) {
    return u'¥' + fixedDecimals(amount, 2);
}

QString formatOrderAmount(const std::optional<double>& hundredths) {
    // An amount of zero is still an amount: 0 gives "¥0.00", and only a missing one gives dashes.
    // 1999 gives "¥19.99".
    return hundredths ? formatAmount(*hundredths / 100) : QStringLiteral("¥--");
}

QString formatOrderDate(const OrderRecord& order) {
    // Shown in the time zone of the user's system. If no time can be made out, the raw text of the
    // service is used instead.
    if (const std::optional<QDateTime> time = order.creationTime())
        return time->toLocalTime().toString(QStringLiteral("yyyy-MM-dd HH:mm"));
    return readOptionalText(&order.createdAt).value_or(QStringLiteral("--"));
}

UiText periodLabel(QStringView key) {
    static const std::pair<QStringView, UiText> names[] = {
        {u"month_price", &AppLocalizations::periodMonthly},
        {u"quarter_price", &AppLocalizations::periodQuarterly},
        {u"half_year_price", &AppLocalizations::periodHalfYearly},
        {u"year_price", &AppLocalizations::periodYearly},
        {u"two_year_price", &AppLocalizations::periodTwoYears},
        {u"three_year_price", &AppLocalizations::periodThreeYears},
        {u"onetime_price", &AppLocalizations::periodOneTime},
    };
    // The key is brought to its common form first, so the table needs only one spelling for each
    // period.
    const QString name = periodKey(key);
    for (const auto& [known, text] : names)
        if (known == name)
            return text;
    return {};
}

UiText periodLabel(const PlanRecord& plan, QStringView key) {
    if (key != fixedPeriod)
        return periodLabel(key);
    const std::int64_t days = plan.durationDays.value_or(0);
    // A fixed period without a usable number of days gets the general wording instead of "0 days".
    if (days < 1)
        return &AppLocalizations::subscriptionPeriod;
    return [days](const AppLocalizations& strings) { return QString::number(days) + strings.daysSuffix(); };
}

QString formatAllowance(std::int64_t gigabytes) {
    // Negative allowances are shown as "0 GB". From 1024 on it counts in TB, without a decimal for
    // whole values: 2048 gives "2 TB".
    if (gigabytes < 1024)
        return QStringLiteral("%1 GB").arg(std::max<std::int64_t>(gigabytes, 0));
    return rounded(double(gigabytes) / 1024, 1) + QStringLiteral(" TB");
}

// Unlike formatAllowance, this keeps the decimal for whole values, so 2048 gives "2.0TB". Below 1
// it changes to whole MB: 0.25 gives "256MB".
QString formatTrafficGb(double gigabytes) {
    if (gigabytes >= 1024)
        return fixedDecimals(gigabytes / 1024, 1) + QStringLiteral("TB");
    if (gigabytes >= 1)
        return fixedDecimals(gigabytes, 1) + QStringLiteral("GB");
    return fixedDecimals(gigabytes * 1024, 0) + QStringLiteral("MB");
}

// Empty when the service says nothing.
static QString apiErrorMessage(const std::exception_ptr& failure) {
    // Only an error that the service marks as its own refusal counts; the message of any other
    // failure is not passed on.
    const auto* refusal = errorAs<EncryptedHttpException>(failure);
    return refusal && refusal->isBusinessError ? refusal->message() : QString();
}

UiText paymentErrorText(const std::exception_ptr& failure) {
    const QString refusal = apiErrorMessage(failure);
    return refusal.isEmpty() ? UiText(&AppLocalizations::paymentFailed) : failureMessage(failure, refusal);
}

UiText classifyPurchaseError(const std::exception_ptr& failure, const UiText& fallback) {
    if (const QString refusal = apiErrorMessage(failure); !refusal.isEmpty())
        return refusal;
    // The lambda holds the exception itself, so the text can be worked out again in another
    // language long after the catch. The fallback is used only when the failure is no known
    // network error.
    return [failure, fallback](const AppLocalizations& strings) {
        return knownNetworkError(failure, strings).value_or(fallback.in(strings));
    };
}

} // namespace vossik

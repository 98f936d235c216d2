// An order as the service tells of it.
#pragma once

#include "base/json.h"
#include "commerce/plan_record.h"

#include <QDateTime>
#include <algorithm>
#include <vector>

namespace vossik {

// `other` is a word that nobody knows.
enum class OrderStatus { pending, processing, cancelled, completed, discounted, other };

// Nothing stands in for what the service did not say: whoever decides about money must see that.
struct OrderRecord {
    QString tradeNo;                   // under which it is asked for and paid
    QStringList numbers;               // all that name it
    std::optional<double> totalAmount; // hundredths of the currency unit
    std::optional<OrderStatus> status;
    Json createdAt; // Unix seconds, or a date in some form
    QString planName;
    QString period;
    std::optional<std::int64_t> planId;

    bool isOpen() const { return status == OrderStatus::pending || status == OrderStatus::processing; }
    bool isPaid() const { return status == OrderStatus::completed || status == OrderStatus::discounted; }
    // Nothing more happens to it.
    bool isSettled() const { return isPaid() || status == OrderStatus::cancelled; }
    bool isNamed(const QString& number) const { return numbers.contains(number); }
    bool isNamedIn(const QStringList& list) const {
        return std::ranges::any_of(numbers, [&list](const QString& number) { return list.contains(number); });
    }
    // Not of another plan, as far as it tells.
    bool mayBeOf(std::optional<std::int64_t> plan) const { return !planId || !plan || planId == plan; }
    bool mayBeFor(QStringView otherPeriod) const {
        const QString own = periodKey(period);
        const QString other = periodKey(otherPeriod);
        return own.isEmpty() || other.isEmpty() || own == other;
    }
    // None when `createdAt` cannot be read.
    std::optional<QDateTime> creationTime() const;
};

OrderRecord readOrder(const Json& order);
// Those of the answer to "order.list"; none when it has no list.
std::optional<std::vector<OrderRecord>> readOrders(const Json& answer);

} // namespace vossik

// An order as the service tells of it.
#pragma once

#include "base/json.h"

#include <QDateTime>
#include <vector>

namespace vossik {

enum class OrderStatus { pending, processing, cancelled, completed, discounted };

// Nothing stands in for what the service did not say: whoever decides about money must see that.
struct OrderRecord {
    QString tradeNo;
    std::optional<double> totalAmount; // hundredths of the currency unit
    std::optional<OrderStatus> status; // none for a word that nobody knows
    Json createdAt;                    // Unix seconds, or a date in some form
    QString planName;
    QString period;
    std::optional<std::int64_t> planId;

    bool isPaid() const { return status == OrderStatus::completed || status == OrderStatus::discounted; }
    // Nothing more happens to it.
    bool isSettled() const { return isPaid() || status == OrderStatus::cancelled; }
    // None when `createdAt` cannot be read.
    std::optional<QDateTime> creationTime() const;
};

OrderRecord readOrder(const Json& order);
// Those of the answer to "order.list"; none when it has no list.
std::optional<std::vector<OrderRecord>> readOrders(const Json& answer);

} // namespace vossik

// What the service tells of payments: the ways to pay, the answer to an order, and where to pay it.
#pragma once

#include "base/json.h"

#include <QUrl>
#include <vector>

namespace vossik {

struct PaymentMethodRecord {
    Json id; // a number or a text
    QString name;
    std::optional<QString> icon; // a link
};

// Stands for the account's balance in place of a method.
inline const Json balanceMethod = -1;

// Leaves out what has no usable identifier; empty when there is no list.
std::vector<PaymentMethodRecord> readPaymentMethods(const Json* list);

// The answer to a new order. Amounts are in currency units.
struct CheckoutReply {
    QString orderId; // empty when the service gave no usable one
    bool isPaid = false;
    bool needsRecharge = false;
    std::optional<double> rechargeAmount;
    std::optional<double> fullPrice;
    std::optional<double> balance;
    std::vector<PaymentMethodRecord> methods;
};

CheckoutReply readCheckoutReply(const Json& reply);

// The link when it may be opened or shown: a secure page of the web, without a login in it.
std::optional<QUrl> acceptedPaymentUrl(const QString& link);

// A number, or a text that is one.
std::optional<double> amountOf(const Json* value);

// Of so many characters, none of them a control character.
bool isPlainText(QStringView text, qsizetype shortest, qsizetype longest);

} // namespace vossik

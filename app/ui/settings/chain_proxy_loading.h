// Loads the user's own nodes for the page on which he chains them behind the airport's.
#pragma once

#include "base/async/task.h"

#include <QPointer>
#include <QWidget>

namespace vossik {

class UserSubscriptionService;

// Gives what the page has to say then: why there can be no chain, or why there are no nodes; empty when all
// is well. Never fails. `canChain` is whether the core goes through two nodes safely.
Task<QString> loadPersonalNodes(QPointer<const QWidget> page, UserSubscriptionService& subscriptions,
                                bool canChain);

} // namespace vossik

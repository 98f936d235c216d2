// Plans, orders and payments.
#pragma once

#include "commerce/plan_purchases.h"
#include "shell/services/account_services.h"

namespace vossik {

// Ties buying to the rest of the client: service is built on the road's api and the account's
// session, and purchases adds what it needs of storage, clock and road. The callbacks capture
// this, so the object must stay where it was built for as long as purchases can call them.
struct CommerceServices {
private:
    StorageServices& m_storage;
    ServiceRoad& m_road;
    AccountServices& m_account;

public:
    CommerceServices(StorageServices& storage, ServiceRoad& road, AccountServices& account)
        : m_storage(storage)
        , m_road(road)
        , m_account(account) {}

    // Has to stand above purchases, which is built from it: members come to life in the order of
    // their declaration.
    CommerceService service{m_road.api, m_account.session};
    PlanPurchases purchases{{.commerce = service,
                             .storage = m_storage.secureStorage,
                             .preferences = m_storage.preferences,
                             .session = m_account.session,
                             .generation = m_road.session,
                             .airport = m_road.airport,
                             .clock = m_storage.clock,
                             .random = m_storage.random,
                             .isUnresolved =
                                 [this](QString action, Json parameters) {
                                     // Here as in forget, action and parameters go together to the
                                     // road's mutations.
                                     return m_road.mutations.isUnresolved(std::move(action),
                                                                          std::move(parameters));
                                 },
                             .forget =
                                 [this](QString action, Json parameters) {
                                     return m_road.mutations.forget(std::move(action), std::move(parameters));
                                 },
                             .log = m_storage.log,
                             .isLegacy = m_road.isLegacy}};
};

} // namespace vossik

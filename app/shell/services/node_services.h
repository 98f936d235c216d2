// The account's nodes, and those that the user has added.
#pragma once

#include "connection/node_list.h"
#include "nodes/subscription_service.h"
#include "nodes/user_subscription_service.h"
#include "shell/services/account_services.h"

namespace vossik {

// Holds both sources of nodes and, beside them, the state that connecting reads: list and
// refusedAccess. ConnectionServices hands refusedAccess on through a function, so a value set
// later is seen at the next question.
struct NodeServices {
private:
    const ClientPlace& m_place;
    StorageServices& m_storage;
    ServiceRoad& m_road;
    AccountServices& m_account;

public:
    NodeServices(const ClientPlace& place, StorageServices& storage, ServiceRoad& road,
                 AccountServices& account)
        : m_place(place)
        , m_storage(storage)
        , m_road(road)
        , m_account(account) {}

    // Subscription and key bundle are read through functions, so a load can get those of the
    // moment. It is given directHttp, not the http that the rule downloads use.
    SubscriptionService subscriptions{
        {.accountBound = m_storage.accountBound,
         .readSubscription = [this](bool isForced) { return m_account.api.userSubscription(isForced); },
         .readKeyBundle = [this] { return m_road.identity.readSessionBundle(); },
         .http = m_road.directHttp,
         .storage = m_storage.secureStorage,
         .preferences = m_storage.preferences,
         .session = m_road.session,
         .airport = m_road.airport,
         .clock = m_storage.clock,
         .random = m_storage.random,
         .supportFolder = m_place.supportFolder,
         .log = m_storage.log,
         .print = m_storage.print}};
    UserSubscriptionService userSubscriptions{m_storage.secureStorage, m_road.directHttp, m_storage.clock,
                                              m_storage.log, m_storage.print};
    // The controller works with this list, and the tunnel looks up the newest form of a node in
    // it.
    NodeList list;
    // Why the account may not connect, as the last load of its nodes told.
    std::optional<SubscriptionAccessReason> refusedAccess;
};

} // namespace vossik

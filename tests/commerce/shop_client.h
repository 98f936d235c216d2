// A client that buys at the stand-in service. Another one on the same folder is the next start.
#pragma once

#include "commerce/plan_purchases.h"
#include "tests/account/live_client.h"

namespace vossik {

struct ShopClient : LiveClient {
    using LiveClient::LiveClient;
    // Waits here and not in the base, because commerce and purchases are destroyed before the
    // destructor of LiveClient runs, and work still under way may need them.
    ~ShopClient() { waitUntilQuiet(); }

    PlanPurchase buy(std::int64_t plan, const QString& coupon = {}, std::optional<double> balance = {}) {
        // Only the plan, the coupon and the balance vary. Period and price are fixed, so two calls
        // with equal arguments describe the same order.
        return await(purchases.buy(
            {.planId = plan, .period = monthPeriod, .coupon = coupon, .price = 15, .balance = balance}));
    }
    Json storedFences() {
        // Reads the text straight from the storage, past purchases, so a test sees what the next
        // start would find. Nothing stored gives a null Json; a stored text has to be valid JSON,
        // as the result of parseJson is dereferenced unchecked.
        const auto text = await(storage.read(storedNames::paymentPlanOrderSubmissionFences));
        return text ? *parseJson(*text) : Json();
    }

    CommerceService commerce{api, session};
    // Declared after commerce, to which it holds a reference. Two callbacks capture this, so a
    // client must stay where it was built; start() therefore hands it out by pointer.
    PlanPurchases purchases{
        {.commerce = commerce,
         .storage = storage,
         .preferences = preferences,
         .session = session,
         .generation = generation,
         .airport = airport,
         .clock = clock,
         .random = random,
         .isUnresolved = [this](QString action,
                                Json parameters) { return mutations.isUnresolved(action, parameters); },
         .forget = [this](QString action, Json parameters) { return mutations.forget(action, parameters); },
         .log = log}};
};

struct ShopTest : LiveTest {
    std::unique_ptr<ShopClient> start() {
        auto client = std::make_unique<ShopClient>(folder.path(), clock, service, trust);
        client->start();
        return client;
    }
    std::unique_ptr<ShopClient> startSignedIn() {
        auto client = start();
        login(*client);
        return client;
    }
    // For the client and the service.
    void pass(std::chrono::seconds time) {
        clock.advance(time);
        // Sends the whole distance from the system's time, not the step. Two passes of 60 s from
        // the present send about 60 and then about 120.
        service.control(
            {{"clock_skew", (clock.now() - std::chrono::system_clock::now()) / std::chrono::seconds(1)}});
    }
    nlohmann::json report() { return service.control({{"report", true}}); }
    nlohmann::json shop() { return report().at("state").at("shop"); }
    void change(const char* event, nlohmann::json members) {
        service.control({{"event", event}, {"set", std::move(members)}});
    }
    void fault(const char* kind, const char* action, int times = 1) {
        service.control({{"fault", kind}, {"for", action}, {"times", times}, {"status", 503}});
    }
};

} // namespace vossik

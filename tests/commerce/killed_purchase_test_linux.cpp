// Under Wine it would say nothing more and take long.
#include "tests/commerce/shop_client.h"
#include "tests/support/rounds.h"
#include "tests/support/seeded_random.h"

#include <QElapsedTimer>
#include <QProcess>
#include <iostream>

namespace vossik {

namespace {

// The parent hands these to the child. The first one being set is also what tells a process that
// it is the child.
constexpr const char* placeOfChild = "VOSSIK_TEST_BUYS_IN";
constexpr const char* serviceOfChild = "VOSSIK_TEST_BUYS_AT";
constexpr const char* planOfChild = "VOSSIK_TEST_BUYS_PLAN";

// Brings the purchase of a plan to its end as its user would, who wants it once.
void finish(ShopClient& client, int plan) {
    // What the client remembers is read first and then what the service lists; the two together
    // decide what is left to do.
    PlanPurchase purchase = await(client.purchases.restore(plan));
    std::optional<OrderRecord> order;
    const auto orders = await(client.commerce.fetchOrders());
    for (const OrderRecord& listed : *orders)
        if (listed.planId == plan)
            order = listed;
    // The parent reads this line: the stage, then the status of the order, or -1 if none is
    // listed. std::endl flushes, without which the words could be lost with the killed process.
    std::cout << "told " << int(purchase.stage) << ' ' << (order ? int(*order->status) : -1) << std::endl;
    // Bought anew only if neither side knows of a purchase; an order found on either side would
    // otherwise get a second one beside it. An unknown stage is neither bought again nor paid.
    if (purchase.stage == PlanPurchase::Stage::none && !order)
        purchase = client.buy(plan);
    if (purchase.stage == PlanPurchase::Stage::ordered)
        await(client.purchases.pay(purchase.orderId, plan, balanceMethod));
    std::cout << "finished" << std::endl;
}

// Finishes the purchase of the plan before, then buys this one.
[[noreturn]] void buyUntilKilled() {
    const QString folder = qEnvironmentVariable(placeOfChild);
    const int plan = qEnvironmentVariableIntValue(planOfChild);
    QFile root(folder + QStringLiteral("/root.pem"));
    root.open(QIODevice::ReadOnly);
    SystemClock clock;
    SecureSocketContextProvider trust([](const QString&) {}, root.readAll());
    ShopClient client(folder, clock, qEnvironmentVariable(serviceOfChild), trust);
    client.start();
    // The folder outlives each child, so a session stored by an earlier one is used again.
    if (!await(client.identity.readSessionToken()))
        ShopTest::login(client);
    if (plan > 1)
        finish(client, plan - 1);
    // Printed after the login and the finishing of the plan before, so that the time until the
    // kill is spent on this purchase.
    std::cout << "begins" << std::endl;
    QElapsedTimer time;
    time.start();
    client.buy(plan);
    std::cout << "took " << time.elapsed() << std::endl;
    // Keeps the child alive for the parent to kill. If nobody does, abort() still prevents a
    // return into the test.
    QThread::sleep(60);
    std::abort();
}

} // namespace

TEST_F(ShopTest, KilledDuringAPurchaseItIsOneOrderAndOnePaymentInTheEnd) {
    // The child is this same program with a filter for this test, so it arrives here too. It has
    // to branch off before it would start children of its own.
    if (qEnvironmentVariableIsSet(placeOfChild))
        buyUntilKilled();
    const int rounds = roundsOr(5);
    nlohmann::json plans;
    // One plan more than rounds, since each child finishes the plan of the one before: 5 rounds
    // take 6 plans, and the first child has nothing to check.
    for (int plan = 1; plan <= rounds + 1; ++plan)
        plans.push_back({{"id", plan}, {"name", "Plan"}, {"transfer_enable", 1}, {"month_price", 1500}});
    change("change_shop", {{"plans", plans}});
    change("change_account", {{"balance", 1'000'000'000}});
    QFile root(folder.filePath(QStringLiteral("root.pem")));
    ASSERT_TRUE(root.open(QIODevice::WriteOnly));
    root.write(QByteArray::fromStdString(service.rootCertificate()));
    root.close();

    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(QString::fromUtf8(placeOfChild), folder.path());
    environment.insert(QString::fromUtf8(serviceOfChild), QString::fromStdString(service.origin()));
    SeededRandom random{1};
    int longest = 0;
    std::map<int, int> stages;
    for (int plan = 1; plan <= rounds + 1; ++plan) {
        environment.insert(QString::fromUtf8(planOfChild), QString::number(plan));
        QProcess child;
        child.setProcessEnvironment(environment);
        child.start(QCoreApplication::applicationFilePath(),
                    {QStringLiteral("--gtest_filter=ShopTest.KilledDuring*")});
        QByteArray said;
        // The numbers behind the word.
        const auto waitFor = [&](const QByteArray& word) -> std::optional<QList<QByteArray>> {
            // Output arrives in pieces, so the word alone is not enough: its line must have ended,
            // or a number could be cut short. All that was said is kept, so a word that came
            // earlier is found too.
            while (!said.contains(word) || said.indexOf('\n', said.indexOf(word)) < 0) {
                if (!child.waitForReadyRead(-1))
                    return std::nullopt;
                said += child.readAllStandardOutput();
            }
            const QByteArray rest = said.sliced(said.indexOf(word));
            // The line "took 340" becomes the list with "340" alone, as the word itself is cut
            // off.
            return rest.first(rest.indexOf('\n')).split(' ').sliced(1);
        };
        ASSERT_TRUE(waitFor("begins")) << said.toStdString() << child.readAllStandardError().toStdString();
        if (plan > 1) {
            using enum PlanPurchase::Stage;
            // Can be dereferenced, because the child prints this line before "begins", which has
            // already been seen.
            const QList<QByteArray> told = *waitFor("told");
            const auto stage = PlanPurchase::Stage(told[0].toInt());
            const int status = told[1].toInt();
            // Nothing is left to tell of a purchase that had come to its end.
            EXPECT_TRUE(status == 0   ? stage == ordered
                        : status == 3 ? stage == PlanPurchase::Stage::paid || stage == none
                                      : stage == none || stage == unknown)
                << told[0].toStdString() << ' ' << status;
            // Read after the child has finished the earlier plan, so any order made by a repeated
            // purchase is counted as well.
            const nlohmann::json orders = shop().at("orders");
            const auto isOfPlan = [plan](const nlohmann::json& order) {
                return order.at("plan_id") == plan - 1;
            };
            // Killed before the order was written down, the client waits until none can come any more.
            EXPECT_EQ(std::ranges::count_if(orders, isOfPlan), stage == unknown ? 0 : 1) << plan;
            ++stages[int(stage)];
        }
        // The first child runs without faults to its end, and the time it took bounds the delay of
        // all later kills.
        if (longest == 0) {
            const auto took = waitFor("took");
            ASSERT_TRUE(took);
            longest = took->first().toInt();
        } else {
            // Each action gets a fault in three of six cases, and the number drawn also picks
            // which one.
            for (const char* action : {"order.list", "plan.order", "plan.pay", "order.detail"})
                if (const std::uint64_t kind = random.below(6); kind < 3)
                    fault(std::array{"lost", "halved", "replayed"}[kind], action);
            // The + 1 lets the delay reach the whole measured time: with 340 ms it lies between 0
            // and 340.
            QThread::msleep(random.below(std::uint64_t(longest) + 1));
        }
        child.kill();
        // The next child uses the same folder, so this one must be gone before it starts.
        child.waitForFinished();
        // The next child has to finish this purchase without the faults set for it.
        service.control({{"clear_faults", true}});
    }
    const nlohmann::json orders = shop().at("orders");
    // As many payments as paid orders: none was paid twice. This includes the last plan, which no
    // later child finishes.
    EXPECT_EQ(shop().at("payments").size(), std::size_t(std::ranges::count_if(orders, [](auto& order) {
                  return order.at("status") == 3;
              })));
    // Checks nothing, but shows which stages the kills of this run have hit.
    for (const auto& [stage, count] : stages)
        std::cout << "stage " << stage << ": " << count << std::endl;
}

} // namespace vossik

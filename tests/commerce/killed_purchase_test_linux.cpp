// Under Wine it would say nothing more and take long.
#include "tests/commerce/shop_client.h"
#include "tests/support/seeded_random.h"

#include <QElapsedTimer>
#include <QProcess>
#include <iostream>

namespace vossik {

namespace {

constexpr const char* placeOfChild = "VOSSIK_TEST_BUYS_IN";
constexpr const char* serviceOfChild = "VOSSIK_TEST_BUYS_AT";
constexpr const char* planOfChild = "VOSSIK_TEST_BUYS_PLAN";
constexpr const char* roundsOfTest = "VOSSIK_TEST_ROUNDS"; // 5 without it

// Tells how the purchase of the plan before stands, then buys this one.
[[noreturn]] void buyUntilKilled() {
    const QString folder = qEnvironmentVariable(placeOfChild);
    const int plan = qEnvironmentVariableIntValue(planOfChild);
    QFile root(folder + QStringLiteral("/root.pem"));
    root.open(QIODevice::ReadOnly);
    SystemClock clock;
    SecureSocketContextProvider trust([](const QString&) {}, root.readAll());
    ShopClient client(folder, clock, qEnvironmentVariable(serviceOfChild), trust);
    client.start();
    if (!await(client.identity.readSessionToken()))
        ShopTest::login(client);
    std::cout << "told " << int(await(client.purchases.restore(plan - 1)).stage) << std::endl;
    QElapsedTimer time;
    time.start();
    client.buy(plan);
    std::cout << "took " << time.elapsed() << std::endl;
    QThread::sleep(60);
    std::abort();
}

} // namespace

TEST_F(ShopTest, KilledDuringAPurchaseItIsOneOrderAndTheNextStartTellsTheTruth) {
    if (qEnvironmentVariableIsSet(placeOfChild))
        buyUntilKilled();
    const int rounds =
        qEnvironmentVariableIsSet(roundsOfTest) ? qEnvironmentVariableIntValue(roundsOfTest) : 5;
    nlohmann::json plans;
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
        const auto waitFor = [&](const char* word) {
            while (!said.contains(word) || !said.endsWith('\n')) {
                if (!child.waitForReadyRead(-1))
                    return false;
                said += child.readAllStandardOutput();
            }
            return true;
        };
        ASSERT_TRUE(waitFor("told ")) << said.toStdString() << child.readAllStandardError().toStdString();
        const auto stage = PlanPurchase::Stage(said.mid(said.indexOf("told ") + 5, 1).toInt());
        if (plan > 1) {
            nlohmann::json orders = nlohmann::json::array();
            const nlohmann::json now = shop();
            for (const nlohmann::json& order : now.at("orders"))
                if (order.at("plan_id") == plan - 1)
                    orders.push_back(order);
            ASSERT_LE(orders.size(), 1);
            using enum PlanPurchase::Stage;
            const auto truth = orders.empty() ? unknown : orders[0].at("status") == 3 ? paid : ordered;
            // Nothing is left to tell of a purchase that had come to its end.
            EXPECT_TRUE(stage == truth || (stage == none && truth != ordered)) << plan << orders;
            ++stages[int(stage)];
        }
        if (longest == 0) {
            ASSERT_TRUE(waitFor("took "));
            longest = said.trimmed().split(' ').last().toInt();
        } else {
            const char* const lost[] = {"plan.order", "plan.pay", "order.detail", nullptr};
            if (const char* action = lost[random.below(4)])
                fault("lost", action);
            QThread::msleep(random.below(std::uint64_t(longest) + 1));
        }
        child.kill();
        child.waitForFinished();
        service.control({{"clear_faults", true}});
    }
    EXPECT_EQ(shop().at("payments").size(),
              std::size_t(std::ranges::count_if(shop().at("orders"),
                                                [](auto& order) { return order.at("status") == 3; })));
    for (const auto& [stage, count] : stages)
        std::cout << "stage " << stage << ": " << count << std::endl;
}

} // namespace vossik

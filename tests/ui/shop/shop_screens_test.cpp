// The pages of the shop with a real client behind them, on the stand-in service.
#include "tests/commerce/shop_client.h"
#include "tests/support/plain_error_sources.h"
#include "ui/common/app_button.h"
#include "ui/common/choice_group.h"
#include "ui/common/dialogs.h"
#include "ui/common/page_column.h"
#include "ui/common/text_fields.h"
#include "ui/shop/checkout_page.h"
#include "ui/shop/invite_page.h"
#include "ui/shop/order_history_page.h"
#include "ui/shop/plan_store.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QRegularExpression>
#include <QScrollBar>

namespace vossik {

namespace {

struct ShopScreensTest : ShopTest {
    ShopScreensTest() {
        setErrorDisplay(window, errors);
        showInLocale(window, {QStringLiteral("en"), {}});
        window.resize(1000, 900);
        client = startSignedIn();
    }
    ~ShopScreensTest() override { page.reset(); }

    ShopServices services() {
        return {client->commerce, client->purchases, client->airport,
                [](QUrl) -> Task<QByteArray> { throw StateError(QStringLiteral("no image")); },
                [this](QUrl link) { return open(link); }};
    }
    Task<bool> open(QUrl link) {
        opened += link;
        co_return isOpening;
    }

    template <class Page, class... Arguments>
    Page& show(Arguments... arguments) {
        page.reset();
        auto shown = std::make_unique<Page>(std::move(arguments)..., &window);
        Page& result = *shown;
        page = std::move(shown);
        page->resize(window.size());
        page->show();
        window.show();
        client->waitUntilQuiet();
        return result;
    }
    CheckoutPage& checkout(std::int64_t price) {
        return show<CheckoutPage>(
            services(),
            PlanRecord{.id = 1, .name = QStringLiteral("Standard"), .periods = {{monthPeriod, price}}},
            CheckoutActions{[this] { ++finished; }, [this] { ++ordersRequested; }});
    }

    QPushButton* button(const QString& name) { return window.findChild<QPushButton*>(name); }
    void press(const QString& name) {
        QPushButton* found = button(name);
        ASSERT_TRUE(found) << name.toStdString();
        found->click();
        client->waitUntilQuiet();
    }
    bool shows(const char* text) {
        return std::ranges::any_of(window.findChildren<TextLabel*>(), [text](const TextLabel* label) {
            return label->isVisible() && label->text().contains(QString::fromUtf8(text));
        });
    }

    SystemClock systemClock;
    PlainErrorSources errorSources;
    SecureRandom random;
    ErrorDisplay errors{errorSources, systemClock, random};
    std::unique_ptr<ShopClient> client;
    QWidget window;
    std::unique_ptr<QWidget> page;
    QList<QUrl> opened;
    bool isOpening = true;
    int finished = 0;
    int ordersRequested = 0;
};

} // namespace

TEST_F(ShopScreensTest, TheCheckoutTellsWhatIsToPay) {
    const std::tuple<int, std::int64_t, const char*, const char*> cases[] = {
        {5000, 3000, "¥30", "Pay with balance"}, {1000, 3050, "¥20.50", "Pay"}};
    for (const auto& [balance, price, due, label] : cases) {
        change("change_account", {{"balance", balance}});
        checkout(price);
        EXPECT_TRUE(shows(due));
        EXPECT_EQ(button(QStringLiteral("checkout_submit"))->text(), QString::fromUtf8(label));
        EXPECT_EQ(button(QStringLiteral("checkout_submit"))->accessibleDescription(), QString::fromUtf8(due));
    }
    fault("status", "user.info", -1);
    checkout(3000);
    EXPECT_TRUE(shows("--"));
}

TEST_F(ShopScreensTest, SellsNothingBeforeItKnowsTheBalance) {
    change("change_account", {{"balance", 5000}});
    const CheckoutPage page(services(),
                            {.id = 1, .name = QStringLiteral("Standard"), .periods = {{monthPeriod, 1500}}},
                            {}, &window);
    const QPushButton* submit = button(QStringLiteral("checkout_submit"));
    runUntil([submit] { return submit->isEnabled(); });
    EXPECT_EQ(submit->text(), QStringLiteral("Pay with balance"));
}

TEST_F(ShopScreensTest, PaysFromTheBalanceWithOneOfTwoPresses) {
    change("change_account", {{"balance", 5000}});
    checkout(1500);
    button(QStringLiteral("checkout_submit"))->click();
    press(QStringLiteral("checkout_submit"));
    EXPECT_TRUE(shows("Payment successful"));
    press(QStringLiteral("payment_done"));
    EXPECT_EQ(finished, 1);
    EXPECT_EQ(requests("plan.order"), 1);
    EXPECT_EQ(shop().at("payments").size(), 1);
}

TEST_F(ShopScreensTest, TellsWhoHasLeftThatHisBalanceWasUsed) {
    change("change_account", {{"balance", 5000}});
    checkout(1500);
    button(QStringLiteral("checkout_submit"))->click();
    page.reset();
    client->waitUntilQuiet();
    EXPECT_EQ(shop().at("payments").size(), 1);
    EXPECT_TRUE(shows("your plan is now active"));
}

TEST_F(ShopScreensTest, TellsWhoHasLeftThatHisOrderWasPaid) {
    change("change_account", {{"balance", 5000}});
    checkout(1000); // an old price, so that he is asked
    press(QStringLiteral("checkout_submit"));
    window.findChild<ConfirmDialogBody*>()->findChildren<DialogButton*>().last()->click();
    runUntil([this] { return shows("Creating payment order"); });
    page.reset();
    client->waitUntilQuiet();
    EXPECT_EQ(shop().at("payments").size(), 1);
    EXPECT_TRUE(shows("your plan is now active"));
}

TEST_F(ShopScreensTest, TakesNoMoreFromTheBalanceThanThePageSaid) {
    change("change_account", {{"balance", 5000}});
    checkout(1000); // an old price
    press(QStringLiteral("checkout_submit"));
    EXPECT_TRUE(shows("Order total: ¥15.00"));
    EXPECT_TRUE(shop().at("payments").empty());
    window.findChild<ConfirmDialogBody*>()->findChildren<DialogButton*>().last()->click();
    client->waitUntilQuiet();
    press(QStringLiteral("payment_done"));
    EXPECT_EQ(shop().at("payments").size(), 1);
}

TEST_F(ShopScreensTest, PaysInTheBrowser) {
    checkout(1500);
    press(QStringLiteral("checkout_submit"));
    window.findChild<QWidget*>(QStringLiteral("payment_methods_list"))->findChild<QPushButton*>()->click();
    client->waitUntilQuiet();
    ASSERT_EQ(opened.size(), 1);
    EXPECT_TRUE(shows("The payment page is open in your browser"));
    service.control({{"event", "pay_order"}});
    // The press by which he comes back lands beside the dialog.
    QMouseEvent back(QEvent::MouseButtonPress, {1, 400}, {1, 400}, Qt::LeftButton, Qt::LeftButton, {});
    QCoreApplication::sendEvent(window.findChild<DialogBarrier*>(), &back);
    client->waitUntilQuiet();
    press(QStringLiteral("payment_done"));
    EXPECT_EQ(finished, 1);
    EXPECT_TRUE(client->storedFences().is_null());
}

TEST_F(ShopScreensTest, TellsWhoHasLeftThatHisPaymentArrived) {
    checkout(1500);
    press(QStringLiteral("checkout_submit"));
    window.findChild<QWidget*>(QStringLiteral("payment_methods_list"))->findChild<QPushButton*>()->click();
    client->waitUntilQuiet();
    service.control({{"event", "pay_order"}});
    button(QStringLiteral("payment_verify"))->click();
    runUntil([this] { return !window.findChild<DialogBarrier*>(); });
    page.reset();
    client->waitUntilQuiet();
    EXPECT_TRUE(shows("your plan is now active"));
}

TEST_F(ShopScreensTest, APaymentThatHasNotArrivedIsNoRiddle) {
    checkout(1500);
    press(QStringLiteral("checkout_submit"));
    window.findChild<QWidget*>(QStringLiteral("payment_methods_list"))->findChild<QPushButton*>()->click();
    client->waitUntilQuiet();
    press(QStringLiteral("payment_verify"));
    EXPECT_TRUE(shows("Your payment has not arrived yet"));
    press(QStringLiteral("checkout_submit"));
    EXPECT_EQ(ordersRequested, 1);
    checkout(1500);
    EXPECT_TRUE(shows("Your payment has not arrived yet")) << "nobody is asked to pay again";
}

TEST_F(ShopScreensTest, AnOrderThatMayExistLeadsToTheOrders) {
    checkout(1500);
    client->http.isOffline = true;
    press(QStringLiteral("checkout_submit"));
    EXPECT_TRUE(shows("Purchase failed: Network"));
    client->http.isOffline = false;
    fault("lost", "plan.order");
    press(QStringLiteral("checkout_submit"));
    EXPECT_TRUE(shows("Order status is uncertain"));
    press(QStringLiteral("checkout_submit"));
    EXPECT_EQ(ordersRequested, 1);

    // The next visit finds it.
    checkout(1500);
    EXPECT_TRUE(shows("Your order was created"));
    press(QStringLiteral("checkout_submit"));
    EXPECT_EQ(ordersRequested, 2);
    EXPECT_EQ(shop().at("orders").size(), 1);
}

// It came late, and the service sets up what it has taken the money for.
TEST_F(ShopScreensTest, OffersNoPaymentOfWhatMayBePaid) {
    checkout(1500);
    fault("status", "plan.order");
    press(QStringLiteral("checkout_submit"));
    checkout(1500);
    change("change_shop", {{"orders",
                            {{"T1",
                              {{"trade_no", "T1"},
                               {"email", "first@example.com"},
                               {"plan_id", 1},
                               {"total_amount", 1500},
                               {"status", 1}}}}}});
    press(QStringLiteral("checkout_submit"));
    EXPECT_TRUE(shows("Order status is uncertain"));
    EXPECT_FALSE(window.findChild<QWidget*>(QStringLiteral("payment_methods_list")));
}

TEST_F(ShopScreensTest, TellsARefusalInTheWordsOfTheService) {
    client->session.setCapabilities({{"coupon_check", true}});
    checkout(1500);
    window.findChild<FormTextField*>(QStringLiteral("checkout_coupon"))->setText(QStringLiteral("wrong"));
    press(QStringLiteral("checkout_submit"));
    EXPECT_TRUE(shows("The service refused this:\n优惠券无效"));
    window.findChild<FormTextField*>(QStringLiteral("checkout_coupon"))->setText({});
    service.control({{"fault", "business"}, {"for", "plan.order"}, {"code", 4007}, {"message", "sold out"}});
    press(QStringLiteral("checkout_submit"));
    EXPECT_TRUE(shows("Purchase failed: sold out"));
    // Also where nobody can tell whether that is the last word.
    service.control(
        {{"fault", "business"}, {"for", "plan.order"}, {"code", 4091}, {"message", "unpaid order"}});
    press(QStringLiteral("checkout_submit"));
    EXPECT_TRUE(shows("Order status is uncertain"));
    EXPECT_TRUE(shows("unpaid order"));
}

TEST_F(ShopScreensTest, PlansStandSideBySideWhereThereIsRoom) {
    auto& store = show<PlanStore>(std::ref(client->commerce));
    for (const auto& [width, columns] : {std::pair(619, 1), {620, 2}, {899, 2}, {900, 3}}) {
        store.resize(width, 2000);
        settle();
        std::set<int> places;
        for (int i = 1; i <= 4; ++i)
            places.insert(button(QStringLiteral("plan_store_card_%1").arg(i))->x());
        EXPECT_EQ(int(places.size()), columns) << width;
    }
    EXPECT_TRUE(window.findChild<QWidget*>(QStringLiteral("plan_store_buy_1")));
    QString chosen;
    QObject::connect(&store, &PlanStore::chosen, [&chosen](const PlanRecord& plan) { chosen = plan.name; });
    press(QStringLiteral("plan_store_card_2"));
    EXPECT_EQ(chosen, QStringLiteral("Premium"));
}

TEST_F(ShopScreensTest, AnOrderIsPaidOrCancelledOnce) {
    EXPECT_EQ(client->buy(1).stage, PlanPurchase::Stage::ordered);
    const QString order = QString::fromStdString(shop().at("orders").begin().key());
    const QString pay = QStringLiteral("order_pay_") + order,
                  cancel = QStringLiteral("order_cancel_") + order;
    show<OrderHistoryPage>(services());
    button(pay)->setFocus();
    button(pay)->click();
    press(pay);
    EXPECT_EQ(requests("pay.methods"), 1);
    EXPECT_TRUE(button(pay)->isEnabled()); // while the user chooses
    press(QStringLiteral("payment_methods_close"));
    EXPECT_EQ(window.focusWidget(), button(pay));

    // A link that must not be opened is not shown either.
    service.control({{"event", "change_shop"}, {"set", {{"gateway", "http://pay.example/"}}}});
    press(pay);
    window.findChild<QWidget*>(QStringLiteral("payment_methods_list"))->findChild<QPushButton*>()->click();
    client->waitUntilQuiet();
    EXPECT_TRUE(shows("Payment failed"));
    EXPECT_FALSE(shows("pay.example"));
    EXPECT_TRUE(opened.isEmpty());

    press(cancel);
    QKeyEvent escape(QEvent::KeyPress, Qt::Key_Escape, Qt::NoModifier);
    QCoreApplication::sendEvent(window.findChild<DialogBarrier*>(), &escape);
    client->waitUntilQuiet();
    EXPECT_EQ(requests("order.cancel"), 0);
    const auto cancelOrder = [&] {
        press(cancel);
        window.findChild<ConfirmDialogBody*>()->findChildren<DialogButton*>().last()->click();
        client->waitUntilQuiet();
    };
    service.control({{"fault", "status"}, {"for", "order.cancel"}, {"status", 502}});
    cancelOrder();
    EXPECT_TRUE(shows("The service has not confirmed this"));
    cancelOrder();
    EXPECT_EQ(shop().at("orders").begin()->at("status"), 2);
    EXPECT_FALSE(button(pay));
}

TEST_F(ShopScreensTest, CallsNoOrderCancelledThatMayBePaid) {
    EXPECT_EQ(client->buy(1).stage, PlanPurchase::Stage::ordered);
    nlohmann::json orders = shop().at("orders");
    for (const nlohmann::json& status : {nlohmann::json("refunding"), nlohmann::json(nullptr)}) {
        orders.begin()->update({{"status", status}});
        change("change_shop", {{"orders", orders}});
        show<OrderHistoryPage>(services());
        EXPECT_TRUE(shows("Unknown")) << status;
    }
}

TEST_F(ShopScreensTest, ShowsOrdersOfManyYears) {
    constexpr int count = 60;
    nlohmann::json orders;
    for (int i = 0; i < count; ++i) {
        const std::string number = std::to_string(10'000 + i);
        orders[number] = {{"trade_no", number},
                          {"email", "first@example.com"},
                          {"plan_name", "Standard"},
                          {"note", std::string(1200, 'x')},
                          {"period", "month_price"},
                          {"total_amount", 1500},
                          {"status", 0},
                          {"created_at", 1'700'000'000}};
    }
    change("change_shop", {{"orders", orders}});
    show<OrderHistoryPage>(services());
    const QString oldest = QStringLiteral("order_pay_10000");
    EXPECT_FALSE(button(oldest));
    QScrollBar* bar = window.findChild<PageColumn*>()->verticalScrollBar();
    runUntil([&] {
        bar->setValue(bar->maximum());
        return button(oldest) != nullptr;
    });
    EXPECT_EQ(window.findChildren<QPushButton*>(QRegularExpression(QStringLiteral("^order_pay_"))).size(),
              count);
}

TEST_F(ShopScreensTest, APageThatClosesMeanwhileShowsNothingAndLosesNothing) {
    checkout(1500);
    button(QStringLiteral("checkout_submit"))->click();
    page.reset();
    client->waitUntilQuiet();
    EXPECT_EQ(client->storedFences().at("records").front().at("order_id"), shop().at("orders").begin().key());
    client->session.setCapabilities({{"coupon_check", true}});
    const QString order = QString::fromStdString(shop().at("orders").begin().key());
    show<OrderHistoryPage>(services());
    EXPECT_FALSE(button(QStringLiteral("order_cancel_") + order)); // the panel cannot
    button(QStringLiteral("order_pay_") + order)->click();
    page.reset();
    client->waitUntilQuiet();
    EXPECT_FALSE(window.findChild<DialogBarrier*>());
    show<OrderHistoryPage>(services());
    EXPECT_TRUE(button(QStringLiteral("order_pay_") + order)->isEnabled());
}

TEST_F(ShopScreensTest, AnInvitationWithoutALinkIsSharedAsItsCode) {
    AirportProfile airport = *client->airport.current();
    airport.panelType = QStringLiteral("XBoard-Pro");
    airport.inviteDomain.reset();
    client->airport.setConfig(airport);
    show<InvitePage>(services());
    EXPECT_TRUE(shows("----"));
    EXPECT_FALSE(button(QStringLiteral("invite_copy_button")));
    press(QStringLiteral("invite_generate_button"));
    const std::string code =
        report().at("state").at("accounts").at("first@example.com").at("invite_codes")[0];
    EXPECT_TRUE(shows(code.c_str()));
    EXPECT_FALSE(button(QStringLiteral("invite_qr_button")));
    press(QStringLiteral("invite_share_button"));
    EXPECT_EQ(QGuiApplication::clipboard()->text().toStdString(), code);

    airport.inviteDomain = QStringLiteral("https://join.example/");
    client->airport.setConfig(airport);
    change("change_account", {{"invite_codes", nlohmann::json::array({{{"id", 1}, {"code", "FRIEND"}}})}});
    show<InvitePage>(services());
    EXPECT_TRUE(shows("FRIEND"));
    press(QStringLiteral("invite_qr_button"));
    EXPECT_TRUE(window.findChild<QrCode*>());
}

} // namespace vossik

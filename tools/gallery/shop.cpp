// The pages of the shop, with a service that has some plans and orders, has nothing, takes its time or fails.
#include "sheets.h"

#include "base/error.h"
#include "page.h"
#include "storage_in_memory.h"
#include "tests/support/plain_error_sources.h"
#include "ui/shop/checkout_page.h"
#include "ui/shop/invite_page.h"
#include "ui/shop/order_history_page.h"
#include "ui/shop/subscription_page.h"

#include <QApplication>

namespace vossik {

namespace {

// Decides how the service behaves for one page: full gives the sample answers, empty gives an
// empty object for each action, busy never answers, and failing throws.
enum class Mood { full, empty, busy, failing };

// All orders get the same creation time, so they differ just in the values passed in.
Json order(const char* tradeNo, const char* plan, const char* period, int amount, int status) {
    return {{"trade_no", tradeNo},    {"plan_name", plan}, {"period", period},
            {"total_amount", amount}, {"status", status},  {"created_at", 1'798'797'600}};
}

// Sample answers by action name, built once and shared by all services. Prices and the balance in
// user.info and plan.list are in hundredths, those in plan.order in whole units: the month price
// of plan 2 is 3050 there and 30.5 here, the balance 2000 and 20. The recharge amount is the
// difference, 30.5 − 20 = 10.5. Keep these in step when changing one of them.
const std::map<QString, Json>& answers() {
    static const std::map<QString, Json> all{
        {QStringLiteral("user.info"),
         {{"u", {{"id", 1}, {"email", "someone@example.com"}, {"balance", 2000}}}}},
        {QStringLiteral("system.caps"), {{"caps", {{"order_cancel", true}, {"coupon_check", true}}}}},
        {QStringLiteral("plan.list"),
         {{"items",
           {{{"id", 1},
             {"name", "Standard"},
             {"transfer_enable", 200},
             {"month_price", 1500},
             {"year_price", 14400},
             {"device_limit", 3},
             {"content", "All nodes in 8 countries; Streaming services"}},
            {{"id", 2},
             {"name", "Premium for the whole family and all its friends"},
             {"transfer_enable", 1536},
             {"month_price", 3050},
             {"half_year_price", 16800},
             {"device_limit", 10},
             {"speed_limit_mbps", 1000},
             {"content",
              "Everything in Standard; Fast lanes between all continents, also in the evening and on "
              "holidays; Answers within the hour"}},
            {{"id", 3},
             {"name", "旅行套餐"},
             {"transfer_enable", 30},
             {"purchase_mode", "fixed_shop"},
             {"fixed_price", 990},
             {"duration_days", 14}},
            {{"id", 4}, {"name", "Traffic for ever"}, {"transfer_enable", 500}, {"onetime_price", 9900}}}}}},
        {QStringLiteral("order.list"),
         {{"items",
           {order("T1", "Standard", "month_price", 1500, 0), order("T2", "Premium", "year_price", 30000, 1),
            order("T3", "Standard", "month_price", 1500, 3),
            order("T4", "Standard", "quarter_price", 4000, 2), order("T5", "", "", 990, 4)}}}},
        {QStringLiteral("pay.methods"),
         {{"items",
           {{{"id", 1}, {"name", "Card"}}, {{"id", 2}, {"name", "支付宝"}}, {{"id", 3}, {"name", ""}}}}}},
        {QStringLiteral("invite.info"), {{"codes", {"K7QM2XCV"}}, {"count", 12}, {"commission", 86.4}}},
        {QStringLiteral("plan.order"),
         {{"oid", "T9"},
          {"need_recharge", true},
          {"recharge_amount", 10.5},
          {"full_price", 30.5},
          {"balance", 20}}},
        {QStringLiteral("plan.pay"),
         {{"url", "https://pay.example/checkout/T9?session=7kQ2m9XcV4tB8nLrW3yZ"}}},
        {QStringLiteral("order.detail"), {{"status", 3}}},
    };
    return all;
}

class DemoService final : public ServiceCalls {
public:
    explicit DemoService(Mood mood)
        : m_mood(mood) {}

    using ServiceCalls::request;
    // The request data has no name and is not looked at: the action alone picks the answer. The
    // using line above keeps the other overloads of the base class callable, which this override
    // would otherwise hide.
    Task<Json> request(QString action, Json, AcceptAnswer accept) override {
        // m_never is never completed, so in this mood the coroutine stays suspended here and runs
        // none of the lines below.
        if (m_mood == Mood::busy)
            co_await m_never.task();
        if (m_mood == Mood::failing)
            throw TimeoutError(QStringLiteral("The service did not answer in time"));
        const auto found = answers().find(action);
        // The order of the conditions matters: found is dereferenced last, after it is known not
        // to be the end. An action without a sample answer therefore gives an empty object and no
        // error.
        const Json answer =
            m_mood == Mood::empty || found == answers().end() ? Json::object() : found->second;
        // accept may be empty. If it is set, it has to finish before the answer goes back, and if
        // it throws, the caller gets no answer.
        if (accept)
            co_await accept(answer);
        co_return answer;
    }

private:
    const Mood m_mood;
    const Completer<> m_never;
};

// Lives on when its page goes: the storage may still be at work.
class Shop : public QObject, private StorageInMemory {
public:
    // Owned by the application object, which must exist by now. Each page that is built gets its
    // own shop, and the shop stays until the application ends.
    explicit Shop(Mood mood)
        : QObject(qApp)
        , m_service(mood) {
        // Set in the constructor, so the configuration is in place before services() hands it to a
        // page.
        AirportProfile profile;
        profile.panelType = QStringLiteral("v2board");
        profile.inviteDomain = QStringLiteral("https://join.example");
        m_airport.setConfig(profile);
    }

    // Returns the page in its own type, so the call can wrap a new expression. The error display
    // belongs to the shop, which therefore has to outlive the page.
    template <class Page>
    Page* withErrors(Page* page) {
        setErrorDisplay(*page, m_errors);
        return page;
    }
    ShopServices services() {
        // The last function answers true for any link without opening it, so no browser starts
        // from the gallery.
        return {m_commerce, m_purchases, m_airport, {}, [](QUrl) -> Task<bool> { co_return true; }};
    }
    Clock& clock() { return m_clock; }

private:
    // The order of these members is also the order in which they are built, and each uses those
    // above it: the session needs the generation and the service, the commerce service needs the
    // session, and the purchases need nearly all of them. The storage, preferences, clock, random
    // source and log come from the base class, which is built before them and destroyed after
    // them.
    AirportConfig m_airport;
    SessionGeneration m_generation;
    DemoService m_service;
    AccountSession m_session{m_generation, m_service, m_preferences, m_clock, [] {}};
    CommerceService m_commerce{m_service, m_session};
    // isUnresolved says true whatever it is asked, and forget ends at once without doing anything,
    // so neither reaches a real service.
    PlanPurchases m_purchases{{.commerce = m_commerce,
                               .storage = m_storage,
                               .preferences = m_preferences,
                               .session = m_session,
                               .generation = m_generation,
                               .airport = m_airport,
                               .clock = m_clock,
                               .random = m_random,
                               .isUnresolved = [](QString, Json) -> Task<bool> { co_return true; },
                               .forget = [](QString, Json) -> Task<> { co_return; },
                               .log = m_log}};
    PlainErrorSources m_errorSources;
    ErrorDisplay m_errors{m_errorSources, m_clock, m_random};
};

// For pages whose constructor takes the services and the window. SubscriptionPage and the checkout
// need more than that and have builders of their own.
template <class Page>
QWidget* pageOf(QWidget* window, Mood mood) {
    auto* shop = new Shop(mood);
    return shop->withErrors(new Page(shop->services(), window));
}

// The usage does not pass through DemoService, so it looks at the mood itself. Full and busy both
// end at the sample figures, 81 of 200 GiB.
Task<UserUsageSummary> usage(Mood mood) {
    if (mood == Mood::failing)
        throw TimeoutError(QStringLiteral("The service did not answer in time"));
    if (mood == Mood::empty)
        co_return UserUsageSummary();
    co_return UserUsageSummary{.planId = 1,
                               .planName = QStringLiteral("Standard"),
                               .totalGiB = 200,
                               .usedGiB = 81,
                               .expiresAt = 1'998'797'600};
}

QWidget* subscription(QWidget* window, Mood mood) {
    auto* shop = new Shop(mood);
    // loadUsage copies the mood, because the page may call it after this function has returned.
    // The other two callbacks do nothing, so the page leads nowhere else.
    return shop->withErrors(new SubscriptionPage(
        shop->services().commerce, shop->clock(),
        {.loadUsage = [mood] { return usage(mood); }, .buy = [](const PlanRecord&) {}, .openOrders = [] {}},
        window));
}

// plan counts from zero in the sample list and is not checked, so it must be below the number of
// plans. The default of 1 is the plan with id 2. The plans are read straight from answers(), so
// even an empty or failing shop has one to show, and the mood affects just the requests made
// later.
QWidget* checkout(QWidget* window, Mood mood, std::size_t plan = 1) {
    auto* shop = new Shop(mood);
    QWidget* page = shop->withErrors(openCheckout(shop->services(),
                                                  readPlans(answers().at(QStringLiteral("plan.list")))[plan],
                                                  {[] {}, [] {}}, window));
    if (mood == Mood::full)
        press(page, {QStringLiteral("checkout_submit?")});
    return page;
}

// A step of a payment, above an empty page.
QWidget* choosing(QWidget* window) {
    auto* page = new QWidget(window);
    const std::vector<PaymentMethodRecord> methods =
        readPaymentMethods(member(answers().at(QStringLiteral("pay.methods")), "items"));
    // These match the sample answer of plan.order: 30.50 − 20.00 leaves 10.50 to pay.
    const QList<AmountLine> amounts = {{&AppLocalizations::currentBalance, QStringLiteral("¥20.00")},
                                       {&AppLocalizations::orderAmount, QStringLiteral("¥30.50")},
                                       {&AppLocalizations::stillNeedToPay, QStringLiteral("¥10.50")}};
    // The shop needs no variable, since the application object owns it.
    choosePaymentMethod(page, (new Shop(Mood::full))->services(), amounts, methods).detach();
    return page;
}

// With the flag as a template parameter, each variant is a function that takes just the window, as
// Sheet::build expects.
template <bool isOpened>
QWidget* paying(QWidget* window) {
    auto* page = new QWidget(window);
    const QUrl link(QStringLiteral("https://pay.example/checkout/T9?session=7kQ2m9XcV4tB8nLrW3yZ"));
    askWhetherPaid(page, link, isOpened).detach();
    return page;
}

QWidget* paid(QWidget* window) {
    auto* page = new QWidget(window);
    tellPaymentSuccessful(page).detach();
    return page;
}

// Somebody has ordered, and chooses no way to pay yet.
QWidget* ordered(QWidget* window) {
    QWidget* page = checkout(window, Mood::full);
    // The steps build on each other: submitting has to open the ways to pay before they can be
    // closed.
    press(page, {QStringLiteral("checkout_submit"), QStringLiteral("payment_methods_close"),
                 QStringLiteral("checkout_submit?")});
    return page;
}

QWidget* cancelling(QWidget* window) {
    QWidget* page = pageOf<OrderHistoryPage>(window, Mood::full);
    // The key ends in the number of the first sample order, so it has to change along with "T1" in
    // answers().
    press(page, {QStringLiteral("order_cancel_T1")});
    return page;
}

QWidget* inviteCode(QWidget* window) {
    QWidget* page = pageOf<InvitePage>(window, Mood::full);
    press(page, {QStringLiteral("invite_qr_button")});
    return page;
}

} // namespace

QList<Sheet> shopSheets() {
    // With plan 0 the month price of 1500 is below the balance of 2000, while the default plan at
    // 3050 is above it.
    QList<Sheet> sheets{{QStringLiteral("page-checkout-balance"),
                         [](QWidget* window) { return checkout(window, Mood::full, 0); }},
                        {QStringLiteral("page-checkout-ordered"), ordered},
                        {QStringLiteral("page-payment-choosing"), choosing},
                        {QStringLiteral("page-payment-opened"), paying<true>},
                        {QStringLiteral("page-payment-not-opened"), paying<false>},
                        {QStringLiteral("page-payment-done"), paid},
                        {QStringLiteral("page-orders-cancelling"), cancelling},
                        {QStringLiteral("page-invite-code"), inviteCode}};
    // The first element spells out std::pair because the bare braces after it have no type of
    // their own; the list takes its type from that one. Four moods times four pages add sixteen
    // sheets to the eight above.
    for (const auto& [name, mood] : {std::pair("full", Mood::full),
                                     {"empty", Mood::empty},
                                     {"busy", Mood::busy},
                                     {"failed", Mood::failing}}) {
        // Makes names such as "page-orders-busy". This lambda runs at once and may use references,
        // but the one it stores runs long after the loop is over, so it keeps copies of build and
        // mood.
        const auto add = [&](const char* page, QWidget* (*build)(QWidget*, Mood)) {
            sheets += {QStringLiteral("page-%1-%2").arg(QLatin1StringView(page), QLatin1StringView(name)),
                       [build, mood = mood](QWidget* window) { return build(window, mood); }};
        };
        add("subscription", subscription);
        // checkout has a third parameter, and its default value is not part of a function
        // pointer's type, so a lambda has to fill it in.
        add("checkout", [](QWidget* window, Mood of) { return checkout(window, of); });
        add("orders", pageOf<OrderHistoryPage>);
        add("invite", pageOf<InvitePage>);
    }
    return sheets;
}

} // namespace vossik

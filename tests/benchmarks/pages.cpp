// Pages with 10,000 entries. While one opens and the user scrolls, the event loop's thread may work for a
// frame (16 ms) at most before it comes round again.
#include "support/announcements.h"
#include "tests/benchmarks/application.h"
#include "tests/benchmarks/stall_watch.h"
#include "tests/commerce/shop_client.h"
#include "ui/account/announcements_page.h"
#include "ui/account/device_management_page.h"
#include "ui/common/page_column.h"
#include "ui/shop/order_history_page.h"

#include <QScrollBar>
#include <benchmark/benchmark.h>

using namespace vossik;

namespace {

constexpr int entryCount = 10'000;

using OpenPage = std::function<std::unique_ptr<QWidget>()>;

// Calls open once in each run, so every run starts with a new page, and destroys the page before
// the next call. The counters tell the longest hold of the event loop, while the benchmark's own
// time is that of the whole run.
void openAndScroll(benchmark::State& state, const OpenPage& open) {
    useClientStyle();
    double opening = 1e9, scrolling = 1e9; // the best of all runs: other programs only make it longer
    for (auto _ : state) {
        // Started before open, so that the page's constructor counts too.
        StallWatch openWatch;
        const std::unique_ptr<QWidget> page = open();
        page->resize(1000, 720);
        page->show();
        PageColumn* column = nullptr;
        // The column may come only after the entries have arrived, so the event loop runs until it
        // is found. It belongs to the page and is valid as long as that is.
        runUntil([&] { return (column = page->findChild<PageColumn*>()) != nullptr; });
        settle();
        // Read before the scrolling begins, since this watch lives on until the end of the run.
        opening = std::min(opening, openWatch.longestMs());
        StallWatch scrollWatch;
        for (int step = 0; step < 200; ++step) {
            column->verticalScrollBar()->setValue(column->verticalScrollBar()->value() + 120);
            // Handles each step by itself; without it 200 steps, 24,000 pixels in all, could be
            // painted as one.
            settle();
        }
        scrolling = std::min(scrolling, scrollWatch.longestMs());
    }
    state.counters["open_hold_ms"] = opening;
    state.counters["scroll_hold_ms"] = scrolling;
}

// The whole way from the service.
void orders(benchmark::State& state) {
    const QTemporaryDir folder;
    FakeClock clock;
    clock.setNow(std::chrono::system_clock::now());
    standin::Service service;
    service.control({{"event", "add_account"}, {"email", "a@example.com"}, {"password", "secret"}});
    nlohmann::json orders;
    for (int i = 0; i < entryCount; ++i) {
        // From 10000 to 19999: all have five digits, so their order as text is also their order as
        // numbers. They are the keys of the object and must differ, or an order would replace
        // another.
        const std::string number = std::to_string(10'000 + i);
        orders[number] = {{"trade_no", number},         {"email", "a@example.com"}, {"plan_name", "Standard"},
                          {"period", "month_price"},    {"total_amount", 1500},     {"status", i % 5},
                          {"created_at", 1'700'000'000}};
    }
    service.control({{"event", "change_shop"}, {"set", {{"orders", orders}}}});
    SecureSocketContextProvider trust{[](const QString&) {},
                                      QByteArray::fromStdString(service.rootCertificate())};
    ShopClient client(folder.path(), clock, service, trust);
    client.start();
    await(client.auth.login(QStringLiteral("a@example.com"), QStringLiteral("secret")));
    const ShopServices services{client.commerce, client.purchases, client.airport, {}, {}};
    // The client stays signed in over all runs; only the page is new.
    openAndScroll(state, [&] { return std::make_unique<OrderHistoryPage>(services); });
}

struct ReadyAnswers final : ServiceCalls {
    // Moves the answer out instead of copying 10,000 entries, so it serves one request. A second
    // would get null unless the answer is set again, as announcements does before each page.
    Task<Json> request(QString, Json, AcceptAnswer) override { co_return std::move(answer); }
    Json answer;
};

struct NoHttp final : HttpClient {
    // Not a coroutine, so it throws at the call itself and not when the task is awaited.
    Task<HttpResponse> send(HttpRequest) override { throw StateError(QStringLiteral("no network")); }
};

void announcements(benchmark::State& state) {
    const QTemporaryDir folder;
    const LogLine log = [](const QString&) {};
    SystemClock clock;
    Json items = Json::array();
    for (int i = 0; i < entryCount; ++i)
        items.push_back(
            {{"id", i},
             {"title", "Maintenance"},
             {"created_at", 1'700'000'000},
             {"content",
              "# Tonight\n\nSome nodes are *away*:\n\n- Tokyo\n- Oslo\n\n[More](https://e.test/)"}});
    ReadyAnswers calls;
    NoHttp http;
    PreferencesStore preferences(folder.filePath(QStringLiteral("preferences.json")), log);
    await(preferences.open());
    const SessionGeneration session;
    const AirportConfig airport;
    // Kept outside the lambda because the page refers to it and must not outlive it. The old page
    // is gone when open is called again, so replacing the service there is in order.
    std::unique_ptr<Announcements> service;
    openAndScroll(state, [&] {
        calls.answer = {{"items", items}};
        service = std::make_unique<Announcements>(
            Announcements::Services{calls, http, preferences, session, airport, clock});
        return std::make_unique<AnnouncementsPage>(*service, FetchImage(), AnnouncementView::OpenLink());
    });
}

// A task that has nothing to wait for. It takes the list by value, so the caller's list is still
// whole for the next run.
Task<DeviceListResult> given(DeviceListResult list) {
    co_return list;
}

void devices(benchmark::State& state) {
    SystemClock clock;
    DeviceListResult list{.isOk = true};
    for (int i = 0; i < entryCount; ++i)
        list.devices.push_back(
            {.deviceId = QString::number(i), .deviceName = QStringLiteral("Laptop %1").arg(i)});
    const auto fetch = [&list] { return given(list); };
    openAndScroll(state, [&] {
        return std::make_unique<DeviceManagementPage>(DeviceManagementPage::Services{fetch, {}, clock});
    });
}

} // namespace

// Five runs, of which the counters keep the best.
BENCHMARK(orders)->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK(announcements)->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK(devices)->Iterations(5)->Unit(benchmark::kMillisecond);

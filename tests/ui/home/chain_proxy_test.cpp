#include "l10n/localization.h"
#include "nodes/user_subscription_service.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/seeded_random.h"
#include "ui/home/chain_proxy_loading.h"

#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace vossik;

namespace {

struct Web final : HttpClient {
    Task<HttpResponse> send(HttpRequest request) override {
        // The body, a link to one node, is the same for each status, so the status alone decides
        // between failure and success.
        co_return HttpResponse{.status = status, .body = "trojan://p@h:1#A", .url = request.url};
    }
    int status = 500;
};

Task<MachineFacts> machine() {
    co_return MachineFacts{.hostName = QStringLiteral("DESK")};
}

} // namespace

TEST(ChainProxyPage, SaysWhyThereIsNoNodeToChain) {
    const QTemporaryDir folder;
    const LogLine silent = [](const QString&) {};
    FakeClock clock;
    SeededRandom random(1);
    PreferencesStore preferences(folder.filePath(QStringLiteral("preferences.json")), silent);
    SecureStorageService storage(preferences, random, machine, silent, [](const QString&, const QString&) {});
    Web web;
    UserSubscriptionService personal(storage, web, clock, silent, silent);
    QWidget page;
    showInLocale(page, {QStringLiteral("en"), {}});
    const auto load = [&](bool canChain) { return await(loadPersonalNodes(&page, personal, canChain)); };

    // There is no subscription yet, so the missing support for chaining is reported without
    // anything to load.
    EXPECT_EQ(load(false), u"The current app does not support safe two-hop TCP chaining.");
    EXPECT_EQ(load(true), QString()) << "without subscriptions there is nothing to load";
    await(personal.add({.id = QStringLiteral("a"),
                        .url = QStringLiteral("https://a.example.com"),
                        .addedAt = QDateTime::currentDateTime()}));
    EXPECT_EQ(load(true), u"Personal nodes could not be loaded. Refresh or import again.");
    web.status = 200;
    EXPECT_EQ(load(true), QString());
    EXPECT_EQ(personal.nodes().size(), 1);
    // Work that is still waiting gets its turn while the storage and the client on the stack
    // exist.
    settle();
}
